/** Choosing files and folders. The window only shows: the main process reads the folders and decides what may be chosen. */
export type ChooseFile = {
  name: 'choose-file';
  given: {
    mode: 'file' | 'files' | 'folder' | 'save';
    name: string;
    filters: Filter[];
    places: { name: string; path: string }[];
    folder: Folder;
  };
  says: {
    show: [path: string];
    take: [typed: string, extension: string, replace: boolean];
    /** Several files of the folder that is shown. */
    'take-all': [names: string[]];
  };
  hears: {
    /** `select`: the entry to select initially. */
    folder: [folder: Folder, select: string];
    problem: [text: string];
    /** A file with this name exists: replace it? */
    exists: [typed: string, name: string];
  };
  /** The chosen paths. */
  answer: string[];
};

export type Filter = { name: string; extensions: string[] };
export type Entry = { name: string; folder: boolean; size: number; modified: number };
export type Folder = { path: string; parent: string | null; entries: Entry[] };
