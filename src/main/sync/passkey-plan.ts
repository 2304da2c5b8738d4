/**
 * All devices have all passkeys, but a passkey that was deleted on a device never comes back there. No device deletes another's
 * passkeys, because they can't be created again and may be the only way to sign in.
 */
export type PasskeyMemory = {
  /**
   * Ids that the service has accepted from this device or already had. Emptied when the service's storage starts fresh or has lost
   * something.
   */
  sent: readonly string[];
  /** Ids of passkeys deleted here. Recorded before the passkey is removed. */
  deleted: readonly string[];
};

/** `here`: the ids in this device's store. `there`: those on the service. */
export function planPasskeys({ sent, deleted }: PasskeyMemory, here: readonly string[], there: readonly string[]) {
  const [gone, own, known] = [new Set(deleted), new Set(here), new Set([...sent, ...there])];
  return {
    import: there.filter((id) => !own.has(id) && !gone.has(id)),
    // A passkey that was sent but is missing on the service was deleted by another device. It isn't sent again, or that would never end.
    send: here.filter((id) => !known.has(id)),
    remove: there.filter((id) => gone.has(id) && !own.has(id)),
  };
}
