// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { offerSystemPasskeys } from './system.ts';

test("pages get the system's passkeys as standard credentials, and everything else from the engine", async () => {
  const engine = vi.fn(async () => 'from the engine');
  class CredentialsContainer {
    get = undefined as unknown;
    create = undefined as unknown;
  }
  Object.assign(CredentialsContainer.prototype, { get: engine, create: engine });
  vi.stubGlobal('CredentialsContainer', CredentialsContainer);
  vi.stubGlobal('PublicKeyCredential', class {});
  const invoke = vi.fn<(channel: string, request: unknown) => Promise<string>>();
  offerSystemPasskeys({ invoke, send: () => {}, on: () => () => {} });
  const { get } = CredentialsContainer.prototype as unknown as CredentialsContainer & {
    get(options: object): Promise<PublicKeyCredential>;
  };

  for (const options of [{ password: true }, { publicKey: {}, mediation: 'conditional' }])
    expect(await get(options)).toBe('from the engine');
  expect(invoke).not.toHaveBeenCalled();

  const data = { credentialId: 'AQI', clientDataJSON: 'e30', authenticatorData: 'AA', signature: 'AA' };
  invoke.mockResolvedValue(JSON.stringify({ ok: true, data }));
  const challenge = new Uint8Array([9, 1, 2, 9]).subarray(1, 3);
  const credential = await get({ publicKey: { challenge, left: () => {} } });
  expect(invoke).toHaveBeenCalledWith('system-passkeys:request', {
    op: 'get',
    json: '{"publicKey":{"challenge":{"$b64u":"AQI"}}}',
  });
  expect(credential).toBeInstanceOf(PublicKeyCredential);
  expect(credential.toJSON()).toMatchObject({ id: 'AQI', response: { userHandle: null } });

  invoke.mockResolvedValue('{"ok":false}');
  await expect(get({ publicKey: {} })).rejects.toThrow('The operation either timed out or was not allowed.');
  await expect(get({ publicKey: {}, signal: AbortSignal.abort() })).rejects.toMatchObject({ name: 'AbortError' });
});
