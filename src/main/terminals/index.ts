/** Terminals that web apps open for the user. Each one is a window with a program in it, and they end together. */
import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';
import type { OwnWindow } from '../../platform/own-window.ts';
import type { terminal as declared } from '../../shared/calls/apps/terminal.ts';
import type { TakenBy } from '../../shared/calls/declared.ts';
import type { OriginGrant } from '../../shared/grants.ts';
import type { Terminal, TerminalSize } from '../../windows/terminal/contract.ts';
import { homePath } from '../base/paths.ts';
import type { Caller } from '../calls/index.ts';
import { confineAt, endWithoutRight, expandTilde, gateOf, ownerOf } from '../daemon/index.ts';
import { DEFAULT_LOCAL_ID } from '../identities/index.ts';
import { openPage } from '../notices/index.ts';
import { type Capability, perShell, type Shell } from '../shell/index.ts';
import { binariesRoot, bundledEnv, resolveBundledBinary, whenToolReady } from '../tools/index.ts';
import { isMissing, type Missing, type Program, startProgram } from './program.ts';

type Options = TakenBy<(typeof declared)['terminal.open']>;
type Session = {
  id: string;
  owner: string;
  window: OwnWindow<Terminal>;
  program: Program | null;
  /** The program's exit code. Null if the window was closed before there was a program. */
  exited: Promise<number | null>;
};

const WIDTH = 780;
const HEIGHT = 480;
const REDRAW_MS = 200;

const sessions = perShell(() => new Map<string, Session>());

export const terminals: Capability = {
  name: 'terminals',
  calls: {
    'terminal.open': async (caller, options, shell) => ({ id: (await open(caller, options, shell)).id }),
    async 'terminal.run'(caller, options, shell) {
      const { id, exited } = await open(caller, options, shell);
      return { id, exitCode: await exited };
    },
    'terminal.write'(caller, { id, data }, shell) {
      checkShell(caller, shell);
      find(caller, id, shell)?.program?.write(data);
    },
    'terminal.close': (caller, { id }, shell) => find(caller, id, shell)?.window.close(),
  },
  /** Only the first account's apps can open terminals. */
  accountSignedOut({ localId }, shell) {
    if (localId !== DEFAULT_LOCAL_ID) return;
    for (const { window } of [...sessions.of(shell).values()]) window.close();
  },
};

/** Whether a program is still running in a terminal. */
export const isTerminalOpen = (shell: Shell): boolean =>
  [...sessions.of(shell).values()].some(({ program }) => program !== null);

/** Throws unless the site may run "bash": a terminal can start anything, whatever its first program is. */
const checkShell = ({ origin }: Caller, shell: Shell) => gateOf(shell).checkProcess(origin, 'bash');

const find = (caller: Caller, id: string, shell: Shell): Session | null => {
  const session = sessions.of(shell).get(id);
  return session?.owner === ownerOf(caller) ? session : null;
};

async function open(caller: Caller, options: Options, shell: Shell): Promise<Session> {
  checkShell(caller, shell);
  const { cmd, title = cmd ? `${cmd} — Terminal` : 'Terminal' } = options;
  if (cmd) await whenToolReady(binariesRoot(), cmd);
  const id = randomUUID();
  const window = await shell.platform.openWindow<Terminal>('terminal', {
    title,
    width: WIDTH,
    height: HEIGHT,
    resizable: true,
    lasting: true, // what runs in it must not end with the engine
    mayClose: () => mayStop(shell, id, options),
    given: null,
  });
  try {
    checkShell(caller, shell); // the permission may have been revoked while the window was opening
  } catch (error) {
    window.close();
    throw error;
  }
  const ready = Promise.withResolvers<void>();
  const exited = Promise.withResolvers<number | null>();
  const session: Session = { id, owner: ownerOf(caller), window, program: null, exited: exited.promise };
  sessions.of(shell).set(id, session);
  const mayRun = ({ process }: OriginGrant) => process.includes('bash');
  const forget = endWithoutRight(shell, caller.origin, mayRun, () => window.close());
  void window.answer.then(() => {
    forget();
    sessions.of(shell).delete(id);
    ready.resolve();
    if (session.program) void session.program.hangUp();
    else exited.resolve(null);
  });
  let size: TerminalSize | null = null;
  const resize = (now: TerminalSize) => {
    size = now;
    session.program?.resize(now);
  };
  window.on('ready', (now) => {
    const { program } = session;
    if (program) {
      program.forget(); // a reloaded page won't say what it has already shown
      program.resize({ ...now, rows: now.rows + 1 }); // for another size, programs draw their screen again
      setTimeout(() => resize(now), REDRAW_MS).unref();
    } else resize(now);
    ready.resolve();
  });
  window.on('resize', resize);
  window.on('input', (text) => session.program?.write(text));
  window.on('bytes', (text) => session.program?.write(Buffer.from(text, 'latin1')));
  window.on('shown', (characters) => session.program?.shown(characters));
  window.on('open', (url) => openPage(shell, caller.identity, url));

  // The program starts once the window has been drawn, so that it knows the terminal's size.
  await ready.promise;
  if (!size) return session;
  const program = await start(session, options, size, caller, shell).catch(
    ({ message }: Error): Missing => ({ reason: message, code: 1 }),
  );
  const end = (code: number) => {
    session.program = null;
    window.say('exit', code);
    exited.resolve(code);
  };
  if (isMissing(program)) {
    window.say('data', `${program.reason}\r\n`);
    end(program.code);
  } else {
    session.program = program;
    program.resize(size); // the size may have changed meanwhile
    void program.exited.then(end);
    if (window.window.destroyed) void program.hangUp();
  }
  return session;
}

/** Asks before a program is stopped that runs in the terminal. The shell itself is no loss. */
async function mayStop(shell: Shell, id: string, { cmd, args = [] }: Options): Promise<boolean> {
  const { program, window } = sessions.of(shell).get(id) ?? {};
  const isShell = !cmd || (/sh$/.test(cmd) && args.length === 0);
  const job = program && (isShell ? await program.job() : cmd);
  if (!job) return true;
  const answer = await shell.platform.dialogs
    .messageBox({
      type: 'warning',
      message: 'Close the terminal?',
      detail: `“${job}” is still running and will stop.`,
      buttons: ['Keep open', 'Close'],
      defaultId: 0,
      cancelId: 0,
      parent: window?.window ?? null,
    })
    .catch(() => 0); // the window has closed
  return answer === 1;
}

async function start(
  { id, window }: Session,
  { cmd, args, cwd = '.' }: Options,
  size: TerminalSize,
  caller: Caller,
  shell: Shell,
) {
  const own = Object.fromEntries(Object.entries(process.env).filter((entry): entry is [string, string] => !!entry[1]));
  const env = { ...own, ...bundledEnv(binariesRoot(), own.PATH) };
  const command = cmd ? resolveBundledBinary(cmd) : process.env.SHELL || '/bin/bash';
  const what = { command, args: cmd ? args : [], cwd: resolve(homePath(), expandTilde(cwd)) };
  const seen = { PATH: env.PATH, SHELL: '/bin/bash', TERM: 'xterm-256color', COLORTERM: 'truecolor' };
  const confined = await confineAt(shell, caller, what.cwd, [command, ...what.args], seen);
  return startProgram({ label: `pty:${id}`, ...what, env, size, confined, hear: (text) => window.say('data', text) });
}
