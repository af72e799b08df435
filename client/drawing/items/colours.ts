/*
 * The colours of ink. An item keeps the number of its colour, not its shade: on a dark page each turns to its lighter twin.
 * Numbers are stored, so new colours go to the end.
 */

interface InkColour {
  name: string;
  light: string;
  dark: string;
}

export const inkColours: readonly InkColour[] = [
  { name: "Black", light: "#1b1b22", dark: "#ececf1" },
  { name: "Blue", light: "#2f5bea", dark: "#86a4ff" },
  { name: "Purple", light: "#8440e6", dark: "#bf94ff" },
  { name: "Red", light: "#d8173b", dark: "#ff7d92" },
  { name: "Orange", light: "#d96a00", dark: "#ffa24d" },
  { name: "Green", light: "#0a8f5b", dark: "#4fd39b" },
  { name: "Brown", light: "#8b4a2b", dark: "#d39a7a" },
  { name: "Pink", light: "#d4269a", dark: "#ff86cd" },
  { name: "Ochre", light: "#b98a00", dark: "#e8c04a" },
  { name: "Gray", light: "#787891", dark: "#a0a0b4" },
  { name: "Yellow marker", light: "#ffe873", dark: "#6a5a14" },
  { name: "Green marker", light: "#b8f2c8", dark: "#1f5a38" },
  { name: "Blue marker", light: "#bcdcff", dark: "#274a80" },
  { name: "Pink marker", light: "#ffc6e4", dark: "#7a2f5c" },
  { name: "Orange marker", light: "#ffd2a1", dark: "#7a4717" },
  { name: "Branch", light: "#9dbdfb", dark: "#3d5a94" },
];

export const PEN_COLOURS = [0, 1, 2, 3, 4, 5, 6, 7, 8, 9] as const;
export const MARKER_COLOURS = [10, 11, 12, 13, 14] as const;
/** The lines of mind maps are quieter than their words. */
export const BRANCH_COLOUR = 15;
export const CURRENT_COLOUR_SCHEME_VERSION = 2;

export const paperColour = (isDark: boolean): string => (isDark ? "#18181c" : "#ffffff");

const plainInk = new Set(["black", "#000", "#000000"]);

export function getColorToUse(color: string | number | undefined, isDark: boolean): string {
  const known = typeof color === "number" ? inkColours[color] : undefined;
  if (typeof color === "string" && !plainInk.has(color)) return color;
  const { light, dark } = known ?? inkColours[0]!;
  return isDark ? dark : light;
}
