/** What a server calls the file that it sends, according to its "content-disposition" header. The name can't be trusted. */
const PARAMETER = /;\s*([\w*-]+)\s*=\s*(?:"((?:[^"\\]|\\.)*)"|([^;]*))/g;

export function fileNameIn(disposition: string): string | undefined {
  const given = new Map<string, string>();
  for (const [, name = '', quoted, plain = ''] of disposition.matchAll(PARAMETER))
    given.set(name.toLowerCase(), quoted?.replace(/\\(.)/g, '$1') ?? plain.trim());
  const [, charset = '', encoded = ''] = /^([\w-]+)'[^']*'(.+)$/.exec(given.get('filename*') ?? '') ?? [];
  const name = given.get('filename') ?? '';
  return decoded(encoded, charset) || decoded(name, 'utf-8') || name || undefined;
}

/** Decodes the bytes of a header, some of them percent-encoded, such as "%E2". Null if they can't be decoded. */
function decoded(text: string, charset: string): string | null {
  const bytes = text.replace(/%([0-9a-f]{2})/gi, (_, byte) => String.fromCharCode(Number.parseInt(byte, 16)));
  try {
    return new TextDecoder(charset, { fatal: true }).decode(Buffer.from(bytes, 'latin1'));
  } catch {
    return null;
  }
}
