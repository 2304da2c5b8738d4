/**
 * What would be run on Windows: command lines, scripts and rules. Nobody has tried them on such a machine, so nothing uses them yet.
 */
import { type SandboxMode, usernameFor } from './model.ts';

/** Between single quotes of PowerShell. */
export const psQuote = (text: string): string => `'${text.replaceAll("'", "''")}'`;
const bashSingleQuote = (text: string): string => `'${text.replaceAll("'", "'\\''")}'`;

/** As the bash of the fetched tools knows a path. */
export const toMsysPath = (path: string): string =>
  path.replace(/^([A-Za-z]):[\\/]/, (_, drive: string) => `/${drive.toLowerCase()}/`).replaceAll('\\', '/');

/** Programs of another account get no variables, so a file carries them, which only the two accounts can read. */
export function stagedScript(env: Readonly<Record<string, string>>, command: string): string {
  const lines = Object.entries(env).map(([name, value]) => {
    if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(name)) throw new Error(`A variable cannot be called ${JSON.stringify(name)}`);
    return `export ${name}=${bashSingleQuote(value)}`;
  });
  return `${['#!/bin/bash', 'set -e', ...lines, command].join('\n')}\n`;
}

/** `script` is where the staged script of a "bash -c" lies. Any other program is named on the line itself. */
export function spawnLine(projectId: string, mode: SandboxMode, argv: readonly string[], script: string): string[] {
  if (mode === 'yolo') return [...argv];
  const runas = ['runas', '/savecred', '/noprofile', `/user:${usernameFor(projectId, 'win32')}`];
  if (!isBashCommand(argv)) return [...runas, argv.map(flatWord).join(' ')];
  if (script.includes("'")) throw new Error(`A project cannot run programs from a path with a quote in it: ${script}`);
  return [...runas, `"${argv[0]}" -c "exec bash '${toMsysPath(script)}'"`];
}

export const isBashCommand = ([program = '', option, command]: readonly string[]): boolean =>
  /bash(\.exe)?$/i.test(program) && option === '-c' && command !== undefined;

const flatWord = (word: string): string => (/[\s"]/.test(word) ? `"${word.replaceAll('"', '\\"')}"` : word);

export const grantLine = (account: string, folder: string, right: 'M' | 'RX'): string[] => [
  ...['icacls', folder, '/grant', `${account}:(OI)(CI)${right}`],
  ...['/T', '/C', '/Q'],
];

/** Single files that the account has made itself may refuse; the folder's own entry covers them. */
export const isGranted = (output: string): boolean =>
  Number(/successfully processed\s+(\d+)\s+files?/i.exec(output)?.[1] ?? 0) > 0;

/** "cmdkey /list" names each on a line of its own. A longer name holds the shorter one, so the whole counts. */
export const hasCredential = (listing: string, account: string): boolean =>
  listing.split(/\r?\n/).some((line) => line.split(/[\s=]+/).includes(account));
