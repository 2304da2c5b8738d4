/** Accounts on systems that this one is not: their tools are played, and what would run as the account runs as ourselves. */
import { spawn } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ProjectAccounts } from './accounts.ts';
import type { SandboxBackend } from './backend.ts';
import { appleScriptQuote, MacosBackend } from './macos.ts';
import { type Ran, type Run, run } from './run.ts';
import { WindowsBackend } from './windows.ts';

const app = 'https://notes.test';
/**
 * These functions exist on POSIX systems only, so the file can't run on Windows itself, even for
 * the Windows cases.
 */
const user = { username: 'ada', uid: process.getuid!(), gid: process.getgid!() };
let home = '';
let folder = '';

beforeEach(() => {
  home = realpathSync(mkdtempSync(join(tmpdir(), 'quib-systems-')));
  // The space and both kinds of quotes make each layer of quoting count: shell, AppleScript and
  // PowerShell.
  folder = join(home, `code/it's "one"`);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(home, 'letter'), 'dear');
  chmodSync(home, 0o700);
});
afterEach(() => rmSync(home, { recursive: true, force: true }));

const ok = (stdout = ''): Ran => ({ code: 0, stdout, stderr: '' });
const no = (stderr: string): Ran => ({ code: 1, stdout: '', stderr });

/** A simulated system with its user, and what both were asked. */
type Played = {
  run: Run;
  lines: string[];
  accounts: Set<string>;
  scripts: string[];
  refuses: boolean;
  passwords: string[];
};

function playMac(): Played {
  const played: Played = {
    lines: [],
    accounts: new Set(),
    scripts: [],
    refuses: false,
    passwords: [],
    // A placeholder, since the real function below needs `played` to exist first.
    run: async () => ok(),
  };
  played.run = async (argv) => {
    const line = argv.join(' ');
    if (argv[0] === '/usr/bin/osascript') {
      played.lines.push('question');
      if (played.refuses) return no('execution error: User canceled. (-128)\n');
      // Takes the AppleScript string literal, stepping over escaped quotes, and undoes one level
      // of escaping: `\"b\"` becomes `"b"`, and `\\` becomes `\`. What remains is the script as
      // the shell would get it.
      const script = /^do shell script "((?:[^"\\]|\\.)*)" with prompt /s
        .exec(argv[2]!)![1]!
        .replaceAll(/\\(.)/gs, '$1');
      played.scripts.push(script);
      const made = /-addUser '(.*?)'/.exec(script)?.[1];
      if (made) {
        // The script generates the password while it runs, so the command inside its `$(...)` is
        // really run here to get one of the same form.
        played.passwords.push(
          (await run(['sh', '-c', /\$\((\/usr\/bin\/head .*?)\)\n/.exec(script)![1]!])).stdout.trim(),
        );
        played.accounts.add(made);
      } else played.accounts.delete(/-deleteUser '(.*?)'/.exec(script)![1]!);
      return ok('ok');
    }
    if (argv[0] === '/usr/bin/dscl') return ok(`root\n${[...played.accounts].join('\n')}\n`);
    if (argv[0] === '/usr/bin/sudo' && argv.at(-1) === '/usr/bin/true')
      return played.accounts.has(argv[3]!) ? ok() : no('unknown user');
    // Queries about accounts have returned by now, so they leave no trace in `lines`. Tests can
    // therefore compare the order of prompts and changes.
    played.lines.push(line);
    return ok();
  };
  return played;
}

function playWindows(): Played {
  const played: Played = {
    lines: [],
    accounts: new Set(),
    scripts: [],
    refuses: false,
    passwords: [],
    run: async () => ok(),
  };
  const saved = new Set<string>();
  played.run = async (argv, { input } = {}) => {
    const line = argv.join(' ');
    if (line.includes('-Verb RunAs')) {
      played.lines.push('question');
      if (played.refuses) return no('Start-Process : The operation was canceled by the user.');
      // The path stands in a PowerShell string with single quotes, where a quote is written twice.
      // `it''s` has to become `it's` before the file can be read.
      const script = readFileSync(/'"(.*?)"'/.exec(line)![1]!.replaceAll("''", "'"), 'utf8');
      played.scripts.push(script);
      // Only a script that creates an account reads a secret file. Without one, the script is
      // taken for a removal.
      const secret = /Get-Content -LiteralPath '(.*?)'/.exec(script)?.[1];
      if (secret) {
        played.passwords.push(readFileSync(secret, 'utf8'));
        played.accounts.add(/New-LocalUser -Name '(.*?)'/.exec(script)![1]!);
      } else played.accounts.delete(/Remove-LocalUser -Name '(.*?)'/.exec(script)![1]!);
      return ok();
    }
    if (line.includes('Get-LocalUser')) return ok([...played.accounts].join('\r\n'));
    if (argv[0] === 'net') return played.accounts.has(argv[2]!) ? ok() : no('not found');
    if (line === 'cmdkey /list')
      return ok([...saved].map((one) => `    Target: Domain:interactive=${one}\r\n`).join(''));
    if (argv.includes('-EncodedCommand')) {
      played.lines.push('save');
      // The password has to arrive on stdin, ended by a newline. Arguments would show it to other
      // processes.
      expect(input).toBe(`${played.passwords.at(-1)}\n`);
      // `-EncodedCommand` takes base64 of UTF-16LE text, so both are undone before the name is
      // looked up.
      saved.add(/TargetName = '(.*?)'/.exec(Buffer.from(argv.at(-1)!, 'base64').toString('utf16le'))![1]!);
      return ok();
    }
    played.lines.push(line);
    if (argv[0] === 'cmdkey') saved.delete(argv[1]!.replace('/delete:Domain:interactive=', ''));
    return ok();
  };
  return played;
}

/** Runs programs as the current user instead of switching to the other account. */
const asOurselves = (backend: SandboxBackend): SandboxBackend => {
  const build = backend.buildSpawnWrapper;
  // Changes the given backend in place and returns the same object. The original wrapper still
  // builds the command, so everything but the switch of accounts is tested.
  backend.buildSpawnWrapper = (...given) => {
    const wrapped = build(...given);
    return (argv) => {
      const { argv: all, env } = wrapped(argv);
      if (all[0] === '/usr/bin/sudo') return { argv: all.slice(all.indexOf('--') + 1), env };
      const runas = all.indexOf('runas');
      // `runas` and the three words after it give way to `sh -c`, and the rest continues at `--`.
      // The relay adds its command line as the launcher's last argument, so `sh` gets it as the
      // script.
      return { argv: [...all.slice(0, runas), 'sh', '-c', ...all.slice(runas + 4)], env };
    };
  };
  return backend;
};

const systems = [
  ['macos', playMac, (run: Run) => new MacosBackend(run, user as never), '(-128)'],
  ['windows', playWindows, (run: Run) => new WindowsBackend(run), 'user declined UAC elevation'],
] as const;

test.each(systems)(
  '%s: an account is created after one prompt, verified, and removed again',
  async (name, play, make, said) => {
    const system = play();
    const tools: string[] = [];
    // `tools` is a function over an array that the test extends later, so the same accounts object
    // sees the new tool.
    const options = { file: join(home, 'projects.json'), own: [home], ours: [], tools: () => tools };
    const accounts = new ProjectAccounts({ ...options, backend: asOurselves(make(system.run)) });
    const agreed = async () => true;
    const setUp = () => accounts.initialize('shop', app, folder, agreed);

    system.refuses = true;
    await expect(setUp()).rejects.toThrow(said);
    // A refusal must come before any change: the prompt is the only thing recorded, and no project
    // remains at the folder.
    expect(system.lines).toEqual(['question']);
    expect([accounts.platform, accounts.isSupported(), accounts.at(folder)]).toEqual([name, true, null]);

    system.refuses = false;
    await setUp();
    expect(accounts.at(folder)?.id).toBe('shop');
    // 24 random bytes make 48 hex digits.
    expect(system.passwords[0]).toMatch(/^(Q-)?[0-9a-f]{48}$/);
    expect([...system.lines, ...system.scripts].join()).not.toContain(system.passwords[0]);
    // The order matters. On macOS, running programs are killed first, then old ACL entries are
    // removed, then new ones added. Files with more than one hard link are denied writing last,
    // because a change to them would also show under their names outside the folder.
    expect(system.lines.join('\n')).toMatch(
      name === 'macos'
        ? /kill -KILL -- -1\n.*-RN .*\n.*\+a user:qvt-shop allow.*\n.*\+a user:ada allow.*\n.*-links \+1 .*deny write/
        : /save\nicacls .*grant qvt-shop:\(OI\)\(CI\)M \/T \/C \/L \/Q\n[\s\S]*HardLink/,
    );

    const project = accounts.find('shop')!;
    tools.push(join(home, 'letter')); // a tool that was downloaded later
    const { argv, env } = await accounts.confine(project, ['sh', '-c', 'echo "$TOKEN" "$HOME"; cat; exit 3'], {
      PATH: process.env.PATH,
      TOKEN: 'private',
    });
    expect(argv.join(' ')).not.toContain('private');
    expect(system.lines.join('\n')).toMatch(name === 'macos' ? /allow read,execute .*letter/ : /letter \/grant .*:RX/);
    // Checks the whole path through the wrapper: the variable arrives, `HOME` is replaced by the
    // project's own, stdin reaches `cat`, and exit code 3 comes back.
    expect(await run(argv, { env, input: 'heard' })).toMatchObject({
      code: 3,
      stdout: `private ${folder}/.quib-vantle/home\nheard`,
    });

    // Declining changes nothing, and other apps have no say.
    await expect(accounts.teardown('shop', 'https://other.test', agreed)).rejects.toThrow('belongs to another app');
    system.refuses = true;
    await expect(accounts.teardown('shop', app, agreed)).rejects.toThrow(said);
    expect(accounts.at(folder)?.id).toBe('shop');
    system.refuses = false;
    await accounts.teardown('shop', app, agreed);
    expect([accounts.find('shop'), system.accounts.size]).toEqual([null, 0]);
    if (name === 'macos')
      for (const script of system.scripts) expect((await run(['sh', '-nc', script])).stderr).toBe('');
  },
);

test.each(systems)("%s: an account is not ready if its programs' output cannot be read", async (_, play, make) => {
  const backend = make(play().run);
  // `true` succeeds but prints nothing, so exit code 0 alone must not make an account ready.
  backend.buildSpawnWrapper = () => () => ({ argv: ['true'], env: {} });
  const accounts = new ProjectAccounts({ file: join(home, 'p.json'), own: [home], ours: [], tools: () => [], backend });
  await expect(accounts.initialize('shop', app, folder, async () => true)).rejects.toThrow('cannot READ your files');
  expect(accounts.at(folder)).toBeNull();
});

/**
 * A function, because `folder` gets its value before each test. A constant would keep the empty
 * one.
 */
const sample = () => ({
  id: 'shop',
  folder,
  mark: '',
  tools: [],
  origin: app,
  ready: true,
  uid: null,
  leaving: false,
  since: 0,
});

test("macOS: files next to a project are blocked, and a signal reaches all of a program's processes", async () => {
  const { run: played, lines, accounts } = playMac();
  const backend = new MacosBackend(played, user as never);
  await backend.grantExecAccess(sample(), []);
  expect(lines).toContain(`/bin/chmod +a user:qvt-shop deny read,execute ${join(home, 'letter')}`);
  expect(lines.filter((line) => line.includes('+a') && line.includes(folder))).toEqual([]);
  // With a second account present, the project's folder now needs an entry that denies it.
  accounts.add('qvt-shop').add('qvt-other');
  await backend.initializeProject(sample()); // clears what denied other projects access to the folder
  expect(lines).toContain(`/bin/chmod +a user:qvt-other deny read,execute ${folder}`);
  expect(appleScriptQuote('a "b" \\')).toBe('"a \\"b\\" \\\\"');

  // `setsid` moves the first `sleep` into a session of its own, where a signal to the shell's
  // process group would miss it.
  const child = spawn('sh', ['-c', 'setsid sleep 1000 & sleep 1000 & echo $!; wait'], { detached: true });
  const output = text(child.stdout);
  // Two children print two lines, each with a newline, so splitting gives three parts, the last
  // one empty.
  await expect.poll(async () => (await run(['pgrep', '-P', String(child.pid)])).stdout.split('\n').length).toBe(3);
  const line = backend.buildKillCmd(sample())(child.pid!, 'SIGKILL');
  await run(line.slice(line.indexOf('--') + 1));
  expect(Number(await output)).toBeGreaterThan(0); // ends with the last process
});

test('Windows: a program ends with the process that represents it', async () => {
  const backend = asOurselves(new WindowsBackend(playWindows().run));
  const start = { mark: '', gitConfig: '' };
  const script = 'sleep 1000 & echo $! > pid; wait';
  const { argv, env } = backend.buildSpawnWrapper(sample(), start, { PATH: process.env.PATH })(['sh', '-c', script]);
  const child = spawn(argv[0]!, argv.slice(1), { env, cwd: folder });
  const file = join(folder, 'pid');
  // Waits for the newline, since the file exists before the pid is written to it.
  await expect.poll(() => existsSync(file) && readFileSync(file, 'utf8'), { timeout: 30_000 }).toMatch(/\n/);
  // SIGKILL leaves the outer relay no chance to clean up. The inner one has to notice the broken
  // pipe and end the program's process group.
  child.kill('SIGKILL');
  // A zombie has ended and merely waits for its parent to collect it, so it counts as gone, like a
  // process without an entry in `/proc`.
  const isLeft = () => !/^State:\s+Z/m.test(readStatus(Number(readFileSync(file, 'utf8'))));
  await expect.poll(isLeft).toBe(false);
});

const readStatus = (pid: number): string => {
  try {
    return readFileSync(`/proc/${pid}/status`, 'utf8');
  } catch {
    return 'State: Z';
  }
};
