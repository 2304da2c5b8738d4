/** What the pages of the dialogs and the main process say to each other. */
export type Send = (channel: string, ...args: unknown[]) => void;
export type On = (channel: string, listener: (...args: never[]) => void) => void;

export type Filter = { name: string; extensions: string[] };
export type Entry = { name: string; folder: boolean; size: number; modified: number };
export type Folder = { path: string; parent: string | null; entries: Entry[]; select?: string };
export type ChooserSetup = {
  mode: 'file' | 'folder' | 'save';
  name: string;
  filters: Filter[];
  places: { name: string; path: string }[];
  folder: Folder;
};
