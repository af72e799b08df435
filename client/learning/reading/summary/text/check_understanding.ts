/* A summary says with a tag where its reader should stop and think. Each such place becomes a line of its own. */

const TAG = /<check_understanding\s*\/>/i;
const MARKER = /\[\[\[CHECK_UNDERSTANDING_MARKER_(\d+)\]\]\]/;

export interface MarkedSummary {
  markdownLinesWithMarkers: string[];
  /** What a marker closes: all since the one before it. */
  markerSectionTextById: Map<string, string>;
}

export type CheckUnderstandingSegment =
  { type: "markdown"; markdown: string } | { type: "check_understanding"; markerId: string };

const getCheckUnderstandingMarkerId = (n: number): string => `check-understanding-${n}`;

export function insertCheckUnderstandingMarkers(lines: readonly string[]): MarkedSummary {
  const markdownLinesWithMarkers: string[] = [];
  const markerSectionTextById = new Map<string, string>();
  let sinceMarker: string[] = [];
  for (const line of lines) {
    const pieces = line.split(new RegExp(TAG, "gi"));
    for (const [i, piece] of pieces.entries()) {
      if (pieces.length === 1 || piece.trim() !== "") {
        markdownLinesWithMarkers.push(piece);
        sinceMarker.push(piece);
      }
      if (i === pieces.length - 1) continue;
      const n = markerSectionTextById.size;
      markdownLinesWithMarkers.push(`[[[CHECK_UNDERSTANDING_MARKER_${n}]]]`);
      markerSectionTextById.set(getCheckUnderstandingMarkerId(n), sinceMarker.join("\n").trim());
      sinceMarker = [];
    }
  }
  return { markdownLinesWithMarkers, markerSectionTextById };
}

export function splitMarkdownAtCheckUnderstandingMarkers(markdown: string): CheckUnderstandingSegment[] {
  // Every second piece is the number of a marker.
  return markdown.split(MARKER).flatMap((piece, i): CheckUnderstandingSegment[] => {
    if (i % 2 === 1) return [{ type: "check_understanding", markerId: getCheckUnderstandingMarkerId(Number(piece)) }];
    return piece.trim() === "" ? [] : [{ type: "markdown", markdown: piece }];
  });
}

export function withoutCheckUnderstandingMarkers(markdown: string): string {
  return markdown.replace(new RegExp(MARKER, "g"), "").replace(new RegExp(TAG, "gi"), "");
}
