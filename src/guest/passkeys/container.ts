/** Puts functions of ours before those of the engine that make and use credentials. */
export type Answer = (
  publicKey: never,
  options: CredentialCreationOptions & CredentialRequestOptions,
) => Promise<unknown>;

/** Whatever `isOurs` turns down, such as passwords, goes to the engine as it came. */
export function answerPasskeys(
  answers: { create: Answer; get: Answer },
  isOurs: (options: CredentialRequestOptions) => boolean = () => true,
): void {
  for (const name of ['create', 'get'] as const) {
    const engine = CredentialsContainer.prototype[name] as (options?: object) => Promise<Credential | null>;
    const own = {
      async [name](this: CredentialsContainer, options?: CredentialCreationOptions & CredentialRequestOptions) {
        if (!options?.publicKey || !isOurs(options)) return engine.call(this, options);
        return untilAborted(options.signal, () => answers[name](options.publicKey as never, options));
      },
    }[name];
    Object.defineProperty(CredentialsContainer.prototype, name, { value: own, writable: true, configurable: true });
  }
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
