/**
 * Small command-line tools for the browser on this computer. Each runs the system's program of the same name if there is one, so nobody
 * loses what they had.
 */
import { createHash } from 'node:crypto';
import { zstdCompressSync } from 'node:zlib';
import { TOOLS_PATH } from '../src/shared/settings.ts';
import type { Exchange } from './listen.ts';

const VERSION = '1.0.0';

/** What each tool does if the system has no program with its name. */
const PROGRAMS: Record<string, string> = {
  gh: `case "$1 $2" in
  'auth token') [ -n "$GH_TOKEN" ] && echo "$GH_TOKEN" && exit 0; echo 'Nobody is signed in.' >&2; exit 1;;
esac`,
  cloudflared: '',
};

type Archive = { bytes: Buffer; unpacked: number; sha256: string };
const archives = new Map<string, Archive>();

/** Returns false if the address does not belong to a tool. */
export function answerTool({ url, response }: Pick<Exchange, 'url' | 'response'>): boolean {
  if (url.pathname === `${TOOLS_PATH}.json`) {
    const tools = Object.keys(PROGRAMS).map((name) => {
      const { bytes, unpacked, sha256 } = archiveOf(name);
      const archive = { url: `${TOOLS_PATH}/${name}.tar.zst`, size: bytes.length, unpacked, sha256 };
      return [name, { version: VERSION, archives: { [`${process.platform}-${process.arch}`]: archive } }];
    });
    response
      .writeHead(200, { 'content-type': 'application/json', 'cache-control': 'no-store' })
      .end(JSON.stringify({ tools: Object.fromEntries(tools) }));
    return true;
  }
  const name = /^\/([\w-]+)\.tar\.zst$/.exec(url.pathname.slice(TOOLS_PATH.length))?.[1];
  if (!url.pathname.startsWith(`${TOOLS_PATH}/`) || !name || !Object.hasOwn(PROGRAMS, name)) return false;
  const { bytes } = archiveOf(name);
  response.writeHead(200, { 'content-type': 'application/zstd', 'content-length': bytes.length }).end(bytes);
  return true;
}

function archiveOf(name: string): Archive {
  let archive = archives.get(name);
  if (!archive) {
    const packed = tar(`${name}-${VERSION}/bin/${name}`, script(name));
    const bytes = zstdCompressSync(packed);
    const sha256 = createHash('sha256').update(bytes).digest('hex');
    archives.set(name, (archive = { bytes, unpacked: packed.length, sha256 }));
  }
  return archive;
}

const script = (name: string): string => `#!/bin/sh
own=$(dirname "$(readlink -f "$0")")
IFS=:
for folder in $PATH; do
  if [ "$(readlink -f "$folder")" != "$own" ] && [ -x "$folder/${name}" ]; then exec "$folder/${name}" "$@"; fi
done
if [ "$1" = --version ]; then echo '${name} ${VERSION} (of this machine'"'"'s service)'; exit 0; fi
${PROGRAMS[name]}
echo 'This small ${name} cannot do that. Install the real one: it is then used instead.' >&2
exit 1
`;

/** A single program in the oldest format, which every tar can read. */
function tar(path: string, text: string): Buffer {
  const content = Buffer.from(text);
  const header = Buffer.alloc(512);
  const octal = (value: number, digits: number) => `${value.toString(8).padStart(digits, '0')}\0`;
  header.write(path, 0);
  header.write(octal(0o755, 7) + octal(0, 7) + octal(0, 7) + octal(content.length, 11) + octal(0, 11), 100);
  header.write(`${' '.repeat(8)}0`, 148); // for the checksum, its own field counts as blanks
  header.write('ustar\x0000', 257, 'latin1');
  header.write(
    octal(
      header.reduce((sum, byte) => sum + byte, 0),
      6,
    ),
    148,
  );
  return Buffer.concat([header, content, Buffer.alloc(1024 + ((512 - (content.length % 512)) % 512))]);
}
