/** Says in one sentence which import breaks the order of the folders: who may use whom, by which door, and never in a circle. */
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, normalize, relative } from 'node:path';
import { root } from './setup.mjs';

/** What each folder may import besides itself. The innermost matching folder applies. */
const MAY: Record<string, readonly string[]> = {
  'src/shared': [],
  'src/platform': ['src/shared', 'src/windows'],
  'src/platform/chromium': ['src/platform', 'src/shared'],
  'src/guest': ['src/shared'],
  'src/chrome': ['src/shared'],
  // These pages and the main process share only their messages.
  'src/windows': ['src/shared'],
  'src/main': ['src/platform', 'src/shared', 'src/windows'],
  // The program for projects is a separate program.
  'src/project': ['src/shared', 'src/platform'],
  'src/project/app': ['src/project', 'src/main', 'src/main/app', 'src/platform', 'src/shared'],
  'src/project/window': ['src/project', 'src/chrome', 'src/shared'],
  // Only the main process's startup code knows which engine is used.
  'src/main/app': ['src/main', 'src/platform', 'src/platform/chromium', 'src/shared', 'src/windows'],
};
/** The chrome page's folders, from the bottom up: each may use only itself and those before it. */
const CHROME_FLOORS = ['host', 'state', 'ui', 'content', 'reader', 'dialogs', 'panels', 'commands', 'frame'];
/** These folders also run on phones, so they may only rely on what `host.ts` guarantees. */
const FOR_ANY_HOST = ['state', 'ui', 'commands', 'frame'];
const HOST_PROMISE = 'src/chrome/host/host.ts';
/** Files, logging, HTTP, paths, and child processes: available to all, and dependent on none. */
const FLOOR = 'base';

export type Import = { from: string; to: string };

export function brokenLayers(imports: Import[] = readImports()): string[] {
  return [
    ...imports.flatMap(brokenBorder),
    ...imports.flatMap(brokenFloor),
    ...imports.flatMap(brokenDoor),
    ...circles(imports, capabilityOf),
    ...circles(imports, chromeFileOf),
  ];
}

function brokenBorder({ from, to }: Import): string[] {
  const [own, other] = [folderOf(from), folderOf(to)];
  if (!own || !other || own === other || MAY[own]!.includes(other)) return [];
  return [`${from} imports ${to}: ${own} may use ${MAY[own]!.join(', ') || 'nothing but itself'}.`];
}

const folderOf = (file: string): string | undefined =>
  Object.keys(MAY)
    .filter((folder) => file.startsWith(`${folder}/`))
    .sort((a, b) => b.length - a.length)[0];

function brokenFloor({ from, to }: Import): string[] {
  const [own, other] = [chromeFloorOf(from), chromeFloorOf(to)];
  if (own < 0 || other < 0) return [];
  if (FOR_ANY_HOST.includes(CHROME_FLOORS[own]!) && other === 0 && to !== HOST_PROMISE)
    return [`${from} imports ${to}: import { host } from '#host', which may be a phone.`];
  if (other <= own) return [];
  const [name, above] = [CHROME_FLOORS[own], CHROME_FLOORS[other] ?? 'what starts the page'];
  return [`${from} imports ${to}: in src/chrome, ${name} is a floor below ${above}.`];
}

/** The layer of a chrome page's file; -1 for other files. Files outside the folders start the page and may use every layer. */
function chromeFloorOf(file: string): number {
  if (!file.startsWith('src/chrome/')) return -1;
  const floor = CHROME_FLOORS.indexOf(file.split('/')[2]!);
  return floor < 0 ? CHROME_FLOORS.length : floor;
}

function brokenDoor({ from, to }: Import): string[] {
  const [own, other] = [capabilityOf(from), capabilityOf(to)];
  if (!own || !other || own === other || other === FLOOR) return [];
  if (own === FLOOR) return [`${from} imports ${to}: src/main/${FLOOR} is the floor and stands on no capability.`];
  return to === `src/main/${other}/index.ts` ? [] : [`${from} imports ${to}: use its index.ts.`];
}

const capabilityOf = (file: string): string | undefined => /^src\/main\/([^/]+)\//.exec(file)?.[1];

const chromeFileOf = (file: string): string | undefined => /^src\/chrome\/(.*)/.exec(file)?.[1];

/** Reports the import that closes each cycle, among capabilities or the chrome page's files. */
function circles(imports: Import[], nodeOf: (file: string) => string | undefined): string[] {
  const uses = new Map<string, Map<string, Import>>();
  for (const one of imports) {
    const [own, other] = [nodeOf(one.from), nodeOf(one.to)];
    if (!own || !other || own === other) continue;
    if (!uses.has(own)) uses.set(own, new Map());
    uses.get(own)!.set(other, one);
  }
  const found: string[] = [];
  const done = new Set<string>();
  const visit = (node: string, road: string[]) => {
    for (const [next, { from, to }] of uses.get(node) ?? []) {
      const start = road.indexOf(next);
      if (start >= 0)
        found.push(`${from} imports ${to}, which closes a circle: ${[...road.slice(start), next].join(' → ')}.`);
      else if (!done.has(next)) visit(next, [...road, next]);
    }
    done.add(node);
  };
  for (const node of uses.keys()) if (!done.has(node)) visit(node, [node]);
  return found;
}

export function readImports(): Import[] {
  return sourceFiles().flatMap((from) =>
    [...readFileSync(join(root, from), 'utf8').matchAll(/(?:from|import)\s*\(?\s*'(\.[^']+)'/g)].map(([, path]) => ({
      from,
      to: relative('.', normalize(join(dirname(from), path!))),
    })),
  );
}

/** All source files except tests, which may import internals. */
export const sourceFiles = (): string[] =>
  readdirSync(join(root, 'src'), { recursive: true, encoding: 'utf8' })
    .map((file) => join('src', file))
    .filter((file) => /\.tsx?$/.test(file) && !/\.test\.|\/testing\//.test(file));
