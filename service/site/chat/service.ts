/** What the chat asks of the service. */
import type { Chat, Line } from '../../chats.ts';

export type Person = { id: string; name: string };
export type Known = { me: Person | null; people: Person[]; chats: Chat[] };
type Answers = {
  all: Known;
  lines: Line[];
  start: string;
  say: null;
  read: null;
  pin: null;
  remove: null;
  change: null;
};

const PATIENCE_MS = 20_000;
const NO_ANSWER = 'The service sent an unexpected response. Try again in a moment.';
/** The service takes no more in one message. */
const LONGEST = 4000;
/** The service hands out so many lines at once. */
export const MOST_LINES = 500;

/** What did not work, in words for the person. */
export class Trouble extends Error {
  /** The service's answer; 0 when there was none. */
  status = 0;
}

export async function ask<Command extends keyof Answers>(command: Command, given = {}): Promise<Answers[Command]> {
  const body = JSON.stringify(given);
  let response: Response;
  try {
    response = await fetch(`/chats/${command}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body,
      signal: AbortSignal.timeout(PATIENCE_MS),
      // A message that was just sent goes out though its writer closes the chat at once. The engine takes only short ones along.
      keepalive: command === 'say' && body.length < 10_000,
    });
  } catch {
    throw new Trouble('The service isn’t responding. Try again in a moment.');
  }
  const answer = await response.json().catch(() => undefined);
  if (response.ok && answer !== undefined) return answer;
  throw Object.assign(new Trouble(answer?.error ?? NO_ANSWER), { status: response.status });
}

/** Asks who is signed in, who else there is, and for the conversations. */
export async function askAll(): Promise<Known> {
  const all = await ask('all');
  if (all?.me && Array.isArray(all.chats) && Array.isArray(all.people)) return all;
  throw new Trouble(NO_ANSWER);
}

/** Why these words cannot be one message. */
export const tooLong = ({ length }: string): string | null =>
  length > LONGEST
    ? `That is too long for one message: ${length.toLocaleString('en')} characters. The limit is ${LONGEST.toLocaleString('en')}.`
    : null;
