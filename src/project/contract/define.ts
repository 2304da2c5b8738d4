/** The building blocks for the tables of requests in this folder. */
import { z } from 'zod';

type Fields = z.ZodRawShape;
type RecordOf<Given extends Fields | z.ZodObject> = Given extends z.ZodObject
  ? Given
  : Given extends Fields
    ? z.ZodObject<Given>
    : never;

/** Declares a request's input and output, each as a schema or as its fields. */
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
/** Any JSON value. Fields of this type are required, but may be null. */
export const any = z.json();
export const anyByName = z.record(text, any);

/** The output of requests that only do something. */
export const done = { ok: bool };
export const doneOrWhyNot = { ...done, error: text.optional() };
/** An agent's session. */
export const session = { sessionId: text };
/** The open project that is meant; by default, the one the sidecar is working on. */
export const project = { projectPath: text.optional() };
/** The project's folder or one inside it, such as a session's worktree. The request's paths are relative to it. */
export const folder = { cwd: text.optional() };
