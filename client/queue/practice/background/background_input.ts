import { HEX_COLOR } from "#client/ui/theme/color_math.ts";
import type { HandlePlace } from "./background_controls.tsx";

/** Where the ends of a gradient stand in a square preview. Upwards is 0 degrees, to the right 90. */
const FROM_CENTRE = 38;

export function endOfGradient(angle: number, isStart: boolean): HandlePlace {
  const turned = ((angle + (isStart ? 180 : 0)) * Math.PI) / 180;
  return { x: 50 + FROM_CENTRE * Math.sin(turned), y: 50 - FROM_CENTRE * Math.cos(turned) };
}

/** Of the gradient one of whose ends is taken there. */
export function angleTo({ x, y }: HandlePlace, isStart: boolean): number {
  const degrees = (Math.atan2(x - 50, 50 - y) * 180) / Math.PI + (isStart ? 180 : 0);
  return Math.round((degrees + 360) % 360);
}

/** Nothing while it is none yet. What is pasted may have blanks around it, and more behind it. */
export function colorOfTyping(text: string): string | undefined {
  const color = `#${text.trim().replace(/^#/, "").slice(0, 6)}`;
  return HEX_COLOR.test(color) ? color.toLowerCase() : undefined;
}
