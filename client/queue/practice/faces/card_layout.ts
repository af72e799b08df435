import type { QueueContentMode } from "../../display_mode.ts";

/** The lengths that the views of a card and its style sheet agree on. */

export interface CardIndentation {
  /** "flat" below one line, "complex" below several. Nothing for a note that stands right in its document. */
  indentationRenderMode?: "flat" | "complex";
  numIndentLevels: number;
  perBullet: string;
}

export function queueFontScaleFor(width: number): "small" | "large" {
  return width < 640 ? "small" : "large";
}

/** A deep hierarchy takes smaller steps, so that there is room left for its last line. */
export function indentationStepFor(levels: number): string {
  const step = "var(--queue-beautiful-override-indentation-step, 16px)";
  return `min(${step}, calc(var(--beautiful-queue-max-total-indentation, 25vw) / ${Math.max(levels, 1)}))`;
}

/** In the redesigned content a card stands in its outline. In the older one only the lines above it are indented. */
export function cardIndentationFor(mode: QueueContentMode, numLinesAbove: number): CardIndentation | undefined {
  if (mode !== "beautiful") return undefined;
  const perBullet = indentationStepFor(numLinesAbove + 1);
  if (numLinesAbove === 0) return { numIndentLevels: 0, perBullet };
  if (numLinesAbove === 1) return { indentationRenderMode: "flat", numIndentLevels: 0, perBullet };
  return { indentationRenderMode: "complex", numIndentLevels: numLinesAbove, perBullet };
}

const BULLET_OFFSET = "calc(6px + var(--queue-beautiful-bullet-gap, 8.5px))";

/** How far question and answer stand in. */
export function answerAreaInlineOffset(indentation: CardIndentation | undefined): string {
  if (indentation?.indentationRenderMode !== "complex") return "0px";
  return `calc(${indentation.numIndentLevels} * ${indentation.perBullet} + ${BULLET_OFFSET})`;
}
