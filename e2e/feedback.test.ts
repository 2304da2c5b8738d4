/*
 * Files a report from a tab twice and checks where it ends up. The first goes to the service, and
 * its picture and logs are compared with what the dialog showed and the page printed. Then the
 * page defines its own handler, and the second report must reach that instead.
 */
import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';
import { until } from './harness/page.ts';

test("a report includes a redacted screenshot and the page's errors, unless the site handles reports itself", async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/page'] });
  const frame = await app.window();
  const page = await app.tab('/page');
  await page.run("console.error('broken at https://alpha.test/secret?token=x'); 0");
  await page.hasKeyboard();
  await page.press('Control+j');
  await frame.until("document.activeElement.matches('[data-id=feedback] textarea')");
  await frame.until("document.querySelector('.report-picture img')?.naturalWidth > 0");
  // Kept now because the dialog closes after sending.
  const shown = await frame.run<string>("document.querySelector('.report-picture img').src");
  await frame.type('The bar is grey');
  await frame.press('Control+Enter');
  const sent = () => app.service.received.find(({ path }) => path === '/api/feedbackReportCreateNoAuth');
  await until(sent, 'the report');
  const { input } = JSON.parse(sent()!.body);
  expect(input).toMatchObject({ type: 'bug', description: 'The bar is grey', screenshot: shown });
  expect(input.context).toMatchObject({ activeWebview: { host: 'alpha.test', consoleEntries: 1 } });
  // Only the host survives: the path and the token in the logged address are gone.
  expect(JSON.stringify(input.logs)).toContain('[active-webview] broken at [URL:alpha.test]');
  await frame.until("!document.querySelector('[data-id=feedback]')");

  // Assigning the undeclared taken creates a global that the last wait reads. The final 0 replaces
  // the handler object as the script's result.
  await page.run('globalThis.__quibFeedback = { version: 1, submit: (report) => { taken = report; return true; } }; 0');
  await page.hasKeyboard();
  await page.press('Control+j');
  await frame.until(
    "document.querySelector('[data-id=feedback]')?.innerText.includes('This report goes to alpha.test.')",
  );
  await frame.type('Nice page\n');
  await frame.click('[data-id=feedback] [type=submit]');
  await page.until("globalThis.taken?.text.startsWith('Nice page') && taken.screenshotBase64.length > 100");
}, 90_000);
