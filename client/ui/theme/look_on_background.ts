/*
 * Decides whether content on a page background is drawn in light or dark mode, and what its panels
 * are painted with. A background that looks like a preset is judged by measured contrast, any
 * other by its average lightness together with the user's mode. Only the latter can give the
 * panels a tint.
 */
import { averageOfNumbers } from "#client/runtime/values/numbers.ts";
import { backgroundOfTheme, type ColorMode, type ThemeBackground, themeOfBackground } from "./background_themes.ts";
import { contrastOf, hslLightnessOf, luminanceOf, mixColors } from "./color_math.ts";

/** How what stands on a background is to be drawn. */
export interface LookOnBackground {
  colorMode: ColorMode;
  /** Of cards and panels. */
  background: ThemeBackground;
  /** A breath of the page's own background over that. */
  tint?: { background: ThemeBackground; opacity: number };
}

const DARK_TEXT = "#232329";
const LIGHT_TEXT = "#ffffff";
const WHITE: ThemeBackground = { type: "solid", colors: ["#ffffff", "#ffffff"], angle: 180 };

interface Page {
  isDarkMode: boolean;
  chosen: ThemeBackground;
}

export function lookOnBackground({ isDarkMode, chosen }: Page): LookOnBackground {
  const mode: ColorMode = isDarkMode ? "dark" : "light";
  const isCustom = themeOfBackground(chosen, mode) === undefined;
  const colors = colorsOf(chosen);
  const lightness = averageOfNumbers(colors.map(hslLightnessOf))!;
  const colorMode = isCustom ? modeOfCustom(mode, lightness) : contrastModeOf(chosen);
  const tintFrom = (reference: number) =>
    isCustom && { tint: { background: chosen, opacity: tintOpacity(lightness, reference) } };

  if (colorMode === "light") return { colorMode, background: WHITE, ...tintFrom(100) };
  const dark = backgroundOfTheme("default", "dark");
  const [darkest] = dark.colors;
  // A background no brighter than the default dark one serves as the panel itself, so no tint is
  // needed.
  if (colors.every((color) => luminanceOf(color) <= luminanceOf(darkest))) return { colorMode, background: chosen };
  return { colorMode, background: dark, ...tintFrom(hslLightnessOf(darkest)) };
}

/**
 * Between 30 and 70 the user's mode stands; only a background that clearly contradicts it turns it
 * round.
 */
function modeOfCustom(mode: ColorMode, lightness: number): ColorMode {
  if (mode === "dark") return lightness > 70 ? "light" : "dark";
  return lightness < 30 ? "dark" : "light";
}

/** The mode whose text can be read everywhere on the background. */
function contrastModeOf(background: ThemeBackground): ColorMode {
  const [first, second] = colorsOf(background);
  // Text that is readable at both ends of a gradient may still be weak in the middle, so three
  // points between are tested too.
  const between = second === undefined ? [] : [0.25, 0.5, 0.75].map((share) => mixColors(first, second, share));
  const grounds = [...colorsOf(background), ...between];
  const weakest = (text: string) => Math.min(...grounds.map((ground) => contrastOf(ground, text)));
  return weakest(LIGHT_TEXT) > weakest(DARK_TEXT) ? "dark" : "light";
}

function colorsOf({ type, colors }: ThemeBackground): readonly string[] {
  return type === "solid" ? colors.slice(0, 1) : colors;
}

/** Strongest where the background is like the panel anyway. */
function tintOpacity(lightness: number, reference: number): number {
  // The distance is 1 from middle lightness on. Against a white panel, lightness 100 gives an
  // opacity of 0.12, and 50 or less gives 0.04.
  const distance = Math.min(1, Math.abs(lightness - reference) / Math.abs(50 - reference));
  return 0.12 * (1 - (distance * 2) / 3);
}
