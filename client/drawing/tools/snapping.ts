import type { Box, Point } from "../items/points.ts";

/** A line that shows with what a moved box is aligned, or that the gaps on both of its sides are equal. */
export interface SnapGuide {
  type: "alignment" | "gap";
  axis: Axis;
  /** On its own axis for an alignment, on the other one for a gap. */
  position: number;
  start: number;
  end: number;
  /** Along it: the edges that line up, or the gaps with their middles. */
  marks: readonly number[];
}

export type Axis = "x" | "y";
const SAME = 0.001;

const startOf = (box: Box, axis: Axis) => box[axis];
const sizeOf = (box: Box, axis: Axis) => (axis === "x" ? box.width : box.height);
const endOf = (box: Box, axis: Axis) => startOf(box, axis) + sizeOf(box, axis);
const valuesOf = (box: Box, axis: Axis) => [
  startOf(box, axis),
  startOf(box, axis) + sizeOf(box, axis) / 2,
  endOf(box, axis),
];
const across = (axis: Axis): Axis => (axis === "x" ? "y" : "x");
const overlaps = (a: Box, b: Box, axis: Axis) => startOf(a, axis) < endOf(b, axis) && startOf(b, axis) < endOf(a, axis);

/** How far to move a box so that it lines up with others or stands in the middle between two, and what shows that. */
export function snapBox(box: Box, others: readonly Box[], distance: number): { by: Point; guides: SnapGuide[] } {
  const by = { x: 0, y: 0 };
  for (const axis of ["x", "y"] as const) {
    const aligned = bestDelta(valuesOf(box, axis), others, axis, distance);
    const centred = centringDelta(box, others, axis, distance);
    by[axis] = aligned ?? centred ?? 0;
  }
  const snapped = { ...box, x: box.x + by.x, y: box.y + by.y };
  const guides = (["x", "y"] as const).flatMap((axis) => [
    ...alignmentGuides(snapped, others, axis, valuesOf(snapped, axis)),
    ...gapGuides(snapped, others, axis),
  ]);
  return { by, guides };
}

/** How far to move an edge so that it lines up with others. */
export const snapEdge = (value: number, others: readonly Box[], axis: Axis, distance: number): number | undefined =>
  bestDelta([value], others, axis, distance);

/** The smallest way to a value of another box; of equal ways the one with the most matches. */
function bestDelta(
  values: readonly number[],
  others: readonly Box[],
  axis: Axis,
  distance: number,
): number | undefined {
  const groups = new Map<number, { delta: number; matches: number }>();
  for (const other of others) {
    for (const value of values) {
      for (const target of valuesOf(other, axis)) {
        const delta = target - value;
        if (Math.abs(delta) > distance) continue;
        const key = Math.round(delta / SAME);
        const group = groups.get(key);
        if (group) group.matches++;
        else groups.set(key, { delta, matches: 1 });
      }
    }
  }
  let best: { delta: number; matches: number } | undefined;
  for (const group of groups.values()) {
    const difference = best ? Math.abs(group.delta) - Math.abs(best.delta) : -1;
    if (difference < -SAME || (Math.abs(difference) <= SAME && group.matches > (best?.matches ?? 0))) best = group;
  }
  return best?.delta;
}

function centringDelta(box: Box, others: readonly Box[], axis: Axis, distance: number): number | undefined {
  const beside = others.filter((other) => overlaps(box, other, across(axis)));
  const ends = beside.map((other) => endOf(other, axis)).filter((end) => end <= startOf(box, axis) + distance);
  const starts = beside.map((other) => startOf(other, axis)).filter((start) => start >= endOf(box, axis) - distance);
  if (ends.length === 0 || starts.length === 0) return undefined;
  const before = Math.max(...ends);
  const gap = Math.min(...starts) - before;
  const delta = before + (gap - sizeOf(box, axis)) / 2 - startOf(box, axis);
  return gap >= sizeOf(box, axis) && Math.abs(delta) <= distance ? delta : undefined;
}

/** `values`: those of the box that may have lined up. */
export function alignmentGuides(box: Box, others: readonly Box[], axis: Axis, values: readonly number[]): SnapGuide[] {
  const other = across(axis);
  const guides = new Map<number, SnapGuide>();
  for (const each of others) {
    for (const position of valuesOf(each, axis)) {
      if (!values.some((value) => Math.abs(value - position) <= SAME)) continue;
      const key = Math.round(position / SAME);
      const known = guides.get(key);
      const [start, end] = [
        Math.min(known?.start ?? startOf(box, other), startOf(each, other)),
        Math.max(known?.end ?? endOf(box, other), endOf(each, other)),
      ];
      const edges = [box, each].flatMap((aligned) => [startOf(aligned, other), endOf(aligned, other)]);
      const marks = [...new Set([...(known?.marks ?? []), ...edges])];
      guides.set(key, { type: "alignment", axis, position, start, end, marks });
    }
  }
  return [...guides.values()];
}

function gapGuides(box: Box, others: readonly Box[], axis: Axis): SnapGuide[] {
  const beside = others.filter((other) => overlaps(box, other, across(axis)));
  const before = Math.max(
    ...beside.map((other) => endOf(other, axis)).filter((end) => end <= startOf(box, axis) + SAME),
  );
  const after = Math.min(
    ...beside.map((other) => startOf(other, axis)).filter((start) => start >= endOf(box, axis) - SAME),
  );
  const [gapBefore, gapAfter] = [startOf(box, axis) - before, after - endOf(box, axis)];
  if (!Number.isFinite(before) || !Number.isFinite(after) || gapBefore <= SAME) return [];
  if (Math.abs(gapBefore - gapAfter) > SAME) return [];
  const position = startOf(box, across(axis)) + sizeOf(box, across(axis)) / 2;
  const [start, end] = [startOf(box, axis), endOf(box, axis)];
  const marks = [before, before + gapBefore / 2, start, end, after - gapAfter / 2, after];
  return [{ type: "gap", axis, position, start: before, end: after, marks }];
}
