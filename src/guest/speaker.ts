/**
 * Plays videos and music on the speaker that the user has chosen. The engine names no speakers to a page without a microphone, so the
 * main process allows it for as long as the document exists, and `hideSpeakers` hides their names from the page's own scripts.
 */
import { CHOSEN_SPEAKER } from '../shared/page-questions.ts';
import { players } from './players.ts';

/** Returns a function to call with each player that starts. */
export function followChosenSpeaker(): (player: HTMLMediaElement) => void {
  const given = new WeakMap<HTMLMediaElement, string>();
  let speaker: Promise<string> | null = null;

  const idOf = async (name: unknown) => {
    const devices = name ? await navigator.mediaDevices.enumerateDevices() : [];
    return devices.find(({ kind, label }) => kind === 'audiooutput' && label === name)?.deviceId ?? '';
  };
  const route = async (player: HTMLMediaElement) => {
    speaker ??= quibHost.invoke(CHOSEN_SPEAKER).then(idOf);
    const id = await speaker.catch(() => ''); // pages without TLS have no choice of speakers
    // A speaker chosen by the page itself takes precedence.
    if (player.sinkId === undefined || player.sinkId !== (given.get(player) ?? '') || player.sinkId === id) return;
    given.set(player, id);
    await player.setSinkId(id).catch(() => given.delete(player));
  };
  quibHost.on(CHOSEN_SPEAKER, (name) => {
    speaker = idOf(name);
    for (const player of players()) void route(player);
  });
  return (player) => void route(player);
}
