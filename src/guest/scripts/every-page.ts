/**
 * Runs in every frame of every visited page, before the page's own scripts, in a world that the page cannot reach. The
 * windows' own pages have a shorter one (shell-window.ts).
 */
import { isOfExtension } from '../../shared/own-address.ts';
import type { PageScripts } from '../../shared/page-scripts.ts';
import { isTrustedOrigin } from '../../shared/settings.ts';
import { passOnMenuPresses, reportContextMenu } from '../context-menu.ts';
import { keepDoors } from '../door.ts';
import { followFilm } from '../film-place.ts';
import { startFind } from '../find.ts';
import { takeFocusAgain } from '../focus-again.ts';
import { hideName } from '../hidden-name.ts';
import { hideAds } from '../hide-ads.ts';
import { forEachDocument, installHost } from '../host.ts';
import { wakeInputMethod } from '../input-method.ts';
import { reportInput } from '../input.ts';
import { guardFrame, guardWork, tellEndOnce } from '../leave.ts';
import { keepOutside } from '../outside.ts';
import { reportPageState, reportPrinting } from '../page-state.ts';
import { watchLogins } from '../passwords/watch.ts';
import { obeyInFrame, tellPlayersApproached, watchPlayers } from '../players.ts';
import { keepClickedField } from '../pdf-field.ts';
import { followPdf } from '../pdf-place.ts';
import { printWithoutStrangers } from '../printing.ts';
import { noteRecordings } from '../recordings.ts';
import { report } from '../report.ts';
import { tellSavedPdf } from '../saved-pdf.ts';
import { keepListeners } from '../rewritten.ts';
import { followChosenSpeaker } from '../speaker.ts';
import { styleScrollbars } from '../scrollbars.ts';
import { suggestFromLists } from '../suggestions.ts';
import { keepStorage } from '../tab-storage.ts';
import { replaceTypedWords } from '../typed-word.ts';
import { noteFiles } from '../uploads.ts';
import { noteDrawing } from '../writing/drawn.ts';
import { listenToEars } from '../writing/ears.ts';
import { tellMade } from '../writing/made.ts';
import { noteWriting, tellWriting } from '../writing/written.ts';

const run: PageScripts['every-page'] = ({ trust, doors, shortcuts }) => {
  if ('quibConnect' in globalThis) return; // this run is late, and the main process has already started the script
  hideName();
  keepListeners();
  tellEndOnce();
  const voice = installHost();
  const isService = window.top === window && origin === new URL(trust.serviceOrigin).origin;
  if (shortcuts) passOnMenuPresses(); // elsewhere, pages have no menu but their own
  reportInput({ shortcuts, isService });
  reportContextMenu();
  replaceTypedWords();
  wakeInputMethod();
  forEachDocument(styleScrollbars);
  suggestFromLists();
  startFind();
  keepOutside();
  if (voice) keepDoors(doors, voice, () => isTrustedOrigin(origin, trust) || isOfExtension(origin));
  watchLogins();
  followPdf();
  followFilm();
  tellWriting();
  listenToEars();
  tellMade();
  noteDrawing();
  tellPlayersApproached();
  printWithoutStrangers();
  reportPrinting();
  noteRecordings();
  noteFiles();
  watchPlayers((plays) => report('quib:playing', plays), followChosenSpeaker());
  if (window.top !== window) {
    noteWriting(); // many editors are a document of their own, which the page's main document watches only from the first letter on
    keepClickedField();
    takeFocusAgain();
    obeyInFrame();
    if (location.protocol === 'chrome-extension:') tellSavedPdf();
    else guardFrame();
  }
  if (window.top === window) {
    reportPageState(new URL(trust.serviceOrigin).hostname);
    hideAds();
    guardWork();
    keepStorage();
  }
};
export default run;
