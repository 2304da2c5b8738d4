/** "--open=…" on the command line: what a window shows at once when an automated run wants to look at it. */
import type { ToldState } from '../../shared/bridge/shell.ts';
import type { PanelState } from '../../shared/records.ts';
import type { Settings } from '../../shared/settings.ts';

type Tab = { id: string; url: string; title: string } | undefined;
type OpenSeeds = Pick<ToldState, 'ui' | 'split'>;

const PANELS: Record<string, PanelState> = {
  taskmgr: { kind: 'taskmgr', pos: 'bottom', size: 260 },
  downloads: { kind: 'downloads', pos: 'right', size: 320 },
  inspect: { kind: 'inspect', pos: 'bottom', size: 340 },
  sessions: { kind: 'sessions', pos: 'right', size: 320 },
};

export function openSeeds(name: string | null, active: Tab, settings: Settings): OpenSeeds {
  if (name && Object.hasOwn(PANELS, name)) return { ui: { panel: PANELS[name] } };
  switch (name) {
    case 'cmdk':
      return { ui: { cmdk: true } };
    case 'menu':
      return { ui: { quibMenu: true } };
    case 'settings':
    case 'feedback':
    case 'media':
      return { ui: { dialog: name } };
    case 'newapp':
      return { ui: { appDialog: { mode: 'new' } } };
    case 'cleardata':
      return { ui: { clearData: { host: 'example.com' } } };
    case 'siteperms':
      return { ui: { sitePerms: true } };
    case 'reader':
      return { ui: { reader: sampleArticle(active) } };
    case 'perm':
      return { ui: { permission: { id: 0, permission: 'media', origin: settings.serviceOrigin } } };
    case 'ctx':
      return { ui: { contextMenu: { x: 620, y: 300, items: [], kind: 'page', page: samplePage(settings) } } };
    case 'split':
      return active ? { ui: {}, split: { left: active.id, right: null, ratio: 0.5 } } : { ui: {} };
    default:
      return { ui: {} };
  }
}

function sampleArticle(active: Tab): Record<string, unknown> {
  return {
    tabId: active?.id ?? null,
    url: active?.url ?? '',
    title: 'How lighthouses got their lenses',
    siteName: 'Harbour Notes',
    byline: 'Ines Marlow',
    excerpt: 'A ring of cut glass turned a small flame into a beam that ships could steer by.',
    content: [
      'A ring of cut glass turned a small flame into a beam that ships could steer by.',
      'Before that, keepers burned more oil to throw more light, and most of it went up into the sky.',
      'The new lenses bent what was lost back towards the horizon, and the same lamp could be seen from three times as far.',
    ]
      .map((text) => `<p>${text}</p>`)
      .join(''),
  };
}

function samplePage({ serviceOrigin }: Settings): Record<string, unknown> {
  return {
    x: 40,
    y: 30,
    linkURL: `${serviceOrigin}/home`,
    srcURL: '',
    mediaType: 'none',
    editFlags: { canCut: false, canCopy: true, canPaste: true },
    misspelledWord: '',
    dictionarySuggestions: [],
    selectionText: 'A sentence that somebody selected.',
  };
}
