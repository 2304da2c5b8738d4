import { standIn } from '../stand-in.ts';

/** Replaces the engine's function that creates or uses a credential. */
export type Answer = (publicKey: never, options: Wish) => Promise<unknown>;
type Wish = CredentialCreationOptions & CredentialRequestOptions;

/** Replaces the engine's functions with ours. Requests that `isOurs` rejects, such as for passwords, go to the engine unchanged. */
export function answerPasskeys(
  answers: { create: Answer; get: Answer },
  isOurs: (options: CredentialRequestOptions) => boolean = () => true,
): void {
  const container: Record<'create' | 'get', (options?: Wish) => Promise<unknown>> = CredentialsContainer.prototype;
  for (const name of ['create', 'get'] as const)
    standIn(
      container,
      name,
      (engine) =>
        async function (options?: Wish) {
          if (!options?.publicKey || !isOurs(options)) return engine.call(this, options);
          return untilAborted(options.signal, () => answers[name](options.publicKey as never, options));
        },
    );
}

async function untilAborted(signal: AbortSignal | undefined, work: () => Promise<unknown>): Promise<unknown> {
  const aborted = Promise.withResolvers<never>();
  const abort = () => aborted.reject(new DOMException('The operation was aborted.', 'AbortError'));
  if (signal?.aborted) abort();
  signal?.addEventListener('abort', abort);
  try {
    return await (signal?.aborted ? aborted.promise : Promise.race([work(), aborted.promise]));
  } finally {
    signal?.removeEventListener('abort', abort);
  }
}
