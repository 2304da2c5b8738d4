/** One running browser per userData folder. A later launch hands its arguments to the running one and ends. */
import {
  accessSync,
  constants,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmdirSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { setTimeout as sleep } from 'node:timers/promises';
import { lockFile } from './file-lock.ts';

export type Launch = { args: string[]; cwd: string };

export interface InstanceLock {
  /** Receives later launches, including those before the listener was set. */
  onLaunch(listener: (launch: Launch) => void): void;
  /** Called while this process quits: later launches then wait for the lock instead of being handed to a process that is exiting. */
  refuseLaunches(): void;
  /** Releases the profile for other processes. The kernel does the same when this process ends, however it ends. */
  release(): void;
}

/** Another process holds the profile but does not respond. The message can be shown to the user as it is. */
export class ProfileInUse extends Error {
  override name = 'ProfileInUse';
}

/** Nothing can be saved in the folder. The message can be shown to the user as it is. */
export class FolderUnusable extends Error {
  override name = 'FolderUnusable';

  static full(folder: string): FolderUnusable {
    return new FolderUnusable(`The disk is full: there is no space left in ${folder}. Free some up, then start again.`);
  }
}

/**
 * Takes the lock, or hands `launch` to the process that has it and resolves to null: then this process must exit. If the holder is
 * quitting, waits for it.
 */
export async function takeInstance(
  userData: string,
  launch: Launch,
  { patience = 5000 } = {},
): Promise<InstanceLock | null> {
  const path = join(userData, 'instance.lock');
  prepareFolder(userData, path);
  const addressFile = join(userData, 'instance.json');
  const until = Date.now() + patience;
  while (true) {
    const held = lockFile(path);
    if (typeof held === 'object') return await serve(held, addressFile);
    if (await handOver(addressFile, launch, until - Date.now())) return null;
    if (held === 'damaged') truncateSync(path); // the file itself stays, so that only one of several processes gets its lock
    if (Date.now() >= until) {
      throw new ProfileInUse(
        `Another process is using the folder ${userData} but isn’t responding. End that process, then start again.`,
      );
    }
    await sleep(50);
  }
}

function prepareFolder(userData: string, lockPath: string): void {
  try {
    mkdirSync(userData, { recursive: true, mode: 0o700 });
    accessSync(userData, constants.W_OK);
    writeFileSync(lockPath, '', { flag: 'a' });
  } catch (error) {
    if (/^(ENOSPC|EDQUOT)$/.test((error as NodeJS.ErrnoException).code ?? '')) throw FolderUnusable.full(userData);
    throw new FolderUnusable(
      `The folder ${userData} can’t be written to. Make it writable, or name another folder in QUIB_USER_DATA.`,
    );
  }
}

async function serve(held: DatabaseSync, addressFile: string): Promise<InstanceLock> {
  const waiting: Launch[] = [];
  let listener: ((launch: Launch) => void) | null = null;
  let refuses = false;
  const server = createServer((socket) => {
    void readLine(socket).then(
      (line) => {
        const launch = refuses ? null : parseLaunch(line);
        socket.end(launch ? 'ok\n' : 'no\n');
        if (!launch) return;
        if (listener) listener(launch);
        else waiting.push(launch);
      },
      () => socket.destroy(),
    );
  });
  try {
    forgetAddress(addressFile); // left behind by a crashed process
    const address = freshAddress(addressFile);
    await listen(server, address);
    server.unref();
    if (address !== nearAddress(addressFile))
      writeFileSync(addressFile, JSON.stringify({ pid: process.pid, address }), { mode: 0o600 });
  } catch (error) {
    held.close();
    throw error;
  }
  const lock: InstanceLock = {
    onLaunch(next) {
      listener = next;
      for (const launch of waiting.splice(0)) next(launch);
    },
    refuseLaunches() {
      refuses = true;
      if (!server.listening) return;
      server.close();
      forgetAddress(addressFile);
    },
    release() {
      if (!held.isOpen) return;
      lock.refuseLaunches();
      held.close();
    },
  };
  return lock;
}

/** In a folder that other users can't access. Some systems limit a socket's path to 104 bytes. */
function freshAddress(addressFile: string): string {
  if (process.platform === 'win32') return `\\\\.\\pipe\\quib-vantle-${crypto.randomUUID()}`;
  const near = nearAddress(addressFile);
  return Buffer.byteLength(near) < 100 ? near : join(mkdtempSync(join(tmpdir(), 'quib-vantle-')), 'instance.socket');
}

/** The default address, which works even if the disk is too full for the address file. */
const nearAddress = (addressFile: string): string => join(dirname(addressFile), 'instance.socket');

/** The address that accepts later launches. Nothing may be listening: the other process may still be starting, or be gone. */
function readAddress(addressFile: string): string {
  try {
    const { address } = JSON.parse(readFileSync(addressFile, 'utf8')) as { address: unknown };
    if (typeof address === 'string') return address;
  } catch {
    /* the usual place */
  }
  return nearAddress(addressFile);
}

function forgetAddress(addressFile: string): void {
  const address = readAddress(addressFile);
  if (basename(address) === 'instance.socket') {
    rmSync(address, { force: true });
    if (basename(dirname(address)).startsWith('quib-vantle-')) rmdirIfEmpty(dirname(address));
  }
  rmSync(addressFile, { force: true });
}

function rmdirIfEmpty(folder: string): void {
  try {
    rmdirSync(folder);
  } catch {
    /* it holds something else */
  }
}

const listen = (server: Server, address: string) =>
  new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(address, resolve);
  });

async function handOver(addressFile: string, launch: Launch, patience: number): Promise<boolean> {
  if (patience <= 0) return false;
  const socket = connect(readAddress(addressFile));
  const timer = setTimeout(() => socket.destroy(new Error('no answer')), patience);
  try {
    socket.write(`${JSON.stringify(launch)}\n`);
    return (await readLine(socket)) === 'ok';
  } catch {
    return false;
  } finally {
    clearTimeout(timer);
    socket.destroy();
  }
}

const MAX_LINE = 4 << 20; // more than a command line can hold

function readLine(socket: Socket): Promise<string> {
  return new Promise((resolve, reject) => {
    let text = '';
    socket.setEncoding('utf8');
    socket.on('data', (part: string) => {
      text += part;
      if (text.includes('\n')) resolve(text.slice(0, text.indexOf('\n')));
      else if (text.length > MAX_LINE) reject(new Error('too long'));
    });
    socket.on('error', reject);
    socket.on('close', () => reject(new Error('closed')));
  });
}

function parseLaunch(line: string): Launch | null {
  try {
    const { args, cwd } = JSON.parse(line) as Partial<Launch>;
    return Array.isArray(args) && args.every((arg) => typeof arg === 'string') && typeof cwd === 'string'
      ? { args, cwd }
      : null;
  } catch {
    return null;
  }
}
