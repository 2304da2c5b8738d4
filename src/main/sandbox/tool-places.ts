/** Programs that are among the user's own files, where a project's account can't read them. */
import { existsSync, realpathSync } from 'node:fs';
import { delimiter, join, relative, sep } from 'node:path';
import { isInside } from '../base/paths.ts';

export type Wanted = {
  home: string;
  /** The PATH for a project's programs. */
  path: string;
  names: readonly string[];
  /** The folder with the downloaded tools: TOOL/VERSION/… */
  root: string;
};

/** The minimum that the account must be able to read: a downloaded tool as a whole, any other program alone or with its package. */
export function toolPlaces({ home, path, names, root }: Wanted): string[] {
  const places = new Set<string>();
  for (const folder of path.split(delimiter).filter((one) => isInside(home, one))) {
    if (isInside(root, folder)) {
      places.add(join(root, ...relative(root, folder).split(sep).slice(0, 2)));
      continue;
    }
    for (const file of names.map((name) => join(folder, name)).filter(existsSync)) {
      const real = realpathSync(file);
      places.add(file);
      if (isInside(home, real)) places.add(/^.*?\/node_modules\/(@[^/]+\/)?[^/]+(?=\/)/.exec(real)?.[0] ?? real);
    }
  }
  return [...places];
}
