/** Files, within what the user has granted. Bytes travel as texts of one character for each. */
import { z } from 'zod';
import { call, everyKind } from '../declared.ts';

export type HostDirent = { name: string; isFile: boolean; isDirectory: boolean; isSymbolicLink: boolean };
export type HostStat = Omit<HostDirent, 'name'> & { size: number; mtimeMs: number };
export type HostDiskSpace = { availableBytes: number; capacityBytes: number };

const rule = { from: everyKind, accounts: 'first', grant: 'fs' } as const;
const path = () => z.string();
const place = () => z.object({ path: path() });
const flag = () => z.boolean().optional();

export const fs = {
  'fs.readFile': call<{ content: string }>()({ ...rule, takes: place }),
  'fs.readFileBytes': call<{ data: string }>()({ ...rule, takes: place }),
  'fs.writeFile': call<void>()({ ...rule, takes: () => z.object({ path: path(), content: z.string() }) }),
  'fs.writeFileBytes': call<void>()({ ...rule, takes: () => z.object({ path: path(), data: z.string() }) }),
  'fs.mkdir': call<void>()({ ...rule, takes: () => z.object({ path: path(), recursive: flag() }) }),
  'fs.rm': call<void>()({ ...rule, takes: () => z.object({ path: path(), recursive: flag(), force: flag() }) }),
  'fs.rename': call<void>()({ ...rule, takes: () => z.object({ from: path(), to: path() }) }),
  'fs.readdir': call<{ entries: HostDirent[] }>()({ ...rule, takes: place }),
  'fs.stat': call<HostStat>()({ ...rule, takes: place }),
  'fs.statfs': call<HostDiskSpace>()({ ...rule, takes: place }),
  'fs.exists': call<{ exists: boolean }>()({ ...rule, takes: place }),
  'fs.realpath': call<{ path: string }>()({ ...rule, takes: place }),
  'fs.trash': call<Record<string, never>>()({ ...rule, takes: place }),
  /** The user picks a folder; this does not grant access to it yet. */
  'fs.pickDirectory': call<{ path: string | null }>()({
    ...rule,
    grant: null,
    from: ['page'],
    others: { path: null },
    pressed: true,
    takes: () => z.unknown(),
  }),
};
