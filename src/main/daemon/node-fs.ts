/** The files of this machine, as calls of web apps see them. Paths are absolute, and judged before. */
import { constants, type Dirent, type Stats } from 'node:fs';
import { access, type FileHandle, mkdir, open, readdir, realpath, rename, rm, stat, statfs } from 'node:fs/promises';
import type { HostDirent, HostDiskSpace, HostStat } from '../../shared/calls/apps/fs.ts';

/** More does not fit into one answer. What is larger is served or read in parts. */
const MOST_BYTES = 128 * 1024 * 1024;

export const nodeFs = {
  readFile: async (path: string): Promise<string> => (await readWhole(path)).toString('utf8'),
  readFileBytes: (path: string): Promise<Buffer> => readWhole(path),

  /** `end` is included. Less comes back when the file ends before. */
  async readFileRange(path: string, start: number, end: number): Promise<Uint8Array> {
    const length = end - start + 1;
    if (length <= 0) return new Uint8Array();
    await using file = await openRegular(path);
    const bytes = Buffer.allocUnsafe(length);
    let filled = 0;
    while (filled < length) {
      const { bytesRead } = await file.read(bytes, filled, length - filled, start + filled);
      if (bytesRead === 0) break;
      filled += bytesRead;
    }
    return bytes.subarray(0, filled);
  },

  async writeFile(path: string, content: string | Uint8Array): Promise<void> {
    await using file = await openRegular(path, constants.O_WRONLY | constants.O_CREAT);
    await file.truncate(0);
    await file.writeFile(content);
  },

  async mkdir(path: string, { recursive = false } = {}): Promise<void> {
    await mkdir(path, { recursive });
  },
  rm: (path: string, { recursive = false, force = false } = {}): Promise<void> => rm(path, { recursive, force }),
  rename: (from: string, to: string): Promise<void> => rename(from, to),
  realpath: (path: string): Promise<string> => realpath(path),
  readdir: async (path: string): Promise<HostDirent[]> =>
    (await readdir(path, { withFileTypes: true })).map((entry) => ({ name: entry.name, ...kindOf(entry) })),

  async stat(path: string): Promise<HostStat> {
    const found = await stat(path);
    return { size: found.size, mtimeMs: found.mtimeMs, ...kindOf(found) };
  },
  async statfs(path: string): Promise<HostDiskSpace> {
    const { bavail, blocks, bsize } = await statfs(path);
    return { availableBytes: bavail * bsize, capacityBytes: blocks * bsize };
  },
  exists: (path: string): Promise<boolean> =>
    access(path).then(
      () => true,
      () => false,
    ),
};

async function readWhole(path: string): Promise<Buffer> {
  await using file = await openRegular(path);
  const { size } = await file.stat();
  if (size > MOST_BYTES) throw new Error(`EFBIG: ${path} is too large to be read at once`);
  return file.readFile();
}

/** A named pipe would hold its thread for ever, and four of them every file of the browser. */
export async function openRegular(path: string, flags: number = constants.O_RDONLY): Promise<FileHandle> {
  const file = await open(path, flags | constants.O_NONBLOCK | constants.O_NOCTTY, 0o666);
  try {
    const found = await file.stat();
    if (found.isFile()) return file;
    const code = found.isDirectory() ? 'EISDIR' : 'EINVAL';
    throw Object.assign(new Error(`${code}: ${path} is no regular file`), { code });
  } catch (error) {
    await file.close();
    throw error;
  }
}

const kindOf = (entry: Dirent | Stats): Omit<HostDirent, 'name'> => ({
  isFile: entry.isFile(),
  isDirectory: entry.isDirectory(),
  isSymbolicLink: entry.isSymbolicLink(),
});
