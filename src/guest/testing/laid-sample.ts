/** Tells where it runs, whether it was there before the page, and what it hears. */
import type { Place } from '../../shared/page-scripts.ts';
import { lay } from '../laid.ts';

const run = (place: Place, word: string) =>
  lay(place, (host) => {
    const isFirst = !('isStarted' in window) && !document.querySelector('script');
    host.on('sample:news', (news) => host.send('sample:heard', news));
    void host.invoke('sample:here', word, isFirst).then((answer) => host.send('sample:heard', answer));
  });
export default run;
