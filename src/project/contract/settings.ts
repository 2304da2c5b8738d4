/** What the user chose for the project client and for its coding agent. */
import { z } from 'zod';
import { any, anyByName, bool, done, num, req, text, texts } from './define.ts';
import { InjectionStyle } from './session.ts';

const Switch = z.object({ enabled: bool });

/** In a patch, null resets these choices. */
const takenBackByNull = {
  /** These three handle the agent's side tasks: a model's id, or "same-as-coding". */
  auxModel: text.optional(),
  judgeModel: text.optional(),
  pickerModel: text.optional(),
  pollinator: text.nullable().optional(),
  superSynthesisModel: text.optional(),
  superInjectionStyle: InjectionStyle.optional(),
};

export const CodingAgentSettings = z.object({
  memory: z.object({ read: bool, write: bool }),
  multiAgent: Switch,
  autoLint: bool,
  checkpoints: bool,
  specs: Switch,
  systemSkills: Switch,
  autoTsc: Switch,
  codebaseIndex: bool,
  /** Models that an agent may choose on its own. */
  autoAllowlist: texts,
  pureJudgeMode: bool,
  expensiveParallel: bool,
  temperatureOverride: num.optional(),
  /** Absent means yes. */
  pollinatorEnabled: bool.optional(),
  phaseTimeoutMs: num.nullable().optional(),
  hangFallbackMs: num.nullable().optional(),
  superSpecModels: texts.optional(),
  ...takenBackByNull,
});

export const UserSettings = z.object({ reinforcement: Switch, codingAgent: CodingAgentSettings });
export type UserSettings = z.infer<typeof UserSettings>;

type PatchOf<Fields extends z.ZodRawShape> = z.ZodObject<{
  [Name in keyof Fields]: z.ZodOptional<Fields[Name] extends z.ZodObject<infer Inner> ? PatchOf<Inner> : Fields[Name]>;
}>;

/** The same schema with every field optional, at any depth. */
const patchOf = <Fields extends z.ZodRawShape>({ shape }: z.ZodObject<Fields>): PatchOf<Fields> =>
  z.object(
    Object.fromEntries(
      Object.entries(shape).map(([name, field]) => [
        name,
        z.optional(field instanceof z.ZodObject ? patchOf(field) : field),
      ]),
    ),
  ) as unknown as PatchOf<Fields>;

const orNull = <Fields extends z.ZodRawShape>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).map(([name, field]) => [name, z.nullable(field)])) as {
    [Name in keyof Fields]: z.ZodNullable<Fields[Name]>;
  };

export const UserSettingsPatch = patchOf(UserSettings).extend({
  codingAgent: patchOf(CodingAgentSettings).extend(orNull(takenBackByNull)).optional(),
});
export type UserSettingsPatch = z.infer<typeof UserSettingsPatch>;

type Fields = Record<string, unknown>;

/** Fields missing from the patch stay as they are, at any depth. */
export const patchSettings = (settings: UserSettings, patch: UserSettingsPatch): UserSettings =>
  patched(settings, patch) as UserSettings;

function patched(record: Fields, patch: Fields): Fields {
  const result = { ...record };
  for (const [name, value] of Object.entries(patch)) {
    if (value === undefined) continue;
    if (value === null && Object.hasOwn(takenBackByNull, name)) delete result[name];
    else result[name] = isRecord(value) ? patched(result[name] as Fields, value) : value;
  }
  return result;
}

const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** Older settings turned off the pollinator by choosing "none"; now there is a switch for that. */
export function renewSettings(stored: UserSettings): UserSettings {
  const { pollinator, ...codingAgent } = stored.codingAgent;
  return pollinator === 'none' ? { ...stored, codingAgent: { ...codingAgent, pollinatorEnabled: false } } : stored;
}

export const settingsRequests = {
  /** The client's own preferences, requested once: it keeps them and sends every change. */
  getVantleUserSettings: req({ input: {}, output: { entries: anyByName } }),
  /** Null deletes the setting. */
  setVantleUserSetting: req({ input: { key: text, value: any }, output: done }),

  getUserSettings: req({ input: {}, output: UserSettings }),
  updateUserSettings: req({ input: UserSettingsPatch, output: UserSettings }),
  /** Resets both kinds of settings, but keeps the user signed in. */
  resetUserSettings: req({ input: {}, output: UserSettings }),
};
