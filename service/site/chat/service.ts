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
/** The service's limit for one message. */
const LONGEST = 4000;
/** How many lines the service returns at once. */
export const MOST_LINES = 500;

/** A failure, with a message for the user. */
export class Trouble extends Error {
  /** HTTP status; 0 if there was no response. */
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
      // Sends a message even if the user closes the chat right away. The engine allows this only for short requests.
      keepalive: command === 'say' && body.length < 10_000,
    });
  } catch {
    throw new Trouble('The service isn’t responding. Try again in a moment.');
  }
  const answer = await response.json().catch(() => undefined);
  if (response.ok && answer !== undefined) return answer;
  throw Object.assign(new Trouble(answer?.error ?? NO_ANSWER), { status: response.status });
}

/** Loads the signed-in user, the other people, and the conversations. */
export async function askAll(): Promise<Known> {
  const all = await ask('all');
  if (all?.me && Array.isArray(all.chats) && Array.isArray(all.people)) return all;
  throw new Trouble(NO_ANSWER);
}

/** Explains why this text is too long for one message, or returns null. */
export const tooLong = ({ length }: string): string | null =>
  length > LONGEST
    ? `That is too long for one message: ${length.toLocaleString('en')} characters. The limit is ${LONGEST.toLocaleString('en')}.`
    : null;
