/** Where the pointer is in relation to the sidebar, even over areas that move the window and send the page no events. */
export type Box = { left: number; top: number; right: number; bottom: number };
export type CursorReply = { x: number; y: number; width: number; height: number };

export function leftIntoDragRegion(box: Box, clientX: number, clientY: number): boolean {
  return clientX >= box.left && clientX <= box.right && clientY >= box.top && clientY <= box.bottom;
}

/** The cursor in the page's own pixels. The reply uses screen units, which differ by zoom and display scale. */
export function toCssPoint(reply: unknown, innerWidth: number, innerHeight: number): { x: number; y: number } | null {
  const { x, y, width, height } = (reply ?? {}) as Partial<CursorReply>;
  if (typeof x !== 'number' || typeof y !== 'number' || typeof width !== 'number' || typeof height !== 'number')
    return null;
  if (!Number.isFinite(x) || !Number.isFinite(y) || !(width > 0) || !(height > 0)) return null;
  return { x: (x * innerWidth) / width, y: (y * innerHeight) / height };
}

export function holdsPanelOpen({
  boxes,
  x,
  y,
  viewport,
  margin,
}: {
  boxes: Box[];
  x: number;
  y: number;
  viewport: { width: number; height: number };
  margin: number;
}): boolean {
  if (x < 0 || y < 0 || x > viewport.width || y > viewport.height) return false;
  return boxes.some(({ left, top, right, bottom }) =>
    leftIntoDragRegion(
      { left: left - margin, top: top - margin, right: right + margin, bottom: bottom + margin },
      x,
      y,
    ),
  );
}
