/*
 * Sends generated records for every request through `readRecord`, then checks single limits and
 * defaults by hand. The first test walks `records`, so a request added to `requests` is covered
 * without a change here, unless it has fields that exclude each other. The later tests lay a few
 * changes over the smallest valid record, so that a case names just the field it is about.
 */
import { expect, test } from 'vitest';
import { sampleOf } from '../testing/samples.ts';
import { type RequestName, readRecord, requests, type Side } from './index.ts';
import { EMPTY_FINISH_PIPELINE_SNAPSHOT, isReasoningEffort, REASONING_EFFORTS, SessionSnapshot } from './session.ts';

/**
 * Two rows per request, one for each direction. `Object.entries` widens the keys to string, hence
 * the cast.
 */
const records = Object.entries(requests).flatMap(([name, parts]) =>
  (['input', 'output'] as const).map((part) => ({ name: name as RequestName, part, schema: parts[part] })),
);

/** Fields that can't be combined with another one. */
const EXCLUDED: Partial<Record<RequestName, string>> = { codingAgentChatListMessages: 'afterId' };

test('every record survives a round trip, and an invalid one is rejected with the name of its field', () => {
  for (const { name, part, schema } of records) {
    const full = sampleOf(schema, true) as Record<string, unknown>;
    // The full sample fills in `beforeId` and `afterId` together, which the message list rejects.
    // One has to go before the record can count as valid.
    if (part === 'input') delete full[EXCLUDED[name] ?? ''];
    const read = (value: unknown) => readRecord(name, part, JSON.parse(JSON.stringify(value)));
    // Equality with the whole sample shows that the schema neither drops nor changes a field.
    expect(read(full), name).toEqual({ ok: true, value: full });

    // Defaults may add fields on reading, such as `mode: 'auto'` in `grep`, so this compares only
    // what was sent.
    const least = sampleOf(schema, false) as Record<string, unknown>;
    expect(read(least), name).toMatchObject({ ok: true, value: least });
    // Each field of the smallest sample must be required: without it, reading has to fail and name
    // it.
    for (const field of Object.keys(least)) {
      const { [field]: _, ...rest } = least;
      expect(read(rest), `${name} without ${field}`).toEqual({
        ok: false,
        error: expect.stringContaining(`${name}: ${field}: `),
      });
    }
  }
});

const read = (name: RequestName, part: Side, changes: object) =>
  readRecord(name, part, { ...(sampleOf(requests[name][part], false) as object), ...changes });

// Numbers sit just outside their range, such as 0 and 201 for `limit`. A nested field is reported
// by its path, as in `modelMode.model`. The effort "max" is a valid level elsewhere, but this
// request doesn't take it.
test.each<[RequestName, object, string]>([
  ['lspHover', { line: -1 }, 'line'],
  ['lspHover', { character: 0.5 }, 'character'],
  ['lspRename', { newName: '' }, 'newName'],
  ['ptyResize', { cols: 0 }, 'cols'],
  ['codingAgentChatListMessages', { limit: 0 }, 'limit'],
  ['codingAgentChatListMessages', { limit: 201 }, 'limit'],
  ['codingAgentChatListMessages', { beforeId: 'a', afterId: 'b' }, 'beforeId and afterId are mutually exclusive'],
  ['codingAgentSetReasoningEffort', { effort: 'max' }, 'effort'],
  ['codingAgentSetModelMode', { modelMode: { kind: 'single' } }, 'modelMode.model'],
  ['codingAgentFinishStop', { stage: 'merge_squash' }, 'stage'],
  ['getBillingCheckoutUrl', { amountUsd: 50 }, 'amountUsd'],
  ['dbCollections', { mode: 'test' }, 'mode'],
  ['updateUserSettings', { codingAgent: { memory: { write: 'no' } } }, 'codingAgent.memory.write'],
  ['updateUserSettings', { codingAgent: { autoLint: null } }, 'codingAgent.autoLint'],
])('%s rejects %o', (name, changes, said) => {
  expect(read(name, 'input', changes)).toEqual({ ok: false, error: expect.stringContaining(`${name}: ${said}`) });
});

test('missing fields get their defaults', () => {
  expect(read('finishCodingAgentSession', 'input', { runLint: false })).toMatchObject({
    value: { runTypecheck: true, runLint: false, runTests: true },
  });
  // A settings patch must not gain defaults, or an empty one would overwrite stored choices.
  expect(read('updateUserSettings', 'input', {})).toEqual({ ok: true, value: {} });

  const older = sampleOf(SessionSnapshot, false) as object;
  const snapshot = SessionSnapshot.parse({ ...older, finishPipeline: EMPTY_FINISH_PIPELINE_SNAPSHOT });
  // Keeps only the fields that parsing added, so a new default in the snapshot has to be listed
  // here too.
  expect(Object.fromEntries(Object.entries(snapshot).filter(([field]) => !(field in older)))).toEqual({
    modelDisplayLabel: '',
    supportsReasoning: false,
    permissionMode: 'edit',
    modelMode: { kind: 'auto' },
    patternMode: 'auto',
    resolvedPattern: null,
    currentStepId: null,
    currentStepIter: 0,
    currentStepFinished: false,
    perModel: [],
    lastViewedAt: 0,
    eval: null,
  });
  expect([...REASONING_EFFORTS, 'High'].map(isReasoningEffort)).toEqual([true, true, true, true, true, false]);
});
