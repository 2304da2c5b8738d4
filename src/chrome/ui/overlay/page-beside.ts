/**
 * The page that the user presses beside an open popover, which closes. People who go on to another field type there right away, so the press
 * is for the page, too. Menus keep it to themselves, as everywhere on the desktop.
 */
export function pageBesidePopover({ button, clientX, clientY }: MouseEvent): Element | null {
  const [layer, page] = document.elementsFromPoint(clientX, clientY);
  return button === 0 && layer?.matches('[data-lets-through]') && page?.localName === 'controlledframe' ? page : null;
}
