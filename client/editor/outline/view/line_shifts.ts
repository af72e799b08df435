/** In pixels, from the top of the screen and from the beginning of lines at the first level. */
export interface PlacedLine {
  top: number;
  indent: number;
}

/**
 * How far lines go to the left so that the one at `readAt` has room. It keeps `margin`, which shows that it stands below another one.
 * Lines that stand together go together: beyond one that is less deep, none goes further than that.
 */
export function shiftsOfLines(lines: readonly PlacedLine[], readAt: number, margin: number): number[] {
  const found = lines.findIndex(({ top }) => top >= readAt);
  const next = found < 0 ? lines.length : found;
  const shifts: number[] = [];
  const wanted = shiftAt(lines[next - 1], lines[next], readAt, margin);
  for (let at = next, most = wanted; at < lines.length; at++) shifts[at] = most = Math.min(most, lines[at]!.indent);
  for (let at = next - 1, most = wanted; at >= 0; at--) shifts[at] = most = Math.min(most, lines[at]!.indent);
  return shifts;
}

/** Glides from what the line above needs to what the next one does, while that one comes to the place where it is read. */
function shiftAt(above: PlacedLine | undefined, next: PlacedLine | undefined, readAt: number, margin: number): number {
  const needOf = (line: PlacedLine) => Math.max(0, line.indent - margin);
  if (!above) return 0;
  if (!next) return needOf(above);
  const share = (readAt - above.top) / (next.top - above.top);
  return needOf(above) + Math.min(1, Math.max(0, share)) * (needOf(next) - needOf(above));
}
