import { baseSizeOf } from "../ink/squiggle_path.ts";
import { type DrawingItem, isSquiggleItem } from "../items/drawing_item.ts";
import { type Box, clamp, DCWorkspaceFrameRect, type Point, roundCoordinate, turnAbout } from "../items/points.ts";
import { arrowBetween, arrowEnds } from "../items/shape_paths.ts";

/** Which part of a box is held: a corner, or the middle of an edge. -1 is left or top, 1 right or bottom. */
export interface BoxHandle {
  x: -1 | 0 | 1;
  y: -1 | 0 | 1;
}

const LEAST_SIZE = 2;

const rounded = ({ x, y, width, height }: Box): Box => ({
  x: roundCoordinate(x),
  y: roundCoordinate(y),
  width: roundCoordinate(width),
  height: roundCoordinate(height),
});

export function movedItem<Item extends DrawingItem>(item: Item, { x, y }: Point): Item {
  return { ...item, x: roundCoordinate(item.x + x), y: roundCoordinate(item.y + y) };
}

/** Turns it about a point that may lie outside of it. */
export function turnedItem<Item extends DrawingItem>(item: Item, about: Point, angle: number): Item {
  if (item.type === "arrow") {
    const { tail, head } = arrowEnds(item);
    const [from, to] = [turnAbout(tail, about, angle), turnAbout(head, about, angle)];
    return { ...item, ...arrowBetween(from, to, item.thickness) };
  }
  const center = DCWorkspaceFrameRect.fromDrawingItem(item).getCenterPoint();
  const moved = turnAbout(center, about, angle);
  return { ...movedItem(item, { x: moved.x - center.x, y: moved.y - center.y }), rotation: item.rotation + angle };
}

/** The box that a handle at `pointer` makes of it. What lies opposite stays where it is on the page, also in a turned box. */
export function resizedBox(
  box: DCWorkspaceFrameRect,
  handle: BoxHandle,
  pointer: Point,
  keepsRatio: boolean,
): DCWorkspaceFrameRect {
  const center = box.getCenterPoint();
  const { x, y } = turnAbout(pointer, center, -box.rotation);
  const anchor = { x: center.x - (handle.x * box.width) / 2, y: center.y - (handle.y * box.height) / 2 };
  let width = handle.x === 0 ? box.width : Math.max(LEAST_SIZE, (x - anchor.x) * handle.x);
  let height = handle.y === 0 ? box.height : Math.max(LEAST_SIZE, (y - anchor.y) * handle.y);
  if (keepsRatio && handle.x !== 0 && handle.y !== 0 && box.width > 0 && box.height > 0) {
    const scale = Math.max(width / box.width, height / box.height);
    [width, height] = [box.width * scale, box.height * scale];
  }
  const newCenter = { x: anchor.x + (handle.x * width) / 2, y: anchor.y + (handle.y * height) / 2 };
  const onPage = turnAbout(newCenter, center, box.rotation);
  return new DCWorkspaceFrameRect(onPage.x - width / 2, onPage.y - height / 2, width, height, box.rotation);
}

/** The item as it lies in a box that has become another one. */
export function resizedItem<Item extends DrawingItem>(
  item: Item,
  from: DCWorkspaceFrameRect,
  to: DCWorkspaceFrameRect,
): Item {
  const [across, down] = [to.width / Math.max(from.width, 1e-6), to.height / Math.max(from.height, 1e-6)];
  const [oldCenter, newCenter] = [from.getCenterPoint(), to.getCenterPoint()];
  const place = (point: Point): Point => {
    const { x, y } = turnAbout(point, oldCenter, -from.rotation);
    const scaled = { x: newCenter.x + (x - oldCenter.x) * across, y: newCenter.y + (y - oldCenter.y) * down };
    return turnAbout(scaled, newCenter, to.rotation);
  };
  if (item.type === "arrow") {
    const { tail, head } = arrowEnds(item);
    return { ...item, ...arrowBetween(place(tail), place(head), item.thickness) };
  }
  const rect = DCWorkspaceFrameRect.fromDrawingItem(item);
  const center = place(rect.getCenterPoint());
  // Its own sides lie at an angle to those of the box.
  const [cos, sin] = [Math.cos(item.rotation - from.rotation), Math.sin(item.rotation - from.rotation)];
  const width = item.width * Math.hypot(cos * across, sin * down);
  const height = item.height * Math.hypot(sin * across, cos * down);
  const box = rounded({ x: center.x - width / 2, y: center.y - height / 2, width, height });
  if (isSquiggleItem(item)) return { ...item, ...box, p: scaledPoints(item, box), hasResizedThickness: true };
  if (item.type === "text" || item.type === "mindmap") {
    return { ...item, ...box, fontSize: roundCoordinate(clamp(item.fontSize * down, 4, 400)) };
  }
  return { ...item, ...box };
}

/** The ink keeps its width, so only what lies between its edges is stretched. */
function scaledPoints(item: Extract<DrawingItem, { p: unknown }>, { width, height }: Box) {
  const margin = baseSizeOf(item) / 2;
  const scale = (after: number, before: number) =>
    Math.max(0, after - 2 * margin) / Math.max(before - 2 * margin, 1e-6);
  const [across, down] = [scale(width, item.width), scale(height, item.height)];
  return item.p.map(
    ([x, y, pressure]) =>
      [
        roundCoordinate(margin + (x - margin) * across),
        roundCoordinate(margin + (y - margin) * down),
        pressure,
      ] as const,
  );
}
