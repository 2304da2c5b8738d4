/** What the project client keeps as documents of the user, and its pages. */
import { z } from 'zod';
import { bool, num, text } from './define.ts';

declare const VANTLE_BUILD_ID: string | undefined;
/** The client's build time in milliseconds, set by the build. Without it, a value that identifies the current run. */
export const buildId: string = typeof VANTLE_BUILD_ID === 'string' ? VANTLE_BUILD_ID : String(Date.now());

/** Both documents below are private to the user: cached by the client, and in no list that others can subscribe to. */
const meta = { cache: true, trackable: false, public: false, cascadeFrom: null, db: 'd1' } as const;

export const UserSchema = z.object({
  userId: text,
  recentProjects: z.array(z.object({ path: text, name: text, lastOpened: num })).optional(),
});
export const LayoutSchema = z.object({
  userId: text,
  panels: z.record(text, z.object({ visible: bool, position: text, size: num.optional() })),
});
export const collections = { user: { schema: UserSchema, meta }, layout: { schema: LayoutSchema, meta } };
export type AppCollections = typeof collections;

export const pages = { '': { auth: false } } as const;
export type AppPages = typeof pages;
