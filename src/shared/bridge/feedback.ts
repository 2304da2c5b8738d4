/** What the user has to say, about a page or about the browser. */
import { everyWindow, request } from './declared.ts';

export type FeedbackSubmission = {
  message: string;
  type?: 'bug' | 'feature' | 'design';
  /** True for feedback about the browser, false for the site in the tab. */
  vantleSelf: boolean;
  webContentsId: number;
  /** The page of the open chat panel, or -1. */
  chatWebContentsId?: number;
};
export type FeedbackAnswer = { ok: boolean; routedTo?: 'site'; error?: string };

/** A report as passed to a site's own feedback function. */
export type PageReport = { text: string; type: string; screenshotBase64: string };

export const feedbackBridge = {
  commands: {
    /** Whether the site in the tab accepts reports itself. */
    'feedback-capable': request<(page: { webContentsId: number }) => { capable: boolean; host: string }>({
      from: everyWindow,
    }),
    /** Takes the screenshot before the form opens, so that the form is not in it. */
    'feedback-precapture': request<() => { ok: true }>({ from: everyWindow }),
    /** The attached screenshot: of the window, with its pages made unreadable, or of the given page. */
    'feedback-shot': request<(about: { webContentsId?: number }) => { uri: string | null }>({ from: everyWindow }),
    'feedback-submit': request<(report: FeedbackSubmission) => FeedbackAnswer>({ from: everyWindow }),
  },
};
