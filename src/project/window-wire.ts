/** What a window for projects is told by the program around it, and what it says. */

export type ThemePalette = {
  bgPrimary: string;
  bgPanel: string;
  bgSecondary: string;
  border: string;
  textPrimary: string;
  textSecondary: string;
  accent: string;
  shadowAlpha: number;
  fontBody: string;
};

export type WindowState = {
  palette: ThemePalette;
  dark: boolean;
  /** What we are waiting for, or why there is nothing left to wait for. */
  message: string;
  problem: string;
  canTryAgain: boolean;
  /** Why the client can't save anything anymore. It stays until the user has copied what would be lost. */
  notice: string;
  /** The client's address; "" until the sidecar serves it. */
  url: string;
  /** The client has painted and replaces the message. */
  painted: boolean;
};
export const STATE_CHANNEL = 'project:state';

export type WindowWish = 'ready' | 'again' | 'minimize' | 'maximize' | 'close';
export const WISH_CHANNEL = 'project:wish';
