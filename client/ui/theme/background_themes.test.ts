import { expect, test } from "vitest";
import {
  backgroundStyleVariables,
  backgroundThemes,
  darkVariantOf,
  isBackgroundChoice,
  type ThemeBackground,
  themeOfBackground,
} from "./background_themes.ts";
import { lookOnBackground } from "./look_on_background.ts";

const solid = (color: string): ThemeBackground => ({ type: "solid", colors: [color, color], angle: 180 });

test.each([
  ["#ffffff", "#181818"],
  ["#3d4f99", "#171d31"],
  ["#e48852", "#2e190d"],
])("%s becomes %s in the dark", (light, dark) => {
  expect(darkVariantOf(light)).toBe(dark);
});

test.each<[ThemeBackground, string | undefined]>([
  [{ type: "linear", colors: ["#3D4F99", "#25336A"], angle: 160.4 }, "indigo"],
  [{ type: "linear", colors: ["#3d4f99", "#25336a"], angle: 90 }, undefined],
  [{ type: "solid", colors: ["#F4F4FA", "#000000"], angle: 20 }, "gray"],
  [{ ...backgroundThemes.default.light, glow: { x: 49.1, y: 5.22, size: 62.57 } }, "default"],
  [{ ...backgroundThemes.default.light, glow: { x: 50, y: 5, size: 60 } }, undefined],
])("%j is the theme %s", (background, theme) => {
  expect(themeOfBackground(background, "light")).toBe(theme);
});

test("a gradient is painted, and goes on below the page with the colour at its foot", () => {
  expect(backgroundStyleVariables(backgroundThemes.default.light)).toEqual({
    "--beautiful-queue-page-background": "radial-gradient(62.57% 100.11% at 49.1% 5.22%, #ffffff 0%, #f0f4ff 100%)",
    "--beautiful-queue-bottom-safe-area-background": "#f0f4ff",
  });
  const atFoot = (angle: number) =>
    Object.values(backgroundStyleVariables({ type: "linear", colors: ["#000000", "#ffffff"], angle }))[1];
  expect([90, 91, 180, 269, 270, 360].map(atFoot)).toEqual([
    "#000000",
    "#ffffff",
    "#ffffff",
    "#ffffff",
    "#000000",
    "#000000",
  ]);
});

test("content is drawn light or dark by what it stands on, not by the theme alone", () => {
  const white = lookOnBackground({ isDarkMode: true, chosen: solid("#ffffff") });
  expect(white).toEqual({
    colorMode: "light",
    background: solid("#ffffff"),
    tint: { background: solid("#ffffff"), opacity: 0.12 },
  });
  const black = lookOnBackground({ isDarkMode: true, chosen: solid("#000000") });
  expect(black).toEqual({ colorMode: "dark", background: solid("#000000") });
  expect(lookOnBackground({ isDarkMode: false, chosen: backgroundThemes.indigo.light }).colorMode).toBe("dark");
  expect(lookOnBackground({ isDarkMode: false, chosen: backgroundThemes.mint.light }).colorMode).toBe("light");
});

test.each([
  [{ preset: "jade" }, true],
  [{ preset: "constructor" }, false],
  [{ custom: solid("#00FF00") }, true],
  [{ custom: solid("green") }, false],
  [{ custom: { ...solid("#00ff00"), angle: 361 } }, false],
  [{ custom: { ...solid("#00ff00"), glow: { x: 0, y: 0, size: 0 } } }, false],
  [null, false],
])("%j is a choice: %s", (value, isChoice) => {
  expect(isBackgroundChoice(value)).toBe(isChoice);
});
