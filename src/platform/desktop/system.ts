/** What the desktop does with addresses, files and programs. Commands get their arguments as lists; no shell reads them. */
import { execFile, spawn } from 'node:child_process';
import { mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { readContact, readOutside } from '../../shared/contact-address.ts';
import type { System } from '../desktop.ts';
import type { Bus } from './bus.ts';
import { moveToTrash } from './trash.ts';

export type SystemDependencies = {
  platform: NodeJS.Platform;
  /**
   * Null where there is no message bus; on Linux, `revealInFolder` then opens the folder without
   * marking the file.
   */
  bus: Bus | null;
  /** Starts this browser; its own arguments are appended. */
  launcher: { program: string; args: string[] };
  /**
   * Also names the registry value of the login item on Windows, so an item set under one name
   * cannot be removed under another.
   */
  name: string;
  /** Path of an icon for the desktop's menus. */
  icon: string;
  metrics: System['metrics'];
  /**
   * Used to find the home and settings folders, and passed as the whole environment to the
   * programs started here.
   */
  env?: Record<string, string | undefined>;
};

/**
 * The menu entry and the autostart entry share this file name. `xdg-mime` answers with it too, so
 * `isDefaultBrowser` works only while the file written and the name compared are the same.
 */
const ENTRY = 'quib-vantle.desktop';
const FILES = {
  to: 'org.freedesktop.FileManager1',
  path: '/org/freedesktop/FileManager1',
  iface: 'org.freedesktop.FileManager1',
};

export function createSystem({
  platform,
  bus,
  launcher,
  name,
  icon,
  metrics,
  env = process.env,
}: SystemDependencies): System {
  const home = env.HOME || homedir();
  // Builds the text of a desktop entry: `more` adds whole lines, while `args` follow the
  // launcher's own arguments on the Exec line. The empty last part ends the file with a line
  // break.
  const entry = (more: string[], args: string[]) =>
    [
      '[Desktop Entry]',
      'Type=Application',
      `Name=${name}`,
      `Exec=${execLine([launcher.program, ...launcher.args], args)}`,
      'Terminal=false',
      ...more,
      '',
    ].join('\n');
  // Platforms other than Linux and macOS are treated as Windows.
  const opener = (target: string): [string, string[]] =>
    platform === 'linux'
      ? ['xdg-open', [target]]
      : platform === 'darwin'
        ? ['open', [target]]
        : ['explorer.exe', [target]];

  const system: System = {
    openHere: null,
    async openExternal(address) {
      // `URL.parse` returns null instead of throwing, so an empty or relative address fails the
      // protocol check below just as `file:` does.
      const url = URL.parse(address);
      if (url?.protocol !== 'http:' && url?.protocol !== 'https:')
        throw new Error('Only web addresses are opened in the default browser');
      // If this browser is the default, the desktop would only hand the address back, so the
      // running instance takes it. `openHere` is tested first, which saves the query while nothing
      // can take the address.
      if (system.openHere && (await system.isDefaultBrowser(url.protocol === 'http:' ? 'http' : 'https')))
        return system.openHere(url.href);
      const problem = await launch(...opener(url.href), env);
      if (problem) throw new Error(problem);
    },
    async openContact(address) {
      const contact = readContact(address);
      if (!contact) throw new Error('This is not an email address or phone number');
      // Passes on the address that `readContact` built, not the input, so a field it leaves out,
      // such as `attach`, does not reach the mail program.
      const problem = await launch(...opener(contact.address), env);
      if (problem) throw new Error(problem);
    },
    async programFor(scheme) {
      if (platform !== 'linux') return 'another program'; // those systems show its name themselves
      const known = await ask('xdg-mime', ['query', 'default', `x-scheme-handler/${scheme}`], env);
      // An empty answer, which also stands for a failed query, becomes null. The user's own data
      // folder is searched before the system's, so a personal entry decides the name.
      return known ? nameOf(known, [env.XDG_DATA_HOME || join(home, '.local/share'), ...dataFolders(env)]) : null;
    },
    async openOutside(address) {
      const outside = readOutside(address);
      if (!outside) throw new Error('This address cannot open another program');
      const problem = await launch(...opener(outside.address), env);
      if (problem) throw new Error(problem);
    },
    // Returns the reason for a failure, or an empty string on success, where `openExternal`
    // throws.
    async openPath(path) {
      // A full path does not begin with a dash, so a file called `-a b.txt` cannot be taken for an
      // option.
      const full = resolve(path);
      const exists = await stat(full).then(
        () => true,
        () => false,
      );
      return exists ? launch(...opener(full), env) : `There is no file ${full}`;
    },
    async revealInFolder(path) {
      const full = resolve(path);
      if (platform === 'darwin') return void (await launch('open', ['-R', full], env));
      if (platform === 'win32') return void (await launch('explorer.exe', [`/select,${full}`], env));
      // Some file managers can highlight a file through the bus; the others just open its folder.
      const marked = await bus
        ?.call({ ...FILES, member: 'ShowItems', signature: 'ass', args: [[pathToFileURL(full).href], ''] })
        .then(
          () => true,
          () => false,
        );
      // `marked` is undefined without a bus and false when the call fails; both lead to opening
      // the parent folder.
      const problem = marked ? '' : await launch('xdg-open', [dirname(full)], env);
      if (problem) throw new Error(problem);
    },
    // The path must be absolute because the trash note records it as the place to restore to.
    moveToTrash: (path, place) => moveToTrash(resolve(path), { ...(place && { place }), platform, env }),

    async isDefaultBrowser(scheme) {
      return (
        platform === 'linux' &&
        (await ask('xdg-mime', ['query', 'default', `x-scheme-handler/${scheme}`], env)) === ENTRY
      );
    },
    async makeDefaultBrowser(scheme) {
      if (platform !== 'linux') return false; // there, users choose in the system's settings, among installed programs only
      const folder = join(env.XDG_DATA_HOME || join(home, '.local/share'), 'applications');
      // The entry has to exist before `xdg-mime` is told to use it. It is written again on each
      // call, so a moved program or a new icon is picked up.
      await mkdir(folder, { recursive: true });
      const types = 'MimeType=x-scheme-handler/http;x-scheme-handler/https;text/html;application/xhtml+xml;';
      await writeFile(
        join(folder, ENTRY),
        entry([`Icon=${icon}`, 'Categories=Network;WebBrowser;', 'StartupNotify=true', types], ['%U']),
      );
      await ask('xdg-mime', ['default', ENTRY, `x-scheme-handler/${scheme}`], env);
      // Asks again instead of assuming success, because `ask` hides a failure of the command
      // before it.
      return system.isDefaultBrowser(scheme);
    },

    // Windows gets a value under the Run key, macOS a launch agent and Linux an autostart entry.
    // Turning the item off removes that same value or file, and it is no error if there was none.
    async setLoginItem({ openAtLogin, args }) {
      const command = [launcher.program, ...launcher.args, ...args];
      if (platform === 'win32') {
        const key = ['HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run', '/v', name, '/f'];
        const line = command.map((part) => `"${part}"`).join(' ');
        return void (await ask(
          'reg',
          openAtLogin ? ['add', ...key, '/t', 'REG_SZ', '/d', line] : ['delete', ...key],
          env,
        ));
      }
      const path =
        platform === 'darwin'
          ? join(home, 'Library/LaunchAgents/quib-vantle.plist')
          : join(env.XDG_CONFIG_HOME || join(home, '.config'), 'autostart', ENTRY);
      if (!openAtLogin) return rm(path, { force: true });
      await mkdir(dirname(path), { recursive: true });
      await writeFile(
        path,
        platform === 'darwin' ? launchAgent(command) : entry(['X-GNOME-Autostart-enabled=true'], args),
      );
    },
    metrics,
  };
  return system;
}

/**
 * An unset or empty variable gives the two default folders; empty parts, as in `/a::/b`, are
 * dropped.
 */
const dataFolders = ({ XDG_DATA_DIRS }: Record<string, string | undefined>): string[] =>
  (XDG_DATA_DIRS || '/usr/local/share:/usr/share').split(':').filter(Boolean);

/** The desktop's name for the program of an entry. The names of subfolders are part of the entry's name. */
async function nameOf(entry: string, folders: string[]): Promise<string> {
  // Earlier folders win, and in each one the plain file name is tried before the one with its
  // first dash read as a slash. The set keeps a name without a dash from being read twice.
  for (const folder of folders)
    for (const file of new Set([entry, entry.replace('-', '/')])) {
      const text = await readFile(join(folder, 'applications', file), 'utf8').catch(() => '');
      // Takes the first `Name=` line; translated ones such as `Name[de]=` do not match.
      const name = /^Name=(.+)$/m.exec(text)?.[1]?.trim();
      if (name) return name;
    }
  // No entry gave a name, so the id without its ending has to do.
  return entry.replace(/\.desktop$/, '');
}

/** Formats a command for the Exec line of a desktop entry: quoted, and with its own escapes escaped again. */
export function execLine(command: string[], more: string[]): string {
  // The order matters: first a backslash goes before each quote, backtick, dollar sign and
  // backslash, then all backslashes are doubled, including those just added. `a$b` becomes `a\$b`
  // and then `a\\$b`. A percent sign is doubled so that it is not read as a field code.
  const quote = (part: string) =>
    `"${part
      .replace(/["`$\\]/g, '\\$&')
      .replaceAll('\\', '\\\\')
      .replaceAll('%', '%%')}"`;
  // Command parts are always quoted. In `more`, a field code such as `%U` must stay bare, since
  // quoting would turn it into the literal text `%%U` and no addresses would be filled in; plain
  // words such as `--background` stay bare too.
  return [
    ...command.map(quote),
    ...more.map((part) => (/^(%[a-zA-Z]|[\w./=:-]+)$/.test(part) ? part : quote(part))),
  ].join(' ');
}

function launchAgent(command: string[]): string {
  // One pass over the text, so the `&` of an added reference is not escaped again: `a&b` becomes
  // `a&#38;b`.
  const escape = (text: string) => text.replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt(0)};`);
  return `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict><key>Label</key><string>quib-vantle</string><key>RunAtLoad</key><true/>
<key>ProgramArguments</key><array>${command.map((part) => `<string>${escape(part)}</string>`).join('')}</array></dict></plist>
`;
}

/**
 * Runs a short command and returns its trimmed output. A missing program, a non-zero exit and the
 * ten-second limit all give an empty string, so callers cannot tell a failure from an empty
 * answer.
 */
const ask = (program: string, args: string[], env: Record<string, string | undefined>) =>
  new Promise<string>((done) => {
    execFile(program, args, { env, timeout: 10_000 }, (error, output) => done(error ? '' : output.trim()));
  });

/** Some openers keep running as long as the program they started, so one that still runs after a while has succeeded. */
function launch(program: string, args: string[], env: Record<string, string | undefined>): Promise<string> {
  // Resolves to an empty string for success or to a reason for failure. Whichever comes first
  // settles it: an error at the start, the exit, or three seconds passing. Later calls of `done`
  // have no effect.
  return new Promise((done) => {
    // Detached and without shared streams, the program can outlive this one, and `unref` below
    // keeps it from holding this process open.
    const child = spawn(program, args, { env, detached: true, stdio: 'ignore' });
    const timer = setTimeout(() => done(''), 3000);
    child.unref();
    child.on('error', () => done(`${program} is not installed`));
    child.on('exit', (code) => {
      clearTimeout(timer);
      done(code && program !== 'explorer.exe' ? `The desktop knows no program for ${args.at(-1)}` : ''); // explorer exits with 1 on success
    });
  });
}
