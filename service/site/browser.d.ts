/** What the browser adds to the service's pages and background tasks. In other browsers these find none of it. */
import type { ChatBridge } from '../../src/shared/chat.ts';
import type { NativeDoor } from '../../src/shared/host/in-page.ts';

declare global {
  /** Complete if the chat is not embedded in another page. */
  var quibBrowser: Partial<ChatBridge> | undefined;
  var QuibNative: NativeDoor | undefined;

  // Globals of background tasks.
  function defineTask(definition: { onCall: Record<string, (payload: string) => unknown> }): void;
  var quibTask: { emit(event: string, data: unknown): void; setSnapshot(snapshot: unknown): void };
}
