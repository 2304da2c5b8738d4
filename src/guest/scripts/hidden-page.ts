/** Puts a hidden page into one of our windows. */
import type { PageScripts } from '../../shared/page-scripts.ts';
import { makeControlledFrame } from '../controlled-frame.ts';

type PermissionRequest = Event & { permission: string; request: { allow(): void } };

const run: PageScripts['hidden-page'] = ({ token, partition, src, savesFiles = false }) => {
  const element = makeControlledFrame(partition, token);
  element.dataset.hidden = token;
  if (savesFiles)
    element.addEventListener('permissionrequest', (event) => {
      const { permission, request } = event as PermissionRequest;
      if (permission === 'download') request.allow();
    });
  element.inert = true;
  element.style.cssText =
    'position: fixed; left: 0; top: 0; width: 800px; height: 600px; visibility: hidden; z-index: -1';
  document.documentElement.append(element);
  element.src = src;
};
export default run;
