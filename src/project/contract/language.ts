/** What the editor asks the project's language server. Positions that are sent count from 0. */
import { z } from 'zod';
import { folder, req, text } from './define.ts';

const fromZero = z.int().min(0);
const place = { path: text, line: fromZero, character: fromZero, ...folder };

/** Lines start at 1 here, as shown in the editor. */
const places = {
  results: z.array(z.object({ path: text, line: z.int(), character: z.int(), preview: text.optional() })),
};

export const languageRequests = {
  lspDefinition: req({ input: place, output: places }),
  lspImplementation: req({ input: place, output: places }),
  lspReferences: req({ input: place, output: places }),
  lspHover: req({ input: place, output: { contents: text.nullable() } }),
  lspRename: req({
    input: { ...place, newName: text.min(1) },
    output: {
      edits: z.array(
        z.object({
          path: text,
          startLine: fromZero,
          startCharacter: fromZero,
          endLine: fromZero,
          endCharacter: fromZero,
          newText: text,
        }),
      ),
    },
  }),
};
