import { expect, test, vi } from 'vitest';
import { checkVmpSignature, classifyCdmStatus, drmHealthMessage, logProtectedMedia } from './protected-media.ts';

const ID = 'oimompecagnajdejgnnjijobebaeigek';
const unhealthy = '[drm] CDM UNHEALTHY — DRM playback will fail: reason=';

test.each([
  [null, `${unhealthy}status-unreadable`],
  [{}, `${unhealthy}no-components`],
  [{ other: { title: 'Fonts', version: '1' }, [ID]: null }, `${unhealthy}widevine-missing`],
  [{ [ID]: { status: 'Disabled', version: '4.1' } }, `${unhealthy}widevine-bad-status status=Disabled version=4.1`],
  [
    { [ID]: { status: 'up-to-date', version: '0.0.0.0' } },
    `${unhealthy}widevine-no-version status=up-to-date version=0.0.0.0`,
  ],
  [{ other: { title: 'The WideVine module', version: '4.1' } }, '[drm] CDM ready — Widevine 4.1 (no status)'],
])('the log explains the playback support for %j', (components, line) => {
  expect(drmHealthMessage(classifyCdmStatus(components))).toBe(line);
});

test('a missing signature is reported only for packaged builds on systems that use one', () => {
  const check = (platform: string, isPackaged: boolean, exists: boolean) =>
    checkVmpSignature({ platform, appRoot: '/app', exeName: 'quib.exe', isPackaged, exists: () => exists }).reason;
  expect([check('linux', true, false), check('win32', false, false), check('win32', true, true)]).toEqual([
    'not-applicable',
    'not-packaged',
    'ok',
  ]);
  expect(check('darwin', true, false)).toBe('signature-missing');
});

test('a broken module is reported as an error, but an engine without one is not', async () => {
  const told = vi.spyOn(console, 'error').mockImplementation(() => {});
  await logProtectedMedia(async () => ({}));
  expect(told).not.toHaveBeenCalled();
  await logProtectedMedia(async () => ({ [ID]: { status: 'error' } }));
  expect(told).toHaveBeenCalledOnce();
});
