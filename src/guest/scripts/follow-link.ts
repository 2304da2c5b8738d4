import { LEAVE_QUESTION } from '../../shared/guest-reports.ts';
import type { PageScripts } from '../../shared/page-scripts.ts';

const run: PageScripts['follow-link'] = (url, keys, asks) => {
  if (asks && !confirm(LEAVE_QUESTION)) return;
  const link = document.createElement('a');
  link.href = url;
  link.dispatchEvent(new MouseEvent('click', { ...keys, cancelable: true }));
};
export default run;
