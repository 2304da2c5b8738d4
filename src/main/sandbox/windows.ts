/**
 * Accounts on Windows: created after the system has asked the user, with a password that only the system's credential store keeps.
 * Nobody has run this on Windows yet, so a project only counts as ready once its account has read and written there.
 */
import { existsSync, statSync } from 'node:fs';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { hostname, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { appRoot } from '../base/paths.ts';
import type { SandboxBackend } from './backend.ts';
import { ancestorsOf, projectEnv, projectsAmong, randomPassword, usernameFor } from './model.ts';
import type { Project } from './records.ts';
import { failure, type Ran, type Run, type RunOptions, run as runHere, succeeds } from './run.ts';
import type { Confined, Start } from './sudo.ts';

/** What an account needs on the folders above those it uses, because Node reads the attributes of each. It can't list them. */
const PASSAGE = '(S,RA)';
/** Applies to the whole tree, continues after errors, and changes symlinks instead of their targets. */
const ALL = ['/T', '/C', '/L', '/Q'];

/** The account name prefixed with the computer's name, as "runas" looks up saved passwords. */
const fullName = (account: string): string => `${process.env.COMPUTERNAME ?? hostname()}\\${account}`;

/** Quotes text as a single-quoted PowerShell string. */
export const psQuote = (text: string): string => `'${text.replaceAll("'", "''")}'`;

/**
 * Whether the account's password is saved. Matches whole words in the output of "cmdkey /list", because one name can be part of a longer
 * one.
 */
const hasCredential = (listing: string, account: string): boolean =>
  listing.split(/\r?\n/).some((line) => line.split(/[\s=\\]+/).includes(account));

/**
 * Saves its input as an account's password, which the system's own tool would need on its command line. "runas" only reads passwords of
 * type 2 (logon) with flag 4, which means that they belong to the user of that name.
 */
const saveScript = (account: string): string => `$ErrorActionPreference = 'Stop'
Add-Type -Namespace Quib -Name Store -MemberDefinition @'
[StructLayout(LayoutKind.Sequential, CharSet = CharSet.Unicode)]
public struct Credential {
  public int Flags; public int Type; public string TargetName; public string Comment; public long LastWritten; public int Size;
  public IntPtr Secret; public int Persist; public int AttributeCount; public IntPtr Attributes; public string Alias; public string UserName;
}
[DllImport("advapi32.dll", CharSet = CharSet.Unicode, SetLastError = true)]
public static extern bool CredWriteW(ref Credential credential, int flags);
'@
$secret = [Console]::In.ReadLine()
$one = New-Object Quib.Store+Credential
$one.Type = 2
$one.Flags = 4
$one.Persist = 2
$one.TargetName = ${psQuote(fullName(account))}
$one.UserName = ${psQuote(fullName(account))}
$one.Size = 2 * $secret.Length
$one.Secret = [Runtime.InteropServices.Marshal]::StringToCoTaskMemUni($secret)
if (-not [Quib.Store]::CredWriteW([ref]$one, 0)) { throw "error $([Runtime.InteropServices.Marshal]::GetLastWin32Error())" }`;

/** Makes hard-linked files read-only: package managers link one file into all projects, so a change here would affect the others. */
const sharedScript = (account: string, folder: string): string => `$ErrorActionPreference = 'Stop'
$no = New-Object Security.AccessControl.FileSystemAccessRule(${psQuote(account)}, 'WriteData, AppendData, WriteAttributes, WriteExtendedAttributes', 'Deny')
Get-ChildItem -LiteralPath ${psQuote(folder)} -Recurse -Force -File -ErrorAction SilentlyContinue | Where-Object { $_.LinkType -eq 'HardLink' } | ForEach-Object {
  $rules = $_.GetAccessControl('Access')
  $rules.AddAccessRule($no)
  $_.SetAccessControl($rules)
}
exit 0`;

export class WindowsBackend implements SandboxBackend {
  readonly name = 'windows';
  readonly #run: Run;

  constructor(run: Run = runHere) {
    this.#run = run;
  }

  lacks = async (): Promise<null> => null;

  async listSandboxProjects(): Promise<string[]> {
    const list = "Get-LocalUser | Where-Object { $_.Name -like 'qvt-*' } | ForEach-Object { $_.Name }";
    return projectsAmong((await this.#powershell(['-Command', list], { limitMs: 15_000 })).stdout);
  }

  async isProjectInitialized(id: string): Promise<boolean> {
    const account = usernameFor(id, 'win32');
    const [isThere, { stdout }] = await Promise.all([
      succeeds(['net', 'user', account], this.#run),
      this.#run(['cmdkey', '/list'], { limitMs: 10_000 }),
    ]);
    return isThere && hasCredential(stdout, account);
  }

  async initializeProject({ id, folder }: Project): Promise<void> {
    const account = usernameFor(id, 'win32');
    const name = psQuote(account);
    const password = `Q-${randomPassword()}`; // for password rules that require several kinds of characters
    await this.#elevate(
      (secret) => [
        `$sec = ConvertTo-SecureString (Get-Content -LiteralPath ${psQuote(secret)}) -AsPlainText -Force`,
        `Remove-Item -LiteralPath ${psQuote(secret)}`,
        `if (-not (Get-LocalUser -Name ${name} -ErrorAction SilentlyContinue)) {`,
        `  New-LocalUser -Name ${name} -Password $sec -PasswordNeverExpires -AccountNeverExpires -UserMayNotChangePassword | Out-Null`,
        '} else {',
        `  Set-LocalUser -Name ${name} -Password $sec`, // the same password is saved below
        '}',
        'try {',
        `  Remove-LocalGroupMember -Group 'Users' -Member ${name} -ErrorAction SilentlyContinue`,
        '} catch {}',
        "Write-Host 'ok'",
      ],
      password,
    );
    const encoded = Buffer.from(saveScript(account), 'utf16le').toString('base64');
    const saved = await this.#powershell(['-EncodedCommand', encoded], { input: `${password}\n`, limitMs: 30_000 });
    if (saved.code !== 0) throw new Error(failure(`The password of ${account} could not be saved`, saved));

    // Some files may fail, such as those that the account created itself. Whether the rest is enough becomes clear when the account is
    // tested.
    const ran = await this.#run(['icacls', folder, '/grant', `${account}:(OI)(CI)M`, ...ALL], { limitMs: 120_000 });
    if (ran.code !== 0) console.error(`[sandbox/windows] ${failure(`access to ${folder} is not complete`, ran)}`);
    const closed = await this.#powershell(['-Command', sharedScript(account, folder)], { limitMs: 120_000 });
    if (closed.code !== 0)
      throw new Error(failure(`Could not restrict files that ${folder} shares with others`, closed));
    await this.#openWay(account, [folder]);
  }

  /** Lets the account run programs in these places, plus the Node and the relay that run them. */
  async grantExecAccess({ id }: Project, places: readonly string[]): Promise<void> {
    const account = usernameFor(id, 'win32');
    const all = [...places, dirname(process.execPath), dirname(relay())].filter((path) => existsSync(path));
    for (const place of all) {
      const passedOn = statSync(place).isDirectory() ? '(OI)(CI)' : ''; // inheritance flags fail on a single file
      const ran = await this.#run(['icacls', place, '/grant', `${account}:${passedOn}RX`, ...ALL]);
      if (ran.code !== 0) console.error(`[sandbox/windows] ${failure(`grantExecAccess on ${place} failed`, ran)}`);
    }
    await this.#openWay(account, all);
  }

  /** Fails on system folders, which are open to everyone anyway. */
  async #openWay(account: string, to: readonly string[]): Promise<void> {
    for (const path of new Set(to.flatMap(ancestorsOf)))
      await this.#run(['icacls', path, '/grant', `${account}:${PASSAGE}`, '/Q']);
  }

  async teardownProject({ id, folder, tools }: Project): Promise<void> {
    const account = usernameFor(id, 'win32');
    const name = psQuote(account);
    const used = [folder, ...tools, dirname(process.execPath), dirname(relay())];
    const remove = (path: string, how: readonly string[]) =>
      ['g', 'd'].map((kind) => `  & icacls ${psQuote(path)} /remove:${kind} ${name} ${how.join(' ')} | Out-Null`);
    await this.#elevate(() => [
      `if (Get-LocalUser -Name ${name} -ErrorAction SilentlyContinue) {`,
      `  Get-Process -IncludeUserName | Where-Object { $_.UserName -like ${psQuote(`*\\${account}`)} } | Stop-Process -Force`,
      ...used.flatMap((path) => remove(path, ALL)),
      ...[...new Set(used.flatMap(ancestorsOf))].flatMap((path) => remove(path, ['/Q'])),
      `  Remove-LocalUser -Name ${name}`,
      '}',
      "Write-Host 'ok'",
    ]);
    await this.#run(['cmdkey', `/delete:Domain:interactive=${fullName(account)}`], { limitMs: 10_000 });
  }

  buildSpawnWrapper =
    ({ id, folder }: Project, { gitConfig }: Start, env: Readonly<Record<string, string | undefined>>) =>
    (argv: readonly string[]): Confined => {
      const runas = ['runas', '/savecred', '/noprofile', `/user:${fullName(usernameFor(id, 'win32'))}`];
      return {
        argv: [process.execPath, relay(), 'outside', ...runas, '--', ...argv],
        env: { QUIB_ENV: JSON.stringify({ env: { ...env, ...projectEnv(folder) }, gitConfig }) },
      };
    };

  /** Not needed: when our relay process ends, so does the program it runs. */
  buildKillCmd = (): null => null;
  /** Not needed, for the same reason. */
  endAll = async (): Promise<void> => {};
  tend = async (): Promise<void> => {};

  /** Drops the module path, which the browser may have inherited from a newer PowerShell. The system's version can't load those modules. */
  #powershell(args: readonly string[], options: RunOptions): Promise<Ran> {
    const env = Object.entries(process.env).filter(([name, value]) => value && name.toLowerCase() !== 'psmodulepath');
    return this.#run(['powershell.exe', '-NoProfile', ...args], { ...options, env: Object.fromEntries(env) as never });
  }

  /** `script` gets the path of the secret, which is in a private folder until the script has read it. */
  async #elevate(script: (secret: string) => string[], secret = ''): Promise<void> {
    const folder = await mkdtemp(join(tmpdir(), 'qvt-'));
    const [file, log, place] = ['init.ps1', 'init.log', 'secret'].map((name) => join(folder, name)) as [
      string,
      string,
      string,
    ];
    try {
      if (secret) await writeFile(place, secret, { mode: 0o600 });
      const lines = [
        "$ErrorActionPreference = 'Stop'",
        `Start-Transcript -Path ${psQuote(log)} -Force | Out-Null`,
        ...script(place),
        'Stop-Transcript | Out-Null',
      ];
      await writeFile(file, `\uFEFF${lines.join('\r\n')}\r\n`); // without the byte order mark, non-ASCII letters are misread
      const start = `$p = Start-Process -FilePath 'powershell.exe' -ArgumentList '-NoProfile','-ExecutionPolicy','Bypass','-File',${psQuote(`"${file}"`)} -Verb RunAs -Wait -PassThru; `;
      const judge = `if ($p.ExitCode -ne 0) { throw "elevated script exit $($p.ExitCode)" }`;
      const line = ['-ExecutionPolicy', 'Bypass', '-Command', start + judge];
      const ran = await this.#powershell(line, { limitMs: 180_000 });
      if (ran.code === 0) return;
      if (/canceled by the user|was canceled/i.test(ran.stderr)) throw new Error('user declined UAC elevation');
      const said = JSON.stringify((await readFile(log, 'utf8').catch(() => '')).trim());
      throw new Error(`${failure('powershell Start-Process -Verb RunAs failed', ran)} elevatedLog=${said}`);
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  }
}

const relay = (): string =>
  import.meta.filename.endsWith('.ts')
    ? join(import.meta.dirname, 'relay.program.ts')
    : join(appRoot(), 'dist/programs/relay.cjs');
