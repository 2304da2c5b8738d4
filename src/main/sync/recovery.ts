/** What the user can do with the account's key: protect it with a passphrase, recover it with that, and destroy it for all devices. */
import type { Dialogs, Window } from '../../platform/index.ts';
import type { AccountSync } from './account-sync.ts';
import { unwrapMSK, wrapMSK } from './envelope.ts';

type Place = { sync: AccountSync; dialogs: Dialogs; parent: Window | null };
/**
 * The message about a short passphrase repeats this number as text, so change both together.
 */
const SHORTEST_PASSPHRASE = 8;

/**
 * Each action returns a title and a text to show, or null if the user backed out, which ends
 * without a message. Errors are left to runRecovery.
 */
const actions = {
  async 'sync-set-passphrase'({ sync, dialogs, parent }: Place) {
    const ask = (title: string, message: string) => dialogs.prompt({ title, message, secret: true, parent });
    const passphrase = await ask(
      'Set recovery passphrase',
      'If you lose ALL your devices, this passphrase is the only way to recover your synced data. We never see it — so if you forget it, the data is unrecoverable.',
    );
    // Cancelling and entering nothing both end here. In the second prompt, just cancelling does,
    // and an empty entry counts as a mismatch.
    if (!passphrase) return null;
    if (passphrase.length < SHORTEST_PASSPHRASE) return ['Passphrase too short', 'Use at least 8 characters.'];
    const again = await ask('Confirm recovery passphrase', 'Re-enter the same passphrase to confirm.');
    if (again === null) return null;
    if (again !== passphrase) return ['Passphrases didn’t match', 'Nothing was changed — try again.'];
    // Read after the prompts, so that the key wrapped is the one held now and not one from before
    // the user typed.
    const { key } = sync.engine;
    if (!key) return ['Couldn’t set the passphrase', 'This device has no sync key to escrow yet.'];
    await sync.escrow.set(await wrapMSK(key.msk, passphrase));
    return [
      'Recovery passphrase set',
      'Your master key is now wrapped under this passphrase and stored (encrypted) so you can recover on a new device. We cannot read it.',
    ];
  },

  // Everything that could make recovery pointless is checked before the passphrase is asked for.
  // The key is stored after it has been unwrapped, so a wrong passphrase changes nothing.
  async 'sync-recover-passphrase'({ sync, dialogs, parent }: Place) {
    const { engine, keys } = sync;
    if (engine.key) return ['Nothing to recover', 'This device already holds your account’s sync key.'];
    const { escrow } = await engine.req('escrowGet', {});
    if (!escrow)
      return [
        'No recovery passphrase is set',
        'Set one from another enrolled device first (Sync ▸ Set recovery passphrase…).',
      ];
    // The escrow may hold an older key. Restoring it would not help, as provisionKey refuses a key
    // whose name differs from the anchor's. An account without an anchor is turned away here as
    // well.
    const { anchor } = await engine.req('keyAnchorGet', { keyId: '' });
    if (anchor?.keyId !== escrow.keyId)
      return ['Couldn’t recover', 'The passphrase belongs to a key that your account no longer uses.'];
    const passphrase = await dialogs.prompt({
      title: 'Recover with passphrase',
      message: 'Enter your recovery passphrase to restore access to your synced data on this device.',
      secret: true,
      parent,
    });
    if (!passphrase) return null;
    // Any failure to unwrap is reported as a wrong passphrase, including a damaged escrow.
    const msk = await unwrapMSK(passphrase, escrow).catch(() => null);
    if (!msk) return ['Incorrect passphrase', 'That passphrase didn’t match. Nothing was changed.'];
    // Saved before provisioning, because provisionKey starts from the key in the store and would
    // otherwise find none.
    keys.save(engine.uid, msk);
    await sync.provision();
    return ['Recovered', 'This device now holds your sync key — your synced tabs, history, and cookies will decrypt.'];
  },

  // Needs two confirmations: the button, and a code that the service checks. Until the service has
  // accepted the code, the key on this device stays as it is, so backing out at either prompt
  // leaves it usable.
  async 'sync-destroy-key'({ sync, dialogs, parent }: Place) {
    const { engine, keys } = sync;
    const answer = await dialogs.messageBox({
      type: 'warning',
      title: 'Destroy sync key',
      message: 'Permanently destroy your sync key?',
      detail:
        'This permanently deletes your synced tabs, apps, history, and cookies on ALL devices — it cannot be undone. We’ll email a confirmation code to prove it’s you.',
      buttons: ['Cancel', 'Destroy'],
      defaultId: 0,
      cancelId: 0,
      parent,
    });
    // 1 is the index of "Destroy". Closing the dialog gives 0, the same as "Cancel".
    if (answer !== 1) return null;
    await engine.req('keyAnchorDestroyRequest', {});
    const token = await dialogs.prompt({
      title: 'Confirm destroy code',
      message: 'We emailed a one-time code to your account. Paste it here to permanently destroy the sync key.',
      button: 'Destroy',
      parent: null, // the email may be open in that very window
    });
    if (!token?.trim()) return null;
    // Kept from before the request, so that the key cleared below belongs to the account that was
    // asked about, even if the engine's user changes meanwhile.
    const userId = engine.uid;
    const { ok, reason } = await engine.req('keyAnchorDestroyConfirm', { token: token.trim() });
    if (!ok)
      return [
        'Couldn’t destroy the key',
        `The code was rejected${reason ? ` (${reason})` : ''}. Request a new one and try again.`,
      ];
    // Must come before provisioning, or provisionKey would load the destroyed key again.
    keys.clear(userId);
    // Not awaited, because provisionKey may pause for five seconds before asking again, and the
    // result should show at once.
    void sync.provision();
    return ['Sync key destroyed', 'Your synced data was wiped. This device will start fresh with a new key.'];
  },
} satisfies Record<string, (place: Place) => Promise<[string, string] | string[] | null>>;

export type RecoveryAction = keyof typeof actions;

/** Carries out what the user chose, and always reports the result. */
export async function runRecovery(
  name: RecoveryAction,
  { sync, dialogs, parent }: Omit<Place, 'sync'> & { sync: AccountSync | null },
): Promise<void> {
  // The default covers the type, which allows an empty list.
  const say = ([message = '', detail]: readonly string[]) =>
    dialogs.messageBox({ type: 'info', title: 'Sync', message, detail, buttons: ['OK'], parent });
  // Comes before the connection check, whose advice to log in would not help without a keyring. If
  // sync is null, this is skipped and the next check answers.
  if (sync?.state.is === 'no-keyring')
    return void say([
      'Sync can’t start on this computer',
      'It keeps your sync key in the system’s keyring, and none is running. Start or install one, then restart the browser.',
    ]);
  if (!sync?.engine.connected)
    return void say(['Sync isn’t ready yet', 'Log in and let sync connect, then try again.']);
  // Covers the action and its closing message. An action may fail halfway, for example after the
  // code was requested, and steps already taken are not reversed.
  try {
    const note = await actions[name]({ sync, dialogs, parent });
    if (note) await say(note);
  } catch (error) {
    console.warn('[sync]', name, (error as Error).message);
    await say(['That didn’t work', 'The service did not answer as expected. Nothing more was changed — try again.']);
  }
}
