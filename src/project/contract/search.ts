/** Search in a project by text and by meaning, and how far its analysis is. */
import { z } from 'zod';
import { bool, folder, num, project, req, text, texts } from './define.ts';
import { CodebaseReadiness } from './session.ts';

const SemanticHits = z.array(z.object({ file: text, startLine: num, endLine: num, content: text, score: num }));
const indexState = {
  indexing: bool,
  progress: z.object({ indexedChunks: num, totalChunks: num, totalFiles: num }).nullable(),
};

export const searchRequests = {
  grep: req({
    input: {
      ...project,
      pattern: text,
      scope: text.optional(),
      include: text.optional(),
      /** "auto" includes a semantic search, unless the pattern is a regular expression. */
      mode: z.enum(['auto', 'exact', 'semantic']).default('auto'),
      literalText: bool.optional(),
      caseInsensitive: bool.optional(),
      limit: num.optional(),
      ...folder,
    },
    output: {
      runExact: bool,
      runSemantic: bool,
      exactHits: z.array(z.object({ file: text, line: num, char: num, text })),
      /** Null if there was no semantic search. */
      semantic: z
        .discriminatedUnion('kind', [
          z.object({ kind: z.literal('results'), results: SemanticHits }),
          z.object({ kind: z.literal('initializing') }),
          z.object({ kind: z.literal('indexing'), pct: num, indexed: num, total: num }),
          z.object({ kind: z.literal('error'), reason: text }),
        ])
        .nullable(),
    },
  }),
  /** This request and `semanticSearch` are for older clients: `grep` does both. */
  searchFiles: req({
    input: {
      ...project,
      query: text,
      path: text.optional(),
      scope: text.optional(),
      extensions: texts.optional(),
      ...folder,
    },
    output: { results: z.array(z.object({ file: text, line: num, content: text })) },
  }),
  searchFileNames: req({ input: { query: text, limit: num.optional(), ...folder }, output: { files: texts } }),
  semanticSearch: req({
    input: {
      ...project,
      query: text,
      limit: num.optional(),
      scope: text.optional(),
      extensions: texts.optional(),
      ...folder,
    },
    output: { ...indexState, results: SemanticHits },
  }),
  semanticIndexStatus: req({ input: { ...project, ...folder }, output: indexState }),
  getCodebaseReadiness: req({ input: { ...project, ...folder }, output: CodebaseReadiness }),
};
