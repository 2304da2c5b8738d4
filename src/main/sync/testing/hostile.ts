/** Plays what can happen in any order, the same orders each time, and shows the shortest one that goes wrong. */
export type Step = { op: string; device: number; pick: number };
export type World = { ops: readonly string[]; devices: number; play(steps: readonly Step[]): string | undefined };

/** The shortest sequence that fails, and how. Empty if none does. */
export function firstLoss(world: World, runs: number): string {
  for (let seed = 1; seed <= runs; seed++) {
    const draw = dice(seed);
    const steps = Array.from({ length: 3 + draw(24) }, () => ({
      op: world.ops[draw(world.ops.length)]!,
      device: draw(world.devices),
      pick: draw(12),
    }));
    const why = world.play(steps);
    if (why) return `${why}: ${shortest(world, steps, why).map(tell).join(', ')}`;
  }
  return '';
}

function shortest(world: World, steps: Step[], why: string): Step[] {
  const left = steps.findIndex((_, index) => world.play(steps.toSpliced(index, 1)) === why);
  return left < 0 ? steps : shortest(world, steps.toSpliced(left, 1), why);
}

const tell = ({ op, device, pick }: Step) => `${'ABC'[device]} ${op} ${pick}`;

function dice(seed: number): (sides: number) => number {
  let state = seed;
  return (sides) => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed);
    return Math.floor((((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32) * sides);
  };
}
