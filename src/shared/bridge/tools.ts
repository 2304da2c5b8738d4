/** Programs that the browser fetches for itself, servers of tools, and what runs beside the pages. */
import type { Tool, ToolServer } from '../records.ts';
import type { McpAuthAnswer, McpAnswer, McpCatalogEntry, McpServerConfig } from '../calls/apps/mcp.ts';
import { accountWindows, everyWindow, request, state } from './declared.ts';

type Done = { ok: true };
/** Tool servers can be programs, so only the browser's own frame may add them. */
const ownFrame = { from: { ...accountWindows, hosted: false }, refused: null } as const;

export type ToolProgress = {
  name: string;
  phase: 'download' | 'extract' | 'done' | 'failed';
  pct: number;
  /** Why the tool could not be downloaded. */
  detail?: string;
};

export const toolsBridge = {
  commands: {
    'binaries-list': request<() => { tools: Tool[] }>({ from: everyWindow }),
    /** Answers at once; progress is reported by the event. */
    'binaries-install': request<(tool: { name: string }) => { ok: boolean }>({ from: everyWindow }),
    'binaries-delete': request<(tool: { name: string }) => Done | { ok: false; error: string }>({ from: everyWindow }),
    'mcp-list': request<() => { servers: ToolServer[] }>({ from: everyWindow }),
    'mcp-remove': request<(server: { name: string }) => Done>({ from: everyWindow }),
    'mcp-catalog': request<() => { entries: readonly McpCatalogEntry[] }>({ from: everyWindow }),
    'mcp-add': request<(config: McpServerConfig) => McpAnswer>(ownFrame),
    /** Checks whether the server responds, and signs the user in if it requires that. */
    'mcp-auth': request<(server: { name: string }) => McpAuthAnswer>(ownFrame),
  },
  events: { 'vantle:binaries-progress': state<[progress: ToolProgress]>('record') },
};
