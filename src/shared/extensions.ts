/** What extensions and the main process say to each other. None of it says which extension is calling: the engine knows that. */

export const EXTENSION_CALL = 'extension:call';
/** Like the channel above, for a background page, which has more permissions. */
export const EXTENSION_PAGE_CALL = 'extension:page-call';
export const EXTENSION_EVENT = 'extension:event';
/** Requests the content scripts that are due to run. */
export const EXTENSION_RUN = 'extension:run';

/** The world reserved for an extension's content scripts in each document. */
export const extensionWorld = (bundleId: string): string => `quib-ext:${bundleId}`;
export const extensionOrigin = (bundleId: string): string => `quib-ext://${bundleId}`;

export type RunAt = 'document_start' | 'document_end' | 'document_idle';
/** `match` is the source of a regular expression for addresses. */
export type ContentScript = { match: string; allFrames: boolean; runAt: RunAt };
export type ExtensionFacts = { id: string; manifest: { name: string; version: string; hasPopup: boolean } };
