/**
 * All devices have all passkeys, but a passkey that was deleted on a device never comes back there. No device deletes another's
 * passkeys, because they can't be created again and may be the only way to sign in.
 */
export type PasskeyMemory = {
  /**
   * Ids that the service took from this device or had already. The list becomes empty when the service's storage begins anew, or has lost
   * something.
   */
  sent: readonly string[];
  /** Ids of passkeys that were deleted here. They are written down before the passkey goes. */
  deleted: readonly string[];
};

/** `here` are the ids in this device's store, `there` those that the service has. */
export function planPasskeys({ sent, deleted }: PasskeyMemory, here: readonly string[], there: readonly string[]) {
  const [gone, own, known] = [new Set(deleted), new Set(here), new Set([...sent, ...there])];
  return {
    import: there.filter((id) => !own.has(id) && !gone.has(id)),
    // A passkey that was sent and is missing at the service was deleted by another device. It is not sent again, or that would never end.
    send: here.filter((id) => !known.has(id)),
    remove: there.filter((id) => gone.has(id) && !own.has(id)),
  };
}
