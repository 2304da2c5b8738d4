import { commandNamed } from '#commands';
import type { MenuRow } from '../../ui/overlay/index.ts';
import { keysOf } from '../../ui/keys.ts';

/** A command as a menu row. `own` overrides what the row shows or does there. */
export function commandRow(name: string, own: Partial<MenuRow> = {}): MenuRow {
  const command = commandNamed(name);
  const Icon = command?.icon;
  return {
    id: name,
    label: command?.label ?? name,
    icon: Icon && <Icon />,
    accel: keysOf(name),
    run: ({ run }) => run(name),
    ...own,
  };
}
