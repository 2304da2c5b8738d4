/*
 * Opens the engine's print page as a target of its own and has servePrintDialog serve it with a
 * save function that refuses once and then agrees. Expressions evaluated in that page show the
 * footer setting and how each print to PDF ends. The footer has to be read as true before serving
 * starts, or its later change to false would prove nothing.
 */
import { expect, test } from 'vitest';
import type { Page } from './page.ts';
import { PRINT_DIALOG, servePrintDialog } from './print-dialog.ts';
import { startTestPlatform } from './testing/site.ts';

// Without a screen, pages can't open this dialog, so the test opens its page.
test('the print dialog leaves it to us where a PDF is saved, and nothing is saved after it closes', async () => {
  const platform = await startTestPlatform();
  try {
    const window = platform.openWindow();
    await window.contents.run('1');
    const { connection } = (window.contents as Page).target!;
    const { targetId } = await connection.send('Target.createTarget', { url: PRINT_DIALOG });
    const { sessionId } = await connection.send('Target.attachToTarget', { targetId, flatten: true });
    const run = async (expression: string) =>
      (await connection.send('Runtime.evaluate', { expression, awaitPromise: true }, sessionId)).result.value;
    const soon = { timeout: 30_000 };
    await expect.poll(() => run('location.href'), soon).toBe(PRINT_DIALOG);
    const asked: AbortSignal[] = [];
    const footer = `import('${PRINT_DIALOG}print_preview.js').then(({ getInstance }) => getInstance().getSetting('headerFooter').value)`;
    expect(await run(footer)).toBe(true);
    // push returns the new length, so the first request gives 1 > 1, which is false and cancels,
    // and the second gives 2 > 1 and saves.
    const served = servePrintDialog(connection, targetId, null, async ({ signal }) => asked.push(signal) > 1, true);
    await expect.poll(() => run(footer), soon).toBe(false); // with a local file's address as the engine has it
    await expect.poll(() => run("'quibHeld' in globalThis"), soon).toBe(true);
    const save = `import('${PRINT_DIALOG}print_preview.js').then(({ NativeLayerImpl, PrinterType }) =>
      NativeLayerImpl.getInstance().doPrint(JSON.stringify({ printerType: PrinterType.PDF_PRINTER }))
    ).then(() => 'saved', () => 'canceled')`;
    expect([await run(save), await run(save)]).toEqual(['canceled', 'saved']);
    expect(asked[0]!.aborted).toBe(false);
    // Closing the dialog makes the pending evaluation in servePrintDialog fail, which aborts the
    // signal and lets `served` resolve.
    await connection.send('Target.closeTarget', { targetId });
    await served;
    expect(asked[0]!.aborted).toBe(true);
  } finally {
    await platform.end();
  }
}, 60_000);
