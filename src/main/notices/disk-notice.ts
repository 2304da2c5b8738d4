/** Tells the user once when nothing can be saved, and removes the notification once everything is saved. */
import type { Toast } from '../../shared/records.ts';
import { type FileTrouble, onFileTrouble } from '../base/files.ts';
import { ulog } from '../base/ulog.ts';
import { perShell, type Shell, type ShellWindowContext, tell } from '../shell/index.ts';

const ID = 'disk';
const current = perShell(() => ({ notice: null as Toast | null }));

export function followDisk(shell: Shell): void {
  onFileTrouble((trouble) => {
    const notice = trouble && toastFor(trouble);
    current.of(shell).notice = notice;
    if (trouble) ulog('files', 'could not write a file', { file: trouble.file, error: String(trouble.error) }, 'error');
    for (const window of shell.windows.all())
      if (!notice) tell(window, 'vantle:toast-dismiss', { id: ID });
      else if (shell.windows.isPrimary(window)) tell(window, 'vantle:toast', notice);
  });
}

/** Shows the current notification in a window that opened later. */
export function showDiskNotice({ shell, win, send }: ShellWindowContext): void {
  const { notice } = current.of(shell);
  if (notice && shell.windows.isPrimary(win)) send('vantle:toast', notice);
}

const toastFor = ({ isFull }: FileTrouble): Toast => ({
  id: ID,
  kind: 'info',
  title: isFull ? 'Your disk is full' : 'Your changes can’t be saved',
  meta: isFull
    ? 'New tabs and settings can’t be saved. Free up some space: they are kept until then.'
    : 'The disk rejects them. They are kept while the browser is open, and it keeps trying.',
  lifetime: 'sticky',
});
