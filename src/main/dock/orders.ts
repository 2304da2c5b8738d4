/**
 * Assigns sort keys, so that a list whose members have the given keys sorts in its current order. The longest run that is already in
 * order keeps its keys; items that were moved get keys between those of their neighbors. Null if nothing has to change.
 */
export function spreadOrders(orders: number[]): number[] | null {
  if (orders.every((order, position) => position === 0 || orders[position - 1]! < order)) return null;
  const kept = longestIncreasing(orders);
  const spread = [...orders];
  for (let from = 0; from < orders.length; from++) {
    if (kept.has(from)) continue;
    let to = from;
    while (to < orders.length && !kept.has(to)) to++;
    const before = from > 0 ? spread[from - 1]! : to < orders.length ? orders[to]! - (to - from) - 1 : -1;
    const step = to < orders.length ? (orders[to]! - before) / (to - from + 1) : 1;
    if (step < 1e-6) return orders.map((_, position) => position); // no space left between two keys
    for (let position = from; position < to; position++) spread[position] = before + step * (position - from + 1);
    from = to;
  }
  return spread;
}

/** The positions of a longest strictly increasing subsequence. */
function longestIncreasing(values: number[]): Set<number> {
  const ends: number[] = []; // for each length, the position of the smallest last value
  const previous: number[] = [];
  values.forEach((value, position) => {
    let low = 0;
    let high = ends.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (values[ends[middle]!]! < value) low = middle + 1;
      else high = middle;
    }
    previous[position] = ends[low - 1] ?? -1;
    ends[low] = position;
  });
  const positions = new Set<number>();
  for (let position = ends.at(-1) ?? -1; position >= 0; position = previous[position]!) positions.add(position);
  return positions;
}
