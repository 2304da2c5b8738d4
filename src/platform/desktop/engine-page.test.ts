import { expect, test } from 'vitest';
import { copyPicture } from './engine-page.ts';

test('while a large photo is being copied, the clipboard no longer has what was copied before', async () => {
  const scripts: string[] = [];
  const photo = Promise.withResolvers<Uint8Array>();
  const copied = copyPicture(async (script) => void scripts.push(script), photo.promise);
  expect(scripts).toEqual(["navigator.clipboard.writeText('')"]);
  photo.resolve(new Uint8Array());
  await copied;
  expect(scripts.at(-1)).toContain('clipboard.write(');
});
