import { GraphNodeKind } from "./graph_settings.ts";

/** In pixels: how large the dots are where neighbours have the usual room. */
const baseRadii: Record<GraphNodeKind, number> = {
  [GraphNodeKind.DOCUMENT]: 6.5,
  [GraphNodeKind.CONCEPT]: 3.2,
  [GraphNodeKind.TAG]: 6,
  [GraphNodeKind.TOP_LEVEL]: 3.2,
  [GraphNodeKind.HEADER]: 3.2,
  [GraphNodeKind.FLASHCARD]: 3,
  [GraphNodeKind.NORMAL]: 2.6,
};
const CENTER_RADIUS = 15;
const USUAL_ROOM = 70;

/** What more notes are linked with is a little larger. */
export function radiusOfVertex(kind: GraphNodeKind, edgeCount: number, isCenter: boolean): number {
  return isCenter ? CENTER_RADIUS : baseRadii[kind] + 0.4 * Math.min(5, Math.log2(1 + edgeCount));
}

/** What the radii are multiplied by. `room`: between neighbours, in pixels. */
export function scaleOfDots(room: number): number {
  return Math.min(1.5, Math.max(0.22, Math.sqrt(room / USUAL_ROOM)));
}

export interface LabelStyle {
  font: string;
  size: number;
  outlineWidth: number;
  isStrong: boolean;
}

const FAMILY = '"Inter Variable", system-ui, sans-serif';

/** Documents and tags stand out, and most of all the note that somebody came from or points at. */
export function styleGraphLabel(kind: GraphNodeKind, isHighlighted: boolean): LabelStyle {
  if (isHighlighted) return { font: `650 20px ${FAMILY}`, size: 20, outlineWidth: 5, isStrong: true };
  const isStrong = kind === GraphNodeKind.DOCUMENT || kind === GraphNodeKind.TAG;
  return { font: `${isStrong ? 600 : 400} 12px ${FAMILY}`, size: 12, outlineWidth: 3, isStrong };
}

const LONGEST_TITLE = 32;

export function shortenTitle(title: string): string {
  return title.length > LONGEST_TITLE ? `${title.slice(0, LONGEST_TITLE - 1).trimEnd()}…` : title;
}
