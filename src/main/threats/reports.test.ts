/*
 * Checks the registry of blocked pages on its own, with plain numbers for the page and the windows
 * and a clock that is moved by hand. Each test starts from one recorded page with one prepared
 * token, then tries to use that token after something has changed.
 */
import { expect, test } from 'vitest';
import type { ThreatVerdict } from '../../shared/threats.ts';
import { ThreatReportRegistry } from './reports.ts';

const verdict: ThreatVerdict = { action: 'block', ruleId: 'rule-1', category: 'malware', host: 'bad.test' };
const stale = { source: 'cache', state: 'stale' } as const;
const [page, owner, form] = [7, 1, 2];

/**
 * The token is prepared at time 0, so it expires at 600,000 ms.
 */
function blocked() {
  const clock = { now: 0 };
  const reports = new ThreatReportRegistry({ now: () => clock.now });
  reports.record(page, owner, verdict, stale);
  return { reports, clock, token: reports.prepare(page, owner, form)!.token };
}

test('a report can be sent once, from its own form, and again only if sending failed', () => {
  const { reports, clock, token } = blocked();
  // An attempt from the wrong window must not use up the token, as the next line still needs it.
  expect(reports.consume(token, owner)).toBeNull();
  const report = reports.consume(token, form)!;
  expect(report.metadata).toEqual({
    host: 'bad.test',
    category: 'malware',
    ruleId: 'rule-1',
    source: 'cache',
    status: 'stale',
  });
  expect(reports.consume(token, form)).toBeNull();
  reports.restore(token, report);
  expect(reports.consume(token, form)).toEqual(report);
  // This is exactly the expiry time. A token must expire later than now to be restored, so it is
  // refused.
  clock.now = 10 * 60 * 1000;
  reports.restore(token, report);
  expect(reports.consume(token, form)).toBeNull();
});

test('a report is discarded when the page is left or blocked for another reason', () => {
  const left = blocked();
  left.reports.dismiss(page, form); // not its window
  left.reports.dismiss(page, owner);
  expect(left.reports.consume(left.token, form)).toBeNull();
  const other = blocked();
  // Recording again leaves the token in place, but its rule no longer matches the page's.
  other.reports.record(page, owner, { ...verdict, ruleId: 'rule-2' }, stale);
  expect(other.reports.consume(other.token, form)).toBeNull();
  // The spaces make this rule name unfit for a report, so the page's earlier record is removed and
  // nothing replaces it.
  other.reports.record(page, owner, { ...verdict, ruleId: 'says too much' }, stale);
  expect(other.reports.prepare(page, owner, form)).toBeNull();
});

test('only the newest reports are kept', () => {
  const { reports, token } = blocked();
  // With the first token this makes 65, one more than is kept, so the oldest goes.
  for (let more = 0; more < 64; more++) reports.prepare(page, owner, form);
  expect(reports.consume(token, form)).toBeNull();
  // The ids 100 to 355 are 256 pages. Together with page 7 that is one too many, so page 7 is
  // dropped and 100 stays.
  for (let id = 100; id < 356; id++) reports.record(id, owner, verdict, stale);
  expect(reports.prepare(page, owner, form)).toBeNull();
  expect(reports.prepare(100, owner, form)).not.toBeNull();
});
