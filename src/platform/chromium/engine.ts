/** One run of the system's Chromium: starts it over a pipe, and ends it with all its processes. */
import { spawn } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { EngineError } from '../errors.ts';
import { Connection } from './connection.ts';
import { type EngineProcess, lastStart, noteStart } from './early-engine.ts';
import { type EngineOptions, lastTheme, programFor, startScript } from './engine-command.ts';
import { clearRemains, hasRemains, LEAVING_MS, linkDesktop, preparations, waitForProfile } from './engine-profile.ts';
import { settleCookies } from './kept-cookies.ts';
import versions from './versions.json' with { type: 'json' };

export type Engine = {
  connection: Connection;
  version: string;
  pid: number;
  /** Resolves with a short reason when the process has ended. */
  ended: Promise<string>;
  stop(): Promise<void>;
};

type Started = (connection: Connection) => void;

/** `started` may send commands at once: they wait in the pipe until the engine is up. Called again if a second try is needed. */
export async function startEngine(
  options: EngineOptions,
  started: Started = () => {},
  early: EngineProcess | null = null,
): Promise<Engine> {
  const { profile } = options;
  if (!options.headless && process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
    throw new EngineError('There is no display to open a window on.');
  }
  const script = startScript(options);
  if (early) {
    // If an early engine fails, it is dropped silently: the next one will report whatever is wrong.
    const engine =
      script === lastStart(profile) && preparations(profile).length === 0
        ? await greet(early, options, started).catch(() => null)
        : null;
    if (engine) return engine;
    early.kill();
  }
  const wasCutOff = hasRemains(profile);
  await waitForProfile(profile);
  if (wasCutOff) settleCookies(profile);
  for (const prepare of preparations(profile)) prepare();
  linkDesktop(profile, lastTheme(profile));
  return await greet(run(script), options, started);
}

function run(script: string): EngineProcess {
  const output = process.env.QUIB_DEBUG?.includes('engine') ? 'inherit' : 'ignore';
  const child = spawn('/bin/sh', ['-c', script], { stdio: ['ignore', output, output, 'pipe', 'pipe'] });
  return {
    pid: child.pid ?? 0,
    out: child.stdio[3] as Writable,
    incoming: child.stdio[4] as Readable,
    ended: new Promise<string>((resolve) => {
      child.once('error', (error) => resolve(error.message));
      child.once('exit', (code, signal) => resolve(signal ? `signal ${signal}` : `exit code ${code}`));
    }),
    kill: () => void child.kill('SIGKILL'),
  };
}

async function greet(engine: EngineProcess, options: EngineOptions, started: Started): Promise<Engine> {
  const { pid, ended } = engine;
  const connection = new Connection(engine.out, engine.incoming);
  void ended.then((reason) => {
    connection.close(`the engine ended (${reason})`);
    clearRemains(options.profile);
    settleCookies(options.profile);
  });
  const greeting = connection.send('Browser.getVersion');
  started(connection);

  let product: string;
  try {
    product = (await greeting).product;
  } catch {
    throw new EngineError(`Chromium at ${programFor(options)} exited right after starting (${await ended}).`);
  }
  const version = product.split('/')[1] ?? '';
  const stop = async () => {
    noteStart(options.profile, startScript(options)); // first, since the next launcher starts an engine as soon as this one has ended
    void connection.send('Browser.close');
    const forced = setTimeout(engine.kill, LEAVING_MS);
    await ended;
    clearTimeout(forced);
  };
  if (Number.parseInt(version, 10) < versions.oldest) {
    await stop();
    throw new EngineError(`Chromium ${version} is too old: version ${versions.oldest} or newer is needed.`);
  }
  return { connection, version, pid, ended, stop };
}
