/**
 * Finds out whether a program that starts as the user would run files of a project, which the project's own programs may have written.
 *
 * The rule: every word of the command line counts that can be code or a folder to work in. The words of programs and commands that only
 * read, copy or note files cannot, as in "git commit -m shop", nor can the names of commands. Programs and commands that stand in no list
 * here may run anything, so all their words count.
 */
import { existsSync } from 'node:fs';
import { lstat, readFile } from 'node:fs/promises';
import { basename, delimiter, join, resolve } from 'node:path';
import { isInside } from '../base/paths.ts';
import { ancestorsOf, run } from '../sandbox/index.ts';
import { expandTilde, realTarget } from './scoped-path.ts';

export type Start = {
  cwd: string;
  argv: readonly string[];
  /** The program's variables in addition to our own. */
  env: Readonly<Record<string, string | null | undefined>>;
};

const ONLY_READS = /^(cat|cloudflared|cmp|cp|diff|du|echo|grep|head|ls|mkdir|rg|stat|tail|test|wc)$/;
const COMMAND_ONLY_READS: Readonly<Record<string, RegExp>> = {
  git: /^(add|blame|branch|checkout|commit|diff|log|ls-files|merge|mv|reset|restore|rev-parse|rm|show|stash|status|switch|tag)$/,
  gh: /^(api|issue|label|pr|release|run|search|workflow)$/,
};
/** Options of "rg" whose value is a program that "rg" runs. */
const RUNS_FOR_RG = /^--(pre|hostname-bin)(=|$)/;
/** Programs whose first argument is a command, not a file. */
const HAS_COMMANDS = /^(gh|git|npm|pnpm|uv)$/;
const PACKAGE_MANAGER = /^(npm|npx|pnpm)$/;
/** Commands of package managers that only run scripts of the package in the working folder. */
const OWN_PACKAGE = /^(exec|ls|outdated|run|run-script|start|t|test|view|--version|-v)?$/;
/** Options that make a package manager work on other packages in the workspace. */
const FOR_WORKSPACE = /^(--?ws?(=.*)?|--work.*|-F.*|-r|--(rec|filter).*)$/;
const USES_GIT = /^(gh|git)$/;

/** Options of Git itself that take a value. */
export const GIT_WITH_VALUE = /^(-[cC]|--(git-dir|work-tree|namespace|exec-path|config-env|attr-source))$/;
/** Commands of Git that are followed by another repository and then by branch names. */
const GIT_TO_OTHERS = /^(fetch|pull|push)$/;
const GIT_PLAIN_OPTION = /^(-[fqu]|--(all|ff-only|force|force-with-lease|prune|rebase|set-upstream|tags))$/;

/** Options whose value is a script, in which file names are mixed with other words. */
const WITH_SCRIPT = /^(-[a-z]*[cep]|--(eval|print))$/;
const IS_SCRIPT = /^--(eval|print)=/;
const SHELL = /^(ba|da|z)?sh$/;
const SHELL_SCRIPT_NEXT = /^-[a-z]*c[a-z]*$/;
/** How most scripts start a folder path. */
const KNOWN_FOLDER = /"?\$\{?(HOME|PWD)\}?"?(?=\/)/g;

/** Variables that programs interpret as code or as a folder. In all others, a single word is text, and only a path counts. */
const VARIABLE_RUNS = /PATH|HOME|DIR|TREE|PREFIX|CONFIG|OPT|LIB|COMMAND|FUNC|EDITOR|PAGER|DIFF|STARTUP|^(BASH_)?ENV$/i;

/** The word that would make the program run a project's files, and the project's folder; null if there is none. */
export async function codeOfProject(
  folders: readonly string[],
  { cwd, argv, env }: Start,
): Promise<{ word: string; folder: string } | null> {
  if (folders.length === 0) return null;
  /** Each folder on the path that a word names, with that word: a project's program may have put a link anywhere along it. */
  const steps = new Map<string, string>();
  for (const word of [...wordsThatCount(argv, cwd), ...valuesThatCount(env, cwd)])
    if (word && !word.includes('\0'))
      for (const step of stepsTo(resolve(cwd, expandTilde(word.replace(/^file:(\/\/)?/, ''))))) {
        if (steps.has(step)) break; // its parents were already added
        steps.set(step, word);
      }
  const found = await Promise.all(
    [...steps].map(async ([step, word]) => {
      if (!(await lstat(step).catch(() => null))) return null; // true of most words in a long script
      const place = await realTarget(step).catch(() => '');
      const folder = folders.find((one) => isInside(one, place));
      return folder === undefined ? null : { word, folder };
    }),
  );
  return found.find((one) => one !== null) ?? codeOfWhole(folders, { cwd, argv, env });
}

const stepsTo = (path: string): string[] => [path, ...ancestorsOf(path)];

function wordsThatCount(argv: readonly string[], cwd: string): string[] {
  return argv.slice(0, countOf(argv)).flatMap((word, index) => {
    if (index === 0) return /[\\/]/.test(word) ? [word] : []; // a bare name is looked up on PATH
    if (isCommand(argv, index)) return [];
    if (index === scriptOfShell(argv)) return wordsOfScript(word, cwd);
    const before = argv.slice(1, index).findLast((one) => one !== '--') ?? '';
    const isScript = WITH_SCRIPT.test(before) || IS_SCRIPT.test(word);
    return [
      word,
      word.replace(/^-[^=]*=/, ''),
      word.replace(/^-[A-Za-z]/, ''),
      ...(isScript ? partsOf(word, cwd) : []),
    ];
  });
}

/** How many words of the command line can be code, counted from the first. The rest is only read by the program. */
function countOf(argv: readonly string[]): number {
  const program = nameOf(argv);
  if (ONLY_READS.test(program)) return argv.some((word) => RUNS_FOR_RG.test(word)) ? Infinity : 1;
  const script = scriptOfShell(argv);
  if (script > 0) return plainCommands(argv[script]!) ? script + 1 : Infinity;
  let at = 1;
  if (program === 'git') while (argv[at]?.startsWith('-')) at += GIT_WITH_VALUE.test(argv[at]!) ? 2 : 1;
  const command = argv[at] ?? '';
  if (COMMAND_ONLY_READS[program]?.test(command)) return at;
  if (program !== 'git' || !GIT_TO_OTHERS.test(command)) return Infinity;
  do at += 1;
  while (GIT_PLAIN_OPTION.test(argv[at] ?? ''));
  return argv.slice(at).some((word) => word.startsWith('-')) ? Infinity : at + 1;
}

const nameOf = ([program = '']: readonly string[]): string => basename(program).replace(/\.(exe|cmd)$/i, '');

/** "npm test" and "npm run shop" name scripts of the package in the working folder. */
function isCommand(argv: readonly string[], index: number): boolean {
  const program = nameOf(argv);
  if (!HAS_COMMANDS.test(program) || !/^\w[\w:-]*$/.test(argv[index]!)) return false;
  return index === 1 || (index === 2 && argv[1] === 'run' && PACKAGE_MANAGER.test(program));
}

/** The index of the script in "bash -c -l SCRIPT"; 0 if there is none. */
function scriptOfShell(argv: readonly string[]): number {
  if (!SHELL.test(nameOf(argv))) return 0;
  const option = argv.findIndex((word, index) => index > 0 && SHELL_SCRIPT_NEXT.test(word));
  const script = argv.findIndex((word, index) => index > option && !/^[-+]/.test(word));
  return option > 0 && script > 0 ? script : 0;
}

const wordsOfScript = (script: string, cwd: string): string[] =>
  plainCommands(script)?.flatMap((command) => wordsThatCount(command, cwd).flatMap((word) => partsOf(word, cwd))) ??
  partsOf(script, cwd);

/**
 * The commands of a script that only reads files, with quoted text replaced by a quotation mark. Null if a command does more, or if the
 * script is too complex to tell.
 */
function plainCommands(script: string): string[][] | null {
  const bare = script
    .replace(/\$\{(\w+)\}/g, '$$$1')
    .replace(/\\.|'[^']*'|"(?:\\.|[^"\\])*"/gs, (text) => (/^"(.*`|.*\$[({])/s.test(text) ? '`' : '"'))
    .replace(/\d?>&\d/g, '');
  if (/[`({#]|<<|\$"/.test(bare)) return null;
  const commands = bare.split(/[;&|\n]+/).flatMap((command) => (command.trim() ? [command.trim().split(/\s+/)] : []));
  const isPlain = (command: string[]) =>
    /^\w+$/.test(command[0]!) &&
    countOf(command) < Infinity &&
    !command.slice(0, countOf(command)).join().includes('"');
  return commands.every(isPlain) ? commands : null;
}

const partsOf = (script: string, cwd: string): string[] =>
  script.replace(KNOWN_FOLDER, (_, name) => (name === 'PWD' ? cwd : '~')).split(/[\s'"`;&|()<>{}=,:]+/);

function valuesThatCount(env: Start['env'], cwd: string): string[] {
  return Object.entries(env).flatMap(([name, value]) => {
    const ours = process.env[name]?.split(delimiter) ?? [];
    const added = (value ?? '').split(delimiter).filter((part) => !ours.includes(part));
    const words = added.flatMap((part) => [part, ...partsOf(part, cwd)]);
    return VARIABLE_RUNS.test(name) ? words : words.filter((word) => /[\\/]/.test(word));
  });
}

/**
 * Some commands run code from other folders without naming them: "npm run build --workspaces" and "npm install" run the scripts of every
 * package, and "git status" runs what each submodule's settings specify.
 */
async function codeOfWhole(folders: readonly string[], { cwd, argv, env }: Start): ReturnType<typeof codeOfProject> {
  const script = scriptOfShell(argv);
  const commands =
    script > 0
      ? argv[script]!.split(/[;&|\n(){}`]+/).map((one) => partsOf(one, cwd))
      : [[nameOf(argv), ...argv.slice(1)]];
  const words = commands.flat();
  const ofWorkspace = commands.map((command) => wordForWorkspace(command, env)).find((word) => word !== null) ?? null;
  const ofGit = words.find((word) => USES_GIT.test(word));
  if (ofWorkspace === null && ofGit === undefined) return null;

  const start = await realTarget(cwd);
  const named = words.flatMap((word) => stepsTo(resolve(start, expandTilde(word))));
  for (const place of new Set([...stepsTo(start), ...named]))
    for (const folder of folders) {
      if (place === folder || !isInside(place, folder)) continue; // our own Git must not start in a project either
      const isMeant = ofWorkspace?.startsWith('pnpm -') && place === start; // pnpm then uses all packages below, without a workspace file
      if (ofWorkspace !== null && (isMeant || (await isWorkspace(place)))) return { word: ofWorkspace, folder };
      if (ofGit !== undefined && (await hasSubmodule(place, folder))) return { word: ofGit, folder };
    }
  return null;
}

/** The package manager and the word that makes it run scripts of other packages, or null. */
function wordForWorkspace(command: readonly string[], env: Start['env']): string | null {
  const at = command.findIndex((word) => PACKAGE_MANAGER.test(word));
  if (at < 0) return null;
  const end = command.indexOf('--', at); // the rest is passed to the script
  const [program = '', first = '', ...rest] = command.slice(at, end < 0 ? undefined : end);
  const settings = Object.keys(env).flatMap((name) =>
    /^p?npm_config_/i.test(name) ? [name.toLowerCase().replace(/^.*?config_/, '--')] : [],
  );
  const option = [first, ...rest, ...settings].find((word) => FOR_WORKSPACE.test(word));
  if (option === undefined && (program === 'npx' || OWN_PACKAGE.test(first))) return null;
  return `${program} ${option ?? first}`;
}

async function isWorkspace(folder: string): Promise<boolean> {
  const read = (name: string) => readFile(join(folder, name), 'utf8').catch(() => null);
  return (await read('pnpm-workspace.yaml')) !== null || /"workspaces"\s*:/.test((await read('package.json')) ?? '');
}

async function hasSubmodule(repository: string, folder: string): Promise<boolean> {
  if (!existsSync(join(repository, '.git'))) return false;
  const { stdout } = await run(['git', '-C', repository, 'ls-files', '--stage', '--', folder]);
  return /^160000 /m.test(stdout);
}
