import { expect, test } from 'vitest';
import { startApp } from './harness/app.ts';
import { pickInPalette } from './harness/page.ts';

test('what plays is marked at its tab and can be paused there, and a film floats over everything', async () => {
  await using app = await startApp({ args: ['--url=https://alpha.test/media'] });
  const frame = await app.window();
  const page = await app.tab('/media');
  await page.until('!film.paused');
  await page.run('sound.play()');
  await frame.press('Control+t');
  await frame.click('[aria-label="Pause media"]');
  await page.until('sound.paused && film.paused');
  await frame.click('[aria-label="Play media"]');
  await page.until('!film.paused || !sound.paused');

  await frame.press('Control+w');
  await page.hasKeyboard();
  await pickInPalette(frame, 'picture in picture');
  await frame.until('document.pictureInPictureElement?.videoWidth === 300');
  const isMuted = "document.querySelector('[data-tab-frame] controlledframe').isAudioMuted()";
  await frame.press('Control+t');
  await page.until("document.visibilityState === 'hidden'");
  expect(await frame.run(isMuted)).toBe(false);
  await frame.run('document.exitPictureInPicture()');
  await frame.until(isMuted);
  await frame.until("!document.querySelector('video')");
}, 90_000);
