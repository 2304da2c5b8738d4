/** The service's own web apps: each has a subdomain, an icon and one page in site/apps/. */
export type App = {
  appId: string;
  title: string;
  subdomain: string;
  colour: string;
  glyph: string;
  about: string;
  /** Whether it has items that belong to the signed-in person. */
  hasItems?: true;
};
export type CatalogueEntry = App & { icon: string; url: string };

export const apps: App[] = [
  {
    appId: 'quib-chat',
    title: 'Chat',
    subdomain: 'chat',
    colour: '#c2410c',
    glyph: 'message-circle',
    about: 'Chat alongside your pages',
  },
  {
    appId: 'quib-notes',
    title: 'Notes',
    subdomain: 'notes',
    colour: '#7d9a2f',
    glyph: 'notebook-pen',
    about: 'Write things down and find them again',
    hasItems: true,
  },
  {
    appId: 'quib-tasks',
    title: 'Tasks',
    subdomain: 'tasks',
    colour: '#34997a',
    glyph: 'list-checks',
    about: 'Your to-do list',
    hasItems: true,
  },
  {
    appId: 'quib-calendar',
    title: 'Calendar',
    subdomain: 'calendar',
    colour: '#38509e',
    glyph: 'calendar-days',
    about: 'A month at a glance',
    hasItems: true,
  },
  {
    appId: 'quib-drawings',
    title: 'Drawings',
    subdomain: 'drawings',
    colour: '#9e5a38',
    glyph: 'pencil',
    about: 'An endless sheet of paper',
    hasItems: true,
  },
  {
    appId: 'quib-timer',
    title: 'Timer',
    subdomain: 'timer',
    colour: '#9e3850',
    glyph: 'timer',
    about: 'Work for a while, then take a break',
  },
  {
    appId: 'quib-units',
    title: 'Units',
    subdomain: 'units',
    colour: '#54389e',
    glyph: 'scale',
    about: 'Miles, kilometers, and everything in between',
  },
  {
    appId: 'quib-console',
    title: 'Console',
    subdomain: 'console',
    colour: '#3f4a57',
    glyph: 'terminal',
    about: 'Run commands on your computers',
  },
];

export const catalogue = (serviceName: string): CatalogueEntry[] =>
  apps.map((app) => ({
    ...app,
    icon: `https://${app.subdomain}.${serviceName}/icon.png`,
    url: `https://${app.subdomain}.${serviceName}/`,
  }));

/** Icons to choose from when turning a site into an app. */
const dockGlyphs = [
  'mail',
  'message-circle',
  'calendar-days',
  'list-checks',
  'notebook-pen',
  'book-open',
  'newspaper',
  'image',
  'camera',
  'eighth-notes',
  'film',
  'gamepad-2',
  'shopping-bag',
  'wallet',
  'chart-line',
  'briefcase',
  'graduation-cap',
  'code',
  'terminal',
  'cloud',
  'globe',
  'map',
  'plane',
  'car',
  'house',
  'utensils',
  'coffee',
  'dumbbell',
  'heart',
  'star',
  'leaf',
  'palette',
  'users',
  'rocket',
];

/** Every icon that the service shows; releases include them. */
export const glyphs = (): string[] => [...new Set([...apps.map(({ glyph }) => glyph), ...dockGlyphs])];

export const dockIcon = async (index: number): Promise<string | null> => {
  const glyph = dockGlyphs[index];
  return glyph ? tile(glyph, `hsl(${(index * 137) % 360} 48% 42%)`) : null;
};

/** A white glyph on a colored square. */
export async function tile(glyph: string, colour: string): Promise<string> {
  const {
    __iconData: { node },
  } = (await import(`lucide-react/icons/${glyph}`)) as { __iconData: { node: [string, Record<string, string>][] } };
  const shapes = node
    .map(
      ([tag, { key: _key, ...attributes }]) =>
        `<${tag} ${Object.entries(attributes)
          .map(([name, value]) => `${name}="${value}"`)
          .join(' ')}/>`,
    )
    .join('');
  return (
    `<svg xmlns="http://www.w3.org/2000/svg" width="192" height="192" viewBox="-12 -12 48 48"><path fill="${colour}" d="M-12-12h48v48h-48z"/>` +
    `<g fill="none" stroke="#fff" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">${shapes}</g></svg>`
  );
}
