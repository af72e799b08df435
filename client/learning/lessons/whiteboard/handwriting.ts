import { loadTypesetter } from "#client/ui/formulas/typesetting.ts";
import type { BoardMotion } from "./board_motion.ts";
import { rectWithin } from "./rectangles.ts";

const MS_PER_CHARACTER = 45;
const SHORTEST_MS = 300;
const LONGEST_MS = 4000;

/** A line of the tutor's: words, of which those between ** are strong, and formulas between $. */
export function fillNote(note: HTMLElement, text: string): void {
  const pieces = text.split(/(\*\*|\$[^$]+\$|\s+)/u).filter((piece) => piece !== "");
  let isStrong = false;
  for (const piece of pieces) {
    if (piece === "**") {
      isStrong = !isStrong;
      continue;
    }
    if (/^\s+$/.test(piece)) {
      note.append(piece.includes("\n") ? document.createElement("br") : " ");
      continue;
    }
    const word = document.createElement("span");
    word.className = `interactive-learn-whiteboard-word${isStrong ? " font-bold" : ""}`;
    word.textContent = piece;
    note.append(word);
    const formula = /^\$([^$]+)\$$/.exec(piece)?.[1];
    if (formula) void showFormula(word, formula);
  }
}

async function showFormula(word: HTMLElement, source: string): Promise<void> {
  const result = (await loadTypesetter(source))(source, false);
  // Made by the typesetter, which takes nothing over as it stands.
  if ("html" in result) word.innerHTML = result.html;
}

/**
 * Writes a note as a hand does: line by line, from the left. It is one animation for all of it, which begins when the note before it is
 * written.
 */
export function writeNote(
  note: HTMLElement,
  motion: BoardMotion,
  before: Animation | undefined,
  fitWithinMs = LONGEST_MS,
): Animation | undefined {
  const keyframes = uncoveringKeyframes(note);
  if (!keyframes) return undefined;
  const length = note.textContent!.length;
  const duration = Math.max(SHORTEST_MS, Math.min(fitWithinMs, LONGEST_MS, length * MS_PER_CHARACTER));
  const animation = motion.animate(note, keyframes, {
    duration,
    delay: timeLeftOf(before, motion.heldAtMs),
    fill: "backwards",
  });
  if (!animation) return undefined;
  let frame = 0;
  // A font that comes late, or a narrower window, breaks its lines elsewhere.
  const resizes = new ResizeObserver(() => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => {
      const next = uncoveringKeyframes(note);
      if (next) (animation.effect as KeyframeEffect).setKeyframes(next);
    });
  });
  resizes.observe(note);
  const end = () => resizes.disconnect();
  animation.finished.then(end, end);
  return animation;
}

/** When the next one begins, which began to wait `heldAtMs` ago. */
function timeLeftOf(animation: Animation | undefined, heldAtMs = 0): number {
  if (!animation || animation.playState === "finished" || animation.playState === "idle") return 0;
  const left = Number(animation.effect!.getComputedTiming().endTime) - Number(animation.currentTime ?? 0);
  return Math.max(0, left + heldAtMs);
}

/** The lines above stay open while the present one is uncovered to its end. */
function uncoveringKeyframes(note: HTMLElement): Keyframe[] | undefined {
  const lines: { left: number; right: number; top: number; bottom: number }[] = [];
  for (const word of note.querySelectorAll(".interactive-learn-whiteboard-word")) {
    const { x, y, width, height } = rectWithin(note, word);
    const line = lines.at(-1);
    if (width === 0) continue;
    if (line && y < line.bottom - height / 2) {
      Object.assign(line, { right: Math.max(line.right, x + width), bottom: Math.max(line.bottom, y + height) });
    } else lines.push({ left: x, right: x + width, top: y, bottom: y + height });
  }
  const written = lines.reduce((sum, { left, right }) => sum + right - left, 0);
  if (written === 0) return undefined;
  const wide = note.offsetWidth + 20;
  const shape = (top: number, bottom: number, x: number) =>
    `polygon(-20px -20px, ${wide}px -20px, ${wide}px ${top}px, ${x}px ${top}px, ${x}px ${bottom}px, -20px ${bottom}px)`;
  let before = 0;
  return lines.flatMap(({ left, right, top, bottom }, i) => {
    const from = before / written;
    before += right - left;
    const [upper, lower] = [i === 0 ? -20 : top, bottom + 10];
    return [
      { offset: from, clipPath: shape(upper, lower, left) },
      { offset: Math.min(1, before / written), clipPath: shape(upper, lower, right + 8) },
    ];
  });
}
