/*
 * Drives the threat commands through a started main process with two windows, asking as one window
 * or the other about a page that belongs to the second.
 */
import { expect, test } from 'vitest';
import { startMain } from '../shell/testing/main.ts';

const url = 'https://testsafebrowsing.appspot.com/s/phishing.html';

test("the report form opens in the account's first window, and only for a blocked page", async () => {
  await using main = startMain();
  const [first, second] = [await main.open(), await main.open()];
  const guest = main.platform.guest(second);
  const { id: webContentsId } = guest;
  // Nothing has been recorded for this page yet, so there is no report to prepare.
  expect(await main.ask(second, 'threat-report-mistake', { webContentsId })).toEqual({ ok: false });
  expect(await main.ask(second, 'threat-warning', { url, webContentsId })).toMatchObject({ blocked: true });
  main.told(first);
  expect(await main.ask(first, 'threat-report-mistake', { webContentsId })).toEqual({ ok: false });
  expect(await main.ask(second, 'threat-report-mistake', { webContentsId })).toEqual({ ok: true });
  const told = main.told(first) as { ui?: { threatFeedback?: object } }[];
  const forms = told.flatMap(({ ui }) => ui?.threatFeedback ?? []);
  // A rule that `isThreatTestRoute` recognizes is reported as built-in and current, whatever the
  // state of the list.
  expect(forms).toMatchObject([{ metadata: { source: 'built-in', status: 'current' } }]);
  expect(await main.ask(second, 'threat-report-dismiss', { webContentsId })).toEqual({ ok: true });
  // Dismissing removed the page's record, so a new warning would be needed first.
  expect(await main.ask(second, 'threat-report-mistake', { webContentsId })).toEqual({ ok: false });
});
