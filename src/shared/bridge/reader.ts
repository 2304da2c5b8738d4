/** The article of a page, taken out of it. */
import { everyWindow, type Refused, request } from './declared.ts';

export type Article = {
  ok: true;
  /** Whether the page is suitable for the reader at all. */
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
    /** An image of that article as a data URL, since our own page can't load images from other sites. */
    'reader-picture': request<(picture: { webContentsId: number; url: string }) => string | null>({
      from: everyWindow,
    }),
  },
};
