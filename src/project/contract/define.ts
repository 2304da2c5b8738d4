/** The building blocks for the tables of requests in this folder. */
import { z } from 'zod';

type Fields = z.ZodRawShape;
type RecordOf<Given extends Fields | z.ZodObject> = Given extends z.ZodObject
  ? Given
  : Given extends Fields
    ? z.ZodObject<Given>
    : never;

/** What a request sends and what it gets back, each as a record or as the fields of one. */
export const req = <const Input extends Fields | z.ZodObject, const Output extends Fields | z.ZodObject>(declared: {
  input: Input;
  output: Output;
}): { input: RecordOf<Input>; output: RecordOf<Output> } => ({
  input: recordOf(declared.input),
  output: recordOf(declared.output),
});

const recordOf = <Given extends Fields | z.ZodObject>(given: Given) =>
  (given instanceof z.ZodObject ? given : z.object(given as Fields)) as RecordOf<Given>;

export const text = z.string();
export const texts = z.array(text);
export const num = z.number();
export const bool = z.boolean();
/** Whatever JSON can say. A field of this kind must be there, if only as null. */
export const any = z.json();
export const anyByName = z.record(text, any);

/** The answer of requests that do something and have nothing to tell. */
export const done = { ok: bool };
export const doneOrWhyNot = { ...done, error: text.optional() };
/** An agent's session. */
export const session = { sessionId: text };
/** Which open project is meant; without it the one that the sidecar works on. */
export const project = { projectPath: text.optional() };
/** The project's folder or one below it, such as a session's worktree: the request's paths start there. */
export const folder = { cwd: text.optional() };
