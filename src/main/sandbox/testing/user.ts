/** For tests: the part of the browser that deals with accounts, as an ordinary user runs it. It is told what to do by messages. */
import { text } from 'node:stream/consumers';
import { type Child, startChild } from '../../base/children.ts';
import { ProjectAccounts, toolPlaces } from '../index.ts';

export type Work = {
  initialize(id: string, origin: string, folder: string): Promise<void>;
  teardown(id: string, origin: string): Promise<void>;
  /** Ends what a site loses with its permission to run programs. */
  endAllOf(origin: string): Promise<void>;
  /** Runs a program the way a project's folder requires. */
  run(folder: string, script: string, env?: Record<string, string>): Promise<{ code: number | null; output: string }>;
  /** Like `run`, but returns the first line of output while the program keeps running. */
  begin(folder: string, script: string): Promise<string>;
  end(): Promise<void>;
};

const home = process.env.HOME ?? '';
const path = process.env.PATH ?? '';
const accounts = new ProjectAccounts({
  file: `${home}/.quib-browser/projects.json`,
  own: [home, `${home}/.quib-browser`],
  ours: [],
  tools: () => toolPlaces({ home, path, names: ['node', 'npm'], root: `${home}/.quib-vantle/binaries` }),
});
const agreed = async () => true;
let last: Child | null = null;

async function start(folder: string, script: string, env: Record<string, string> = {}): Promise<Child> {
  const project = accounts.at(folder);
  if (!project) return startChild('/bin/sh', ['-c', script], { label: 'free', cwd: folder });
  const confined = await accounts.confine(project, ['sh', '-c', script], { PATH: path, ...env });
  const [program = '', ...args] = confined.argv;
  const options = { label: 'confined', cwd: folder, env: confined.env, replaceEnv: true, killCmd: confined.killCmd };
  const child = startChild(program, args, options);
  void child.ended.then(confined.ended);
  return child;
}

const work: Work = {
  initialize: (id, origin, folder) => accounts.initialize(id, origin, folder, agreed),
  teardown: (id, origin) => accounts.teardown(id, origin, agreed),
  endAllOf: (origin) => accounts.endAllOf(origin),
  async run(folder, script, env) {
    const child = await start(folder, script, env);
    const [stdout, stderr, { code }] = await Promise.all([text(child.stdout!), text(child.stderr!), child.ended]);
    return { code, output: stdout + stderr };
  },
  async begin(folder, script) {
    last = await start(folder, script);
    for await (const line of last.stdout!.iterator({ destroyOnReturn: false })) return String(line);
    return '';
  },
  end: async () => last?.end(300),
};

process.on('message', async ({ name, args }: { name: keyof Work; args: never }) => {
  try {
    process.send!({ value: await (work[name] as (...all: unknown[]) => unknown)(...(args as unknown[])) });
  } catch (error) {
    process.send!({ error: (error as Error).message });
  }
});
