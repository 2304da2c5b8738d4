/** Programs that the browser fetches for itself, servers of tools, and what runs beside the pages. */
import type { Tool, ToolServer } from '../records.ts';
import { everyWindow, type Refused, request, state } from './declared.ts';

type Done = { ok: true };

export type ToolProgress = {
  name: string;
  phase: 'download' | 'extract' | 'done' | 'failed';
  pct: number;
  detail?: string;
};

export const toolsBridge = {
  commands: {
    'binaries-list': request<() => { tools: Tool[] }>({ from: everyWindow, absent: { tools: [] } }),
    'binaries-install': request<(tool: { name: string }) => { ok: boolean }>({
      from: everyWindow,
      absent: { ok: false },
    }),
    'binaries-delete': request<(tool: { name: string }) => Done | { ok: false; error: string }>({
      from: everyWindow,
      absent: { ok: false, error: 'Error: This build has no downloadable tools.' },
    }),
    'mcp-list': request<() => { servers: ToolServer[] }>({ from: everyWindow, absent: { servers: [] } }),
    'mcp-remove': request<(server: { name: string }) => Done | Refused>({
      from: everyWindow,
      absent: { ok: false, reason: 'unavailable' },
    }),
  },
  events: { 'vantle:binaries-progress': state<[progress: ToolProgress]>('record') },
};
