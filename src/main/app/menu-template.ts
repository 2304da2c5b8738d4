/** The application menu as data. Only macOS has a menu bar of its own; elsewhere the chrome page's menu and keys serve. */
export type MenuItemDescriptor =
  | { kind: 'custom'; id: string; label: string; accelerator?: string; visible?: boolean }
  | { kind: 'role'; role: string; label: string; accelerator?: string; visible?: boolean }
  | { kind: 'separator' };
export type MenuSection = { label: string; submenu: MenuItemDescriptor[] };

export type MenuTemplateItem =
  | { type: 'separator' }
  | { label?: string; accelerator?: string; visible?: boolean; role?: string; click?: () => void };
export type MenuTemplate = { label: string; submenu: MenuTemplateItem[] }[];

const custom = (id: string, label: string, accelerator?: string): MenuItemDescriptor => ({
  kind: 'custom',
  id,
  label,
  ...(accelerator && { accelerator }),
});
/** An item has one key only, so a second key needs an item that nobody sees. */
const secondKey = (id: string, label: string, accelerator: string): MenuItemDescriptor => ({
  kind: 'custom',
  id,
  label,
  accelerator,
  visible: false,
});
const role = (name: string, label: string, accelerator: string): MenuItemDescriptor => ({
  kind: 'role',
  role: name,
  label,
  accelerator,
});
const separator: MenuItemDescriptor = { kind: 'separator' };

export const sharedMenuSections: readonly MenuSection[] = [
  {
    label: 'File',
    submenu: [
      custom('file.newWindow', 'New Window', 'CmdOrCtrl+N'),
      custom('file.newPrivateWindow', 'New Private Window', 'CmdOrCtrl+Shift+N'),
      custom('file.openProfile', 'Profiles…'),
      custom('file.reopenClosedWindow', 'Reopen Closed Window'),
      separator,
      custom('file.closeWindow', 'Close Window', 'CmdOrCtrl+Shift+W'),
    ],
  },
  {
    label: 'Edit',
    submenu: [
      role('undo', 'Undo', 'CmdOrCtrl+Z'),
      role('redo', 'Redo', 'CmdOrCtrl+Shift+Z'),
      separator,
      role('cut', 'Cut', 'CmdOrCtrl+X'),
      role('copy', 'Copy', 'CmdOrCtrl+C'),
      role('paste', 'Paste', 'CmdOrCtrl+V'),
      role('selectAll', 'Select All', 'CmdOrCtrl+A'),
    ],
  },
  {
    label: 'View',
    submenu: [
      custom('view.openInspector', 'Toggle Inspector', 'CmdOrCtrl+Shift+I'),
      custom('view.openTaskManager', 'Task Manager', 'Shift+CmdOrCtrl+Escape'),
      custom('view.httpCacheSize', 'HTTP Cache Size…'),
      custom('view.toggleSidebar', 'Toggle Sidebar', 'CmdOrCtrl+B'),
      custom('view.quickOpen', 'Quick Open', 'CmdOrCtrl+P'),
      separator,
      role('reload', 'Reload', 'CmdOrCtrl+R'),
      role('toggleDevTools', 'Toggle DevTools', 'CmdOrCtrl+Alt+I'),
      separator,
      custom('view.resetZoom', 'Reset Zoom', 'CmdOrCtrl+0'),
      custom('view.zoomIn', 'Zoom In', 'CmdOrCtrl+Plus'),
      secondKey('view.zoomIn', 'Zoom In (=)', 'CmdOrCtrl+='),
      custom('view.zoomOut', 'Zoom Out', 'CmdOrCtrl+-'),
      custom('view.toggleFullScreen', 'Toggle Fullscreen', 'Ctrl+Cmd+F'), // Command+F finds in the page
      secondKey('view.toggleFullScreen', 'Toggle Fullscreen (F11)', 'F11'),
    ],
  },
  {
    label: 'Help',
    submenu: [
      custom('help.sendFeedback', 'Send Feedback…', 'CmdOrCtrl+J'),
      custom('help.checkForUpdates', 'Check for Updates…'),
    ],
  },
];

/** The whole bar; `run` is called with the id of the chosen action. */
export function buildMenuTemplate(isMac: boolean, run: (id: string) => void): MenuTemplate {
  const shared = sharedMenuSections.map(({ label, submenu }) => ({ label, submenu: buildSubmenu(submenu, run) }));
  if (!isMac) return shared;
  return [
    {
      label: 'quibnet',
      submenu: [
        { role: 'about', label: 'About quibnet' },
        { label: 'Check for Updates…', click: () => run('help.checkForUpdates') },
        { type: 'separator' },
        { role: 'hide', label: 'Hide quibnet', accelerator: 'Cmd+H' },
        { role: 'hideOthers' },
        { role: 'unhide' },
        { type: 'separator' },
        { role: 'quit', label: 'Quit quibnet', accelerator: 'Cmd+Q' },
      ],
    },
    ...shared,
    { label: 'Window', submenu: [{ role: 'minimize' }, { role: 'zoom' }, { type: 'separator' }, { role: 'front' }] },
  ];
}

export function buildSubmenu(leaves: readonly MenuItemDescriptor[], run: (id: string) => void): MenuTemplateItem[] {
  return leaves.map((leaf) => {
    if (leaf.kind === 'separator') return { type: 'separator' };
    const { label, accelerator, visible } = leaf;
    const common = {
      ...(label && { label }),
      ...(accelerator && { accelerator }),
      ...(visible === false && { visible: false }),
    };
    return leaf.kind === 'role' ? { ...common, role: leaf.role } : { ...common, click: () => run(leaf.id) };
  });
}
