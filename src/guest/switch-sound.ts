import { standIn } from './stand-in.ts';

type Sound = { source: MediaStreamAudioSourceNode; out: GainNode; track: MediaStreamTrack };

/**
 * Lets pages that process a microphone's sound, for example to reduce noise, continue with another one. The engine binds a source node to
 * its track permanently, so whatever the page connects to its node is attached to one of our nodes, which receives the current track's
 * sound.
 */
export function followSound(
  current: (track: MediaStreamTrack) => MediaStreamTrack,
  recorded: Pick<WeakSet<MediaStreamTrack>, 'has'>,
) {
  const { AudioNode, GainNode, MediaStream, MediaStreamAudioSourceNode } = globalThis;
  const { connect, disconnect }: { connect(to: AudioNode): void; disconnect(): void } = AudioNode.prototype;
  const outs = new WeakMap<AudioNode, GainNode>();
  /** Prevents garbage collection: pages keep no references to their nodes and still expect sound. */
  const sounds = new Set<Sound>();

  const sourceOf = ({ context }: AudioNode, track: MediaStreamTrack, out: GainNode) => {
    const source = new MediaStreamAudioSourceNode(context as AudioContext, { mediaStream: new MediaStream([track]) });
    connect.call(source, out);
    return source;
  };
  const tidy = () => {
    for (const sound of sounds)
      if (sound.out.context.state === 'closed' || sound.track.readyState === 'ended') sounds.delete(sound);
  };
  const outOf = (node: AudioNode): AudioNode => {
    const known = outs.get(node);
    if (known || !(node instanceof MediaStreamAudioSourceNode)) return known ?? node;
    const [first] = node.mediaStream.getAudioTracks();
    if (!first || !recorded.has(first)) return node;
    const track = current(first);
    const out = new GainNode(node.context);
    tidy();
    sounds.add({ source: sourceOf(node, track, out), out, track });
    outs.set(node, out);
    return out;
  };

  return {
    watch() {
      for (const name of ['connect', 'disconnect'] as const)
        standIn(
          AudioNode.prototype as unknown as Record<string, (...given: unknown[]) => unknown>,
          name,
          (engine) =>
            function (...given) {
              return engine.apply(outOf(this as unknown as AudioNode), given);
            },
        );
    },
    /** Call this once `next` has replaced another track. */
    change(next: MediaStreamTrack) {
      for (const sound of sounds) {
        if (current(sound.track) !== next) continue;
        disconnect.call(sound.source);
        sound.source = sourceOf(sound.out, next, sound.out);
        sound.track = next;
      }
      tidy();
    },
  };
}
