/** Files of a project, and how its client is laid out. */
import { z } from 'zod';
import { done, folder, num, project, req, text } from './define.ts';

export const fileRequests = {
  readFile: req({ input: { path: text, ...folder }, output: { content: text, encoding: text } }),
  readFileBinary: req({ input: { path: text, ...folder }, output: { data: text, mimeType: text } }),
  /** An address that a frame can load, so that a page's relative links work as well. */
  resolveFileUrl: req({ input: { ...project, path: text, ...folder }, output: { url: text } }),
  writeFile: req({ input: { path: text, content: text, ...folder }, output: done }),
  deleteFile: req({ input: { path: text, ...folder }, output: done }),
  renameFile: req({ input: { from: text, to: text, ...folder }, output: done }),
  readLayout: req({ input: project, output: { content: text.nullable() } }),
  writeLayout: req({ input: { ...project, content: text }, output: done }),
  listDirectory: req({
    input: { path: text, ...folder },
    output: {
      entries: z.array(z.object({ name: text, type: z.enum(['file', 'directory']), size: num, modified: num })),
    },
  }),
  openInSystem: req({ input: { path: text, ...folder }, output: done }),
};
