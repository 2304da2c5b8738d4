/** A keyring for tests: it hides nothing, but tells its own texts from others. */
export const toySecrets = {
  available: true,
  encrypt: (text: string): Buffer => Buffer.from(`sealed ${Buffer.from(text).toString('base64')} end`),
  decrypt(sealed: Uint8Array): string {
    const [start, text = '', end] = Buffer.from(sealed).toString().split(' ');
    if (start !== 'sealed' || end !== 'end') throw new Error('not sealed');
    return Buffer.from(text, 'base64').toString();
  },
};
