/** The article of a page, taken out of it. */
import { everyWindow, type Refused, request } from './declared.ts';

export type Article = {
  ok: true;
  /** Whether the page reads like an article at all. */
  readerable: boolean;
  title: string;
  byline: string;
  siteName: string;
  excerpt: string;
  /** Clean markup. */
  content: string;
  length: number;
  url: string;
};
export type NoArticle = Refused & { readerable?: boolean; error?: string };

export const readerBridge = {
  commands: {
    'reader-extract': request<(page: { webContentsId: number }) => Article | NoArticle>({ from: everyWindow }),
    /** A picture of that article as a "data:" address: our own page gets none from other sites. */
    'reader-picture': request<(picture: { webContentsId: number; url: string }) => string | null>({
      from: everyWindow,
    }),
  },
};
