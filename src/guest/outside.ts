/** Addresses that no page can show, such as an email address or a phone number. The engine would replace the current page with an error. */
import { isForPages } from '../shared/contact-address.ts';
import { report } from './report.ts';

export function keepOutside(): void {
  let hasTold = false;
  navigation.addEventListener('navigate', (event) => {
    const { url } = event.destination;
    if (isForPages(url)) return;
    event.preventDefault();
    // Meeting links open a page that redirects without a click, so that is allowed once.
    if (!hasTold || navigator.userActivation.isActive) report('quib:outside', url);
    hasTold = true;
  });
}
