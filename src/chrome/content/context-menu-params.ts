/** The menus of visited pages and of the frame's own text, made from what the engine says about the clicked place. */
import type { ContextMenuParams } from '../state/types.ts';
import { type MenuItem, sections } from '../ui/overlay/menu-items.ts';

export const SPELL_PREFIX = 'spell:';

export function chromeMenuItems(params: ContextMenuParams): MenuItem[] {
  return sections(spelling(params), [...editing(params), { id: 'select-all', label: 'Select All', accel: '⌘A' }]);
}

export function pageMenuItems(params: ContextMenuParams, includeChat = true): MenuItem[] {
  const { linkURL, srcURL, mediaType, passwordGenerationSuggestion } = params;
  const image = mediaType === 'image' && srcURL;
  return sections(
    spelling(params),
    [
      { id: 'back', label: 'Back' },
      { id: 'forward', label: 'Forward' },
      { id: 'reload', label: 'Reload' },
    ],
    [
      { id: 'find', label: 'Find…', accel: '⌘F' },
      { id: 'reader', label: 'Reader mode' },
      { id: 'print', label: 'Print…', accel: '⌘P' },
      ...(includeChat ? [{ id: 'discuss-chat', label: 'Discuss in Quib Chat…' }] : []),
    ],
    [
      ...(passwordGenerationSuggestion ? [{ id: 'generate-password', label: 'Generate strong password…' }] : []),
      ...editing(params),
    ],
    [
      ...(linkURL ? [{ id: 'copy-link', label: 'Copy Link Address' }] : []),
      ...(image
        ? [
            { id: 'copy-image', label: 'Copy Image' },
            { id: 'copy-image-url', label: 'Copy Image Address' },
            { id: 'download-image', label: 'Download Image' },
          ]
        : []),
    ],
  );
}

function spelling({ misspelledWord, dictionarySuggestions }: ContextMenuParams): MenuItem[] {
  if (!misspelledWord) return [];
  const words = dictionarySuggestions.map((word) => ({ id: SPELL_PREFIX + word, label: word }));
  return [
    ...(words.length ? words : [{ id: 'spell-none', label: 'No suggestions', disabled: true }]),
    { id: 'spell-add', label: 'Add to Dictionary' },
  ];
}

function editing({ editFlags: { canCut, canCopy, canPaste } }: ContextMenuParams): MenuItem[] {
  return [
    ...(canCut ? [{ id: 'cut', label: 'Cut', accel: '⌘X' }] : []),
    ...(canCopy ? [{ id: 'copy', label: 'Copy', accel: '⌘C' }] : []),
    ...(canPaste ? [{ id: 'paste', label: 'Paste', accel: '⌘V' }] : []),
  ];
}
