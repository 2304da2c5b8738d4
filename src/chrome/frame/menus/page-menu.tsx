/** The menus of visited pages and of the frame's own text fields, built from what the engine says about the place that was clicked. */
import { host } from '#host';
import {
  ArrowLeft,
  ArrowRight,
  Clipboard,
  Copy,
  Download,
  Image,
  KeyRound,
  Link,
  RotateCw,
  Scissors,
} from 'lucide-react';
import type { ReactNode } from 'react';
import type { ChromeTab } from '../../../shared/records.ts';
import { isFileOpen, sharePage } from '../../commands/view.tsx';
import { navRef } from '../../state/refs.ts';
import type { ContextMenuParams } from '../../../shared/bridge/pages.ts';
import { chord } from '../../ui/keys.ts';
import { type MenuItem, type MenuRow, sections } from '../../ui/overlay/index.ts';
import { commandRow } from './command-row.tsx';

type Edit = 'cut' | 'copy' | 'paste';

export function chromeMenuItems(params: ContextMenuParams): MenuItem[] {
  return sections(
    spelling(params, (word) => host.desktop?.tell('chrome-edit', { action: 'replace-misspelling', word })),
    [
      ...editing(params, (action) => host.desktop?.tell('chrome-edit', { action })),
      {
        id: 'select-all',
        label: 'Select All',
        accel: chord('A'),
        run: () => host.desktop?.tell('chrome-edit', { action: 'select-all' }),
      },
    ],
  );
}

export function pageMenuItems(
  params: ContextMenuParams,
  way: Pick<ChromeTab, 'canGoBack' | 'canGoForward'> | null,
): MenuItem[] {
  const { linkURL, srcURL, mediaType, selectionText, inField, passwordGenerationSuggestion: suggestion } = params;
  const image = mediaType === 'image' && srcURL;
  const row = (id: string, label: string, icon: ReactNode, run: () => unknown): MenuRow => ({ id, label, icon, run });
  return sections(
    spelling(params, (word) => navRef.current?.replaceMisspelling(word)),
    [
      commandRow('back', { icon: <ArrowLeft />, disabled: !way?.canGoBack }),
      commandRow('forward', { icon: <ArrowRight />, disabled: !way?.canGoForward }),
      commandRow('reload', { icon: <RotateCw /> }),
    ],
    [
      commandRow('find'),
      commandRow('reader'),
      commandRow('print'),
      ...(isFileOpen() && !image ? [commandRow('download-file')] : []),
      commandRow('share-chat', {
        label: 'Discuss in Quib Chat…',
        run: (context) => sharePage(context, inField ? '' : selectionText),
      }),
    ],
    [
      ...(suggestion
        ? [
            row('generate-password', 'Generate strong password…', <KeyRound />, () =>
              host.desktop?.bridge.passwords.generateFromSuggestion(suggestion).catch(() => {}),
            ),
          ]
        : []),
      ...editing(params, (action) => navRef.current?.edit(action)),
    ],
    [
      ...(linkURL
        ? [row('copy-link', 'Copy Link Address', <Link />, () => host.desktop?.tell('clipboard-write', linkURL))]
        : []),
      ...(image
        ? [
            row('copy-image', 'Copy Image', <Image />, () => navRef.current?.copyImageAt(params.x, params.y)),
            row('copy-image-url', 'Copy Image Address', undefined, () => host.desktop?.tell('clipboard-write', srcURL)),
            row('download-image', 'Download Image', <Download />, () => navRef.current?.downloadURL(srcURL)),
          ]
        : []),
    ],
    [commandRow('site-perms')],
  );
}

function spelling(
  { misspelledWord, dictionarySuggestions }: ContextMenuParams,
  replace: (word: string) => unknown,
): MenuItem[] {
  if (!misspelledWord) return [];
  const words = dictionarySuggestions.map((word) => ({ id: `spell:${word}`, label: word, run: () => replace(word) }));
  return [
    ...(words.length ? words : [{ id: 'spell-none', label: 'No suggestions', disabled: true }]),
    {
      id: 'spell-add',
      label: 'Add to Dictionary',
      run: () => host.desktop?.tell('spell-add-word', { word: misspelledWord }),
    },
  ];
}

function editing({ editFlags: { canCut, canCopy, canPaste } }: ContextMenuParams, edit: (action: Edit) => unknown) {
  const row = (id: Edit, label: string, icon: ReactNode, key: string): MenuRow => ({
    id,
    label,
    icon,
    accel: chord(key),
    run: () => edit(id),
  });
  return [
    ...(canCut ? [row('cut', 'Cut', <Scissors />, 'X')] : []),
    ...(canCopy ? [row('copy', 'Copy', <Copy />, 'C')] : []),
    ...(canPaste ? [row('paste', 'Paste', <Clipboard />, 'V')] : []),
  ];
}
