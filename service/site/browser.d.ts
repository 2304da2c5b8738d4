/** What the browser adds to the service's pages and background tasks. In other browsers these find none of it. */
import type { ChatBridge } from '../../src/shared/chat.ts';
import type { NativeDoor } from '../../src/shared/host/in-page.ts';

declare global {
  /** The chat, when it is no frame of another page, finds all of it. */
  var quibBrowser: Partial<ChatBridge> | undefined;
  var QuibNative: NativeDoor | undefined;

  // Background tasks find these two.
  function defineTask(definition: { onCall: Record<string, (payload: string) => unknown> }): void;
  var quibTask: { emit(event: string, data: unknown): void; setSnapshot(snapshot: unknown): void };
}
