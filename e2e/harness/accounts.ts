import type { App } from './app.ts';
import { type Page, until } from './page.ts';

export async function signIn(page: Page, name: string): Promise<void> {
  await page.hasKeyboard(); // until the page is drawn, typed text goes to the address field
  await until(async () => {
    await page.click('#name');
    await page.press('Control+a');
    await page.type(name);
    return (await page.run("document.querySelector('#name').value")) === name;
  }, `${name} in the sign-in form`);
  await page.press('Enter');
}

/** Adds an account as a user would: its window opens on the sign-in page. */
export async function addAccount(app: App, name: string): Promise<Page> {
  const first = await app.window();
  const before = (await app.windows()).length;
  await first.run("void vantle.invoke('accounts-add')");
  const frame = await app.window(before);
  await signIn(await app.tab('/oauth'), name);
  await frame.until(`document.body.innerText.includes('${name}')`);
  // Chromium 156 drops keys while one process takes over a page from another, as after a sign-in.
  await frame.until(
    "document.activeElement.localName === 'controlledframe' && !document.querySelector('.hit[aria-label*=\", loading\"]')",
  );
  return frame;
}
