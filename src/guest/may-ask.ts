/** What a page's own world asks for is looked at here, out of its reach, for what only the document knows. */
import { LOCK_POINTER, SHARE_SCREEN, type ShareWish, USE_MIDI } from '../shared/page-questions.ts';

type WithPolicy = Document & { featurePolicy: { allowsFeature(name: string): boolean } };

export function mayAsk(channel: string, question: unknown): boolean {
  const allows = (feature: string) => (document as WithPolicy).featurePolicy.allowsFeature(feature);
  if (channel === USE_MIDI) return allows('midi');
  if (channel === LOCK_POINTER) return navigator.userActivation.isActive;
  if (channel !== SHARE_SCREEN || !('start' in (question as ShareWish))) return true;
  return navigator.userActivation.isActive && allows('display-capture');
}
