/** For tests: a message bus of their own, so that neither the user's desktop nor another test is touched. */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { connectBus } from '../bus.ts';

export type PrivateBus = {
  address: string;
  /** Environment for programs that should use this bus and their own home folder. */
  env: Record<string, string>;
  /** Starts an unlocked keyring, or one that asks for a password nobody can type. */
  startKeyring(options?: { locked?: boolean }): Promise<void>;
  /**
   * Needs a keyring started before, and resolves once its process has ended.
   */
  stopKeyring(): Promise<void>;
  stop(): void;
};

/**
 * The socket is created inside the test's home folder, and the policy lets every client own any
 * name and send to any other.
 */
const config = (home: string) => `<busconfig><type>session</type><listen>unix:tmpdir=${home}</listen>
<policy context="default"><allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/><allow own="*"/></policy></busconfig>`;

/**
 * Tests only whether the program can be started: `error` is set if it is not found, while its exit
 * code does not matter.
 */
export const installed = (program: string): boolean => !spawnSync(program, ['--version']).error;

export async function startPrivateBus(): Promise<PrivateBus> {
  const home = mkdtempSync(join(tmpdir(), 'bus-'));
  const file = join(home, 'bus.conf');
  writeFileSync(file, config(home));
  mkdirSync(join(home, 'run'), { mode: 0o700 });
  const children: ChildProcess[] = [];
  const daemon = spawn('dbus-daemon', [`--config-file=${file}`, '--nofork', '--print-address'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  children.push(daemon);
  // The daemon prints its address once it is listening, so the first output also means that
  // clients can connect. If it is not installed, the promise rejects.
  const address = await new Promise<string>((resolve, reject) => {
    daemon.on('error', reject);
    daemon.stdout.once('data', (data) => resolve(String(data).trim()));
  });
  let keyring: ChildProcess | null = null;
  const { PATH = '', LANG = 'C.UTF-8' } = process.env;
  // Built from nothing but PATH and LANG, so that the user's own bus address, home and runtime
  // folder do not leak into the programs under test.
  const env = { PATH, LANG, HOME: home, XDG_RUNTIME_DIR: join(home, 'run'), DBUS_SESSION_BUS_ADDRESS: address };
  return {
    address,
    env,
    async startKeyring({ locked = false } = {}) {
      keyring = spawn(
        'gnome-keyring-daemon',
        ['--foreground', '--components=secrets', ...(locked ? [] : ['--unlock'])],
        { env, stdio: ['pipe', 'ignore', 'ignore'] },
      );
      children.push(keyring);
      // With `--unlock`, the keyring reads its password from standard input until that ends, so
      // the stream must be closed.
      keyring.stdin!.end('test');
      const bus = await connectBus(address);
      // The process runs before its service appears on the bus, so this polls until the name is
      // taken.
      while (!(await bus.has('org.freedesktop.secrets'))) await sleep(10);
      bus.close();
    },
    async stopKeyring() {
      // Listens before the kill, so that the exit cannot be missed.
      const ended = once(keyring!, 'exit');
      keyring!.kill();
      await ended;
    },
    stop() {
      // The daemon was added first, so going backwards ends the keyrings before the bus they use.
      for (const child of children.toReversed()) child.kill();
      // `kill` does not wait for the processes to end, so the folder may still change for a
      // moment; the retries cover that.
      rmSync(home, { recursive: true, force: true, maxRetries: 5, retryDelay: 50 });
    },
  };
}
