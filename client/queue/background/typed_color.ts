import { HEX_COLOR } from "#client/ui/theme/color_math.ts";

/** Nothing while it is none yet. What is pasted may have blanks around it, and more behind it. */
export function colorOfTyping(text: string): string | undefined {
  const color = `#${text.trim().replace(/^#/, "").slice(0, 6)}`;
  return HEX_COLOR.test(color) ? color.toLowerCase() : undefined;
}
