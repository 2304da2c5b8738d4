/*
 * Tests planPasskeys by playing sequences of steps on a model of three devices and one service,
 * all plain lists of ids. After the steps, the devices sync until a whole round changes nothing,
 * and the final lists are checked for losses and for deleted passkeys that came back.
 */
import { expect, test } from 'vitest';
import { planPasskeys } from './passkey-plan.ts';
import { firstLoss, type Step } from './testing/hostile.ts';

function play(steps: readonly Step[]): string | undefined {
  let count = 0;
  let there: string[] = [];
  const all: string[] = [];
  const devices = [0, 1, 2].map(() => ({ here: [] as string[], sent: [] as string[], deleted: [] as string[] }));
  type Device = (typeof devices)[number];
  /** Syncs a device with the service. False if there was nothing to do. */
  const meet = (device: Device, isLost = false): boolean => {
    const plan = planPasskeys(device, device.here, there);
    device.here.push(...plan.import);
    there = [...there.filter((id) => !plan.remove.includes(id)), ...plan.send];
    // A lost answer: the service has stored the passkeys, but the device doesn't know it.
    if (!isLost) device.sent.push(...plan.send);
    return plan.import.length + plan.send.length + plan.remove.length > 0;
  };
  const act: Record<string, (device: Device) => void> = {
    make: (device) => {
      all.push(`${++count}`);
      device.here.push(`${count}`);
    },
    delete: (device) => device.deleted.push(...device.here.splice(0, 1)),
    meet,
    lose: (device) => void meet(device, true),
    emptied: () => {
      there = [];
      for (const device of devices) device.sent = [];
    },
  };
  for (const { op, device } of steps) act[op]!(devices[device]!);
  let rounds = 0;
  // Uses map and not some, so that every device syncs in every round. A sixth round with changes
  // counts as endless.
  while (devices.map((device) => meet(device)).includes(true))
    if (++rounds > 5) return 'the devices never come to rest';
  for (const { here, deleted } of devices) {
    if (deleted.some((id) => here.includes(id))) return 'a deleted passkey is back';
    // A deletion on any device excuses a missing passkey, since it may have left the service
    // before this device saw it.
    const isMissing = (id: string) => !here.includes(id) && !devices.some((device) => device.deleted.includes(id));
    if (all.some(isMissing)) return 'a passkey is missing';
  }
  return undefined;
}

test('every device has every passkey, except those deleted there', () => {
  expect(firstLoss({ ops: ['make', 'make', 'delete', 'meet', 'lose', 'emptied'], devices: 3, play }, 5000)).toBe('');
});
