/** Looking into a project's database: the one it is developed with, or that of the published app. */
import { z } from 'zod';
import { anyByName, num, project, req, text } from './define.ts';

const database = { ...project, mode: z.enum(['dev', 'prod']) };

export const CollectionSummary = z.object({ name: text, estimatedCount: num });

export const collectionRequests = {
  dbCollections: req({ input: database, output: { collections: z.array(CollectionSummary) } }),
  dbGetDoc: req({ input: { ...database, collection: text, id: text }, output: { doc: anyByName.nullable() } }),
};
