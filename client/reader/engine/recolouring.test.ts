/*
 * Checks the choice of theme and the change of single colours by their values, without a canvas.
 */
import { expect, test } from "vitest";
import { getPdfThemeBackgroundColor, getPdfThemeName, getPdfTone } from "./pdf_theme.ts";
import { recoloured } from "./recolouring.ts";

test("a theme follows the application only when it was chosen to", () => {
  const cases = [
    ["dark", false, "Kessaro dark", "#232328"],
    ["sepia", true, "Kessaro sepia", "#FDF6E3"],
    ["kessaro", true, "Kessaro dark", "#232328"],
    ["kessaro", false, undefined, "#fff"],
    ["light", true, undefined, "#fff"],
    ["invert", true, undefined, "#fff"],
  ] as const;
  for (const [pdfTheme, darkMode, name, ground] of cases) {
    expect(getPdfThemeName({ pdfTheme, darkMode }), `${pdfTheme} ${darkMode}`).toBe(name);
    expect(getPdfThemeBackgroundColor({ pdfTheme, darkMode })).toBe(ground);
  }
});

test("paper becomes the ground, ink the letters, and two colours of a diagram stay two", () => {
  const dark = getPdfTone({ pdfTheme: "dark", darkMode: true })!;
  const css = (...colour: [number, number, number]) =>
    recoloured(colour, dark).map((part) => Math.round(part).toString(16));
  // White has a lightness of 1 and becomes the ground, black has 0 and becomes the ink.
  expect(css(255, 255, 255)).toEqual(["23", "23", "28"]);
  expect(css(0, 0, 0)).toEqual(["d8", "de", "e9"]);
  // This blue lies about 17 degrees from the only accent, within the 40 allowed, and becomes that
  // accent. The red and the green below are too far away and keep their hues.
  expect(css(0, 0, 238)).toEqual(["4c", "82", "ff"]);
  expect(css(200, 0, 0)).not.toEqual(css(0, 140, 0));
});
