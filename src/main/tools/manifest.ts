/** Which version of each tool is offered for this machine, as the service lists them. */
import { z } from 'zod';
import { type Archive, isArchive } from '../base/archives.ts';
import { http } from '../base/http.ts';

export type ToolDescriptor = Archive & { version: string };

const FRESH_MS = 60 * 60 * 1000;
const PLATFORM = `${process.platform}-${process.arch}`;

const readManifest = z.object({
  tools: z.record(
    z.string(),
    z.object({
      version: z.string().regex(/^[\w][\w.+-]{0,60}$/), // used as a folder name
      archives: z.record(
        z.string(),
        z.object({ url: z.string(), size: z.number(), unpacked: z.number(), sha256: z.string() }).refine(isArchive),
      ),
    }),
  ),
});

let last: { address: string; at: number; tools: Promise<z.infer<typeof readManifest>['tools']> } | null = null;

/** Null if the tool isn't available for this machine. Rejects if the list can't be loaded. */
export async function resolveDescriptor(address: string, name: string): Promise<ToolDescriptor | null> {
  const tools = await readTools(address);
  const tool = Object.hasOwn(tools, name) ? tools[name] : undefined;
  const archive = tool?.archives[PLATFORM];
  return tool && archive ? { ...archive, url: new URL(archive.url, address).href, version: tool.version } : null;
}

/** What can be downloaded for this machine. */
export const offeredTools = async (address: string): Promise<Set<string>> =>
  new Set(
    Object.entries(await readTools(address))
      .filter(([, { archives }]) => archives[PLATFORM])
      .map(([name]) => name),
  );

async function readTools(address: string): ReturnType<typeof fetchManifest> {
  if (last?.address !== address || Date.now() - last.at > FRESH_MS) {
    const mine = { address, at: Date.now(), tools: fetchManifest(address) };
    last = mine;
    mine.tools.catch(() => {
      if (last === mine) last = null;
    });
  }
  return last.tools;
}

export function clearManifestCache(): void {
  last = null;
}

async function fetchManifest(address: string) {
  const reply = await http(address, { timeoutMs: 10_000, maxBytes: 1024 * 1024 });
  if (!reply.ok) throw new Error(`The list of tools could not be read (${reply.status}).`);
  const read = readManifest.safeParse(reply.json());
  if (!read.success) throw new Error('The list of tools has an unknown format.');
  return read.data.tools;
}
