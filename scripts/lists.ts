/** Says in one sentence what was forgotten: a file that the list of its kind does not name, so that nothing ever runs it, and keys that lead nowhere. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { shortcutCommands } from '../src/shared/keys.ts';
import { type Import, readImports, sourceFiles } from './layers.ts';
import { root } from './setup.mjs';

/**
 * A kind of file that has an effect only once another file imports it. Keep the `g` flag off these
 * patterns: `test` would then remember its position from one file to the next and miss matches.
 */
type Kind = {
  /** Files whose path matches this … */
  files: RegExp;
  /** … and whose text matches this, … */
  with?: RegExp;
  /** … must be mentioned in one of these files. */
  by: RegExp;
  /**
   * Completes the sentence "FILE is forgotten: …", which adds the final period itself.
   */
  else: string;
};

/**
 * Being named means being imported by a file that `by` matches; the contents of the list are not
 * looked at. `(?!index)` keeps the list file itself out of its own kind, and the `m` flag lets `^`
 * match at the start of a line within the text.
 */
const KINDS: Kind[] = [
  {
    files: /^src\/shared\/bridge\/[\w-]+\.ts$/,
    with: /^export const \w+Bridge\b/m,
    by: /^src\/shared\/bridge\/rooms\.ts$/,
    else: 'name it in ROOMS of src/shared/bridge/rooms.ts, or its commands and events do not exist',
  },
  {
    files: /^src\/shared\/calls\/apps\/(?!index)[\w-]+\.ts$/,
    with: /\b(call|topic)<.*>\(/,
    by: /^src\/shared\/calls\/apps\/index\.ts$/,
    else: 'name it in src/shared/calls/apps/index.ts, or its calls do not exist',
  },
  {
    files: /^src\/main\/[\w-]+\/index\.ts$/,
    with: /: Capability = /,
    by: /^src\/main\/app\/capabilities\.ts$/,
    else: 'name its record in src/main/app/capabilities.ts, or it never starts',
  },
  {
    files: /^src\/chrome\/commands\/(?!index)[\w-]+\.tsx?$/,
    with: /^export const \w+: Command\[\]/m,
    by: /^src\/chrome\/commands\/index\.ts$/,
    else: 'name its commands in COMMANDS of src/chrome/commands/index.ts, or nothing finds them',
  },
  {
    files: /^src\/chrome\/panels\/([\w-]+|[\w-]+\/index)\.tsx$/,
    by: /^src\/chrome\//,
    else: 'give it a record in PANELS of src/chrome/panels/index.tsx, or nobody can open it',
  },
  {
    files: /^src\/chrome\/dialogs\/[\w-]+\.tsx$/,
    by: /^src\/chrome\//,
    else: 'give it a record in DIALOGS of src/chrome/dialogs/index.tsx, or nobody can open it',
  },
  {
    files: /^src\/windows\/[\w-]+\/contract\.ts$/,
    by: /^src\/(main|platform)\//,
    else: 'open the window with it from src/main, or nobody sees it',
  },
  {
    files: /^src\/project\/contract\/[\w-]+\.ts$/,
    with: /^export const \w+Requests\b/m,
    by: /^src\/project\/contract\/index\.ts$/,
    else: 'name its table in src/project/contract/index.ts, or its requests do not exist',
  },
];

type Source = { file: string; text: string };

/**
 * Without arguments it checks the project itself. Source paths and import targets must both be
 * relative to the root, because they are compared as plain strings. An empty result means that
 * nothing was forgotten.
 */
export function forgotten(
  sources: Source[] = sourceFiles().map((file) => ({ file, text: readFileSync(join(root, file), 'utf8') })),
  imports: Import[] = readImports(),
  keys: string[] = shortcutCommands(),
): string[] {
  // A kind without `with` takes files by their path alone.
  const unnamed = KINDS.flatMap((kind) =>
    sources
      .filter(({ file, text }) => kind.files.test(file) && (kind.with?.test(text) ?? true))
      .filter(({ file }) => !imports.some(({ from, to }) => to === file && kind.by.test(from)))
      .map(({ file }) => `${file} is forgotten: ${kind.else}.`),
  );
  // Command names are read from the text, not by running it, so a name must be written as a
  // literal in single quotes: `name: 'new-tab'` yields new-tab. Names in the index of the panels
  // count too.
  const commands = sources
    .filter(({ file }) => /^src\/chrome\/(commands\/|panels\/index)/.test(file))
    .flatMap(({ text }) => [...text.matchAll(/\bname: '([^']+)'/g)].map(([, name]) => name));
  // The set reports a command once even if several keys mean it.
  const astray = [...new Set(keys)].filter((name) => !commands.includes(name));
  return [
    ...unnamed,
    ...astray.map(
      (name) => `A key in src/shared/keys.ts means "${name}", but src/chrome/commands has no such command.`,
    ),
  ];
}
