/** Finds the files of other browsers in the fixed places where they keep them. Nothing is opened, and no folder searched through. */
import { lstat, readdir, realpath } from 'node:fs/promises';
import { isAbsolute, join, relative } from 'node:path';
import type { BrowserDataCategory } from '../../shared/import-records.ts';

export type FoundSource = { path: string; browser: string; profile: string; category: BrowserDataCategory };
export type Places = {
  home: string;
  platform: NodeJS.Platform;
  /** Where programs keep their settings on Linux, if the user moved that folder. */
  configHome?: string | undefined;
  localAppData?: string | undefined;
  roamingAppData?: string | undefined;
};
type Root = { browser: string; path: string; kind: 'chromium' | 'firefox' | 'safari' };

const MOST_SOURCES = 200;
const MOST_CHROMIUM_PROFILES = 50;
const MOST_FIREFOX_PROFILES = 100;
const CHROMIUM_FILES = { Bookmarks: 'bookmarks', History: 'history', Preferences: 'settings' } as const;

export async function discoverBrowserDataSources(places: Places): Promise<FoundSource[]> {
  const found: FoundSource[] = [];
  for (const { browser, path: root, kind } of roots(places)) {
    const look = async (folder: string, file: string, profile: string, category: BrowserDataCategory) => {
      const path = join(folder, file);
      if (found.length < MOST_SOURCES && (await regularFileInside(path, folder)))
        found.push({ path, browser, profile, category });
    };
    if (kind === 'safari') await look(root, 'Bookmarks.plist', 'Default', 'bookmarks');
    else if (kind === 'firefox')
      for (const [index, name] of (await children(root)).slice(0, MOST_FIREFOX_PROFILES).entries())
        await look(join(root, name), 'places.sqlite', `Profile ${index + 1}`, 'bookmarks-history');
    else
      for (const name of chromiumProfiles(await children(root)).slice(0, MOST_CHROMIUM_PROFILES))
        for (const [file, category] of Object.entries(CHROMIUM_FILES))
          await look(join(root, name), file, name, category);
  }
  return found;
}

export function roots({ home, platform, configHome, localAppData, roamingAppData }: Places): Root[] {
  const chromium = (browser: string, ...path: string[]): Root => ({ browser, path: join(...path), kind: 'chromium' });
  const firefox = (...path: string[]): Root => ({ browser: 'Firefox', path: join(...path), kind: 'firefox' });
  if (platform === 'darwin') {
    const support = join(home, 'Library/Application Support');
    return [
      chromium('Google Chrome', support, 'Google/Chrome'),
      chromium('Microsoft Edge', support, 'Microsoft Edge'),
      chromium('Brave', support, 'BraveSoftware/Brave-Browser'),
      chromium('Chromium', support, 'Chromium'),
      firefox(support, 'Firefox/Profiles'),
      { browser: 'Safari', path: join(home, 'Library/Safari'), kind: 'safari' },
    ];
  }
  if (platform === 'win32') {
    const local = localAppData || join(home, 'AppData/Local');
    return [
      chromium('Google Chrome', local, 'Google/Chrome/User Data'),
      chromium('Microsoft Edge', local, 'Microsoft/Edge/User Data'),
      chromium('Brave', local, 'BraveSoftware/Brave-Browser/User Data'),
      chromium('Chromium', local, 'Chromium/User Data'),
      firefox(roamingAppData || join(home, 'AppData/Roaming'), 'Mozilla/Firefox/Profiles'),
    ];
  }
  const config = configHome || join(home, '.config');
  const flatpak = join(home, '.var/app');
  return [
    chromium('Google Chrome', config, 'google-chrome'),
    chromium('Microsoft Edge', config, 'microsoft-edge'),
    chromium('Brave', config, 'BraveSoftware/Brave-Browser'),
    chromium('Chromium', config, 'chromium'),
    firefox(home, '.mozilla/firefox'),
    firefox(config, 'mozilla/firefox'), // new profiles are here
    chromium('Google Chrome', flatpak, 'com.google.Chrome/config/google-chrome'),
    chromium('Microsoft Edge', flatpak, 'com.microsoft.Edge/config/microsoft-edge'),
    chromium('Brave', flatpak, 'com.brave.Browser/config/BraveSoftware/Brave-Browser'),
    chromium('Chromium', flatpak, 'org.chromium.Chromium/config/chromium'),
    chromium('Chromium', home, 'snap/chromium/common/chromium'),
    firefox(flatpak, 'org.mozilla.firefox/.mozilla/firefox'),
    firefox(flatpak, 'org.mozilla.firefox/config/mozilla/firefox'),
    firefox(home, 'snap/firefox/common/.mozilla/firefox'),
  ];
}

export const chromiumProfiles = (names: string[]): string[] =>
  names.filter((name) => /^(Default|Profile \d{1,4})$/.test(name)).sort(byName);

async function children(folder: string): Promise<string[]> {
  return (await readdir(folder).catch(() => [])).sort(byName);
}

const { compare: byName } = new Intl.Collator();

/** Rejects links that lead elsewhere: both the file itself and any folder on its path. */
async function regularFileInside(file: string, folder: string): Promise<boolean> {
  try {
    if (!(await lstat(file)).isFile()) return false;
    const inside = relative(await realpath(folder), await realpath(file));
    return inside !== '' && !inside.startsWith('..') && !isAbsolute(inside);
  } catch {
    return false; // the file is missing or not readable
  }
}
