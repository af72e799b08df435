/*
 * Holds the page backgrounds a user can pick and turns a choice into CSS. A choice is either the
 * id of a preset or a custom background. For a color mode it is resolved to one ThemeBackground,
 * taken as written or derived by darkening, and that becomes the values of two custom properties.
 * Comparison goes through a normalised text form, so a background can be traced back to the preset
 * that it looks like. Values from storage have to pass isBackgroundChoice first, since the other
 * functions rely on six-digit colours and known types.
 */
import { translate } from "#client/runtime/translate.ts";
import { isObjectLike } from "#client/runtime/values/records.ts";
import { Env } from "#libs/shared/env.ts";
import { fromOkLch, HEX_COLOR, toOkLch } from "./color_math.ts";

export type ColorMode = "light" | "dark";

/** In percent of the page. */
interface Glow {
  x: number;
  y: number;
  size: number;
}

/** What a page that stands for itself, such as practice, can be painted with. */
export interface ThemeBackground {
  type: "solid" | "linear" | "radial";
  /** A solid background has its one colour twice. */
  colors: readonly [string, string];
  /** In degrees. */
  angle: number;
  glow?: Glow;
}

/** In the order of every list of them. */
export const backgroundThemes = {
  default: {
    name: "Default",
    light: { type: "radial", colors: ["#ffffff", "#f0f4ff"], angle: 180 },
    dark: solid("#18181c"),
  },
  gray: { name: "Gray", light: solid("#f4f4fa"), dark: solid("#18181c") },
  black: { name: "Black", light: solid("#292936") },
  indigo: { name: "Indigo", light: linear("#3d4f99", "#25336a") },
  aubergine: { name: "Aubergine", light: linear("#5b2160", "#3b0f3f") },
  lagoon: { name: "Lagoon", light: linear("#2b7a99", "#1b5571") },
  jade: { name: "Jade", light: linear("#2d7d68", "#1b5a4a") },
  clementine: { name: "Clementine", light: linear("#e48852", "#bf5d3b") },
  mint: { name: "Mint", light: linear("#eef8f3", "#c8eadb") },
  blush: { name: "Blush", light: linear("#fdf1f3", "#f4ccd6") },
  lavender: { name: "Lavender", light: linear("#f3f0fd", "#d8cff7") },
} as const satisfies Record<string, { name: string; light: ThemeBackground; dark?: ThemeBackground }>;

export type BackgroundThemeId = keyof typeof backgroundThemes;
/** What the user has chosen, as it is stored. */
export type BackgroundChoice = { preset: BackgroundThemeId } | { custom: ThemeBackground };

/**
 * Evaluated once when the module loads; a phone begins with gray, everything else with default.
 */
export const defaultBackgroundChoice: BackgroundChoice = { preset: Env.mobile.mode.isPhone ? "gray" : "default" };

/**
 * Has to stay a function declaration, like linear below: the table above calls both while the
 * module loads, before these lines are reached.
 */
function solid(color: string): ThemeBackground {
  return { type: "solid", colors: [color, color], angle: 180 };
}

function linear(from: string, to: string): ThemeBackground {
  return { type: "linear", colors: [from, to], angle: 160 };
}

export function getThemeColorName(id: BackgroundThemeId): string {
  return translate(backgroundThemes[id].name);
}

export function backgroundOfTheme(id: BackgroundThemeId, mode: ColorMode): ThemeBackground {
  // The wider type is needed because most entries of the constant table have no dark key, and
  // reading it from their union would not compile.
  const theme: { light: ThemeBackground; dark?: ThemeBackground } = backgroundThemes[id];
  // Only default and gray bring a dark background of their own; for the others it is computed from
  // the light one.
  return mode === "light" ? theme.light : (theme.dark ?? darkened(theme.light));
}

export function backgroundOfChoice(choice: BackgroundChoice, mode: ColorMode): ThemeBackground {
  if ("preset" in choice) return backgroundOfTheme(choice.preset, mode);
  // A custom background is stored in its light form only, so its dark form is derived each time.
  return mode === "light" ? choice.custom : darkened(choice.custom);
}

export function backgroundsOfChoice(choice: BackgroundChoice): Record<ColorMode, ThemeBackground> {
  return { light: backgroundOfChoice(choice, "light"), dark: backgroundOfChoice(choice, "dark") };
}

/**
 * Type, angle and glow stay, so the dark form keeps the shape of the light one.
 */
function darkened(background: ThemeBackground): ThemeBackground {
  const [first, second] = background.colors;
  return { ...background, colors: [darkVariantOf(first), darkVariantOf(second)] };
}

/**
 * Keyed by the colour exactly as written, so the same colour in upper and lower case takes two
 * entries. Nothing is removed.
 */
const darkVariants = new Map<string, string>();

/** Dark enough for light text, and still recognisable. */
export function darkVariantOf(color: string): string {
  let dark = darkVariants.get(color);
  if (dark === undefined) {
    const { lightness, chroma, hue } = toOkLch(color);
    // The hue of a near gray is only rounding noise. Adding chroma, as is done for real colours,
    // would give it a random tint.
    const isGray = chroma < 0.01;
    // White, with lightness 1 and hardly any chroma, lands at 0.12 + 0.09 = 0.21, and black at
    // 0.12. A colour of lightness 0.5 and chroma 0.1 gets 0.12 + 0.045 + 0.06 = 0.225, and its
    // chroma is capped at 0.04.
    dark = fromOkLch({
      lightness: Math.min(0.24, 0.12 + 0.09 * lightness + (isGray ? 0 : 0.6 * chroma)),
      chroma: isGray ? chroma : Math.min(0.04, 0.5 * chroma + 0.01),
      hue,
    });
    darkVariants.set(color, dark);
  }
  return dark;
}

/** The form in which it is stored, and in which two that look the same are equal. */
export function normalizeBackground({ type, colors, angle, glow }: ThemeBackground): ThemeBackground {
  const [first, second] = colors.map((color) => color.toLowerCase());
  // Whatever has no effect for the type is levelled: the second colour of a solid, the angle of
  // anything but a linear one, the glow of anything but a radial one. Otherwise two backgrounds
  // that look the same could differ in a leftover field.
  return {
    type,
    colors: [first, type === "solid" ? first : second],
    angle: type === "linear" ? Math.round(angle) : 180,
    ...(type === "radial" && glow && { glow }),
  };
}

export function themeOfBackground(background: ThemeBackground, mode: ColorMode): BackgroundThemeId | undefined {
  const ids = Object.keys(backgroundThemes) as BackgroundThemeId[];
  // The first match in table order wins. In dark mode default and gray are both solid #18181c, so
  // that background is reported as default.
  return ids.find((id) => looksLike(backgroundOfTheme(id, mode), background));
}

export const DEFAULT_GLOW: Glow = { x: 49.1, y: 5.22, size: 62.57 };

function looksLike(one: ThemeBackground, other: ThemeBackground): boolean {
  return textOf(one) === textOf(other);
}

function textOf(background: ThemeBackground): string {
  // A missing glow counts as the default one, so a radial background that spells out the default
  // values equals one that leaves them out.
  const { type, colors, angle, glow = DEFAULT_GLOW } = normalizeBackground(background);
  return [type, ...colors, angle, ...(type === "radial" ? [glow.x, glow.y, glow.size] : [])].join(" ");
}

/** For the layer behind the page. A solid colour is painted by itself. */
export function backgroundStyleVariables(background: ThemeBackground): Record<`--${string}`, string> {
  return {
    "--beautiful-queue-page-background": imageOf(background),
    "--beautiful-queue-bottom-safe-area-background": colorAtBottom(background),
  };
}

function imageOf({ type, colors: [first, second], angle, glow = DEFAULT_GLOW }: ThemeBackground): string {
  if (type === "solid") return "none";
  if (type === "linear") return `linear-gradient(${angle}deg, ${first} 0%, ${second} 100%)`;
  const { x, y, size } = glow;
  // The ellipse is 1.6 times as high as wide, in percent of each side. The default size 62.57
  // gives 100.112, written as 100.11.
  const height = Number((size * 1.6).toFixed(2));
  return `radial-gradient(${size}% ${height}% at ${x}% ${y}%, ${first} 0%, ${second} 100%)`;
}

function colorAtBottom({ type, colors: [first, second], angle }: ThemeBackground): string {
  // A solid has the same colour twice, and a radial one ends in its second colour away from the
  // glow.
  if (type !== "linear") return second;
  // Brings any angle into 0 to below 360, negative ones too: -90 becomes 270.
  const turned = ((angle % 360) + 360) % 360;
  // In CSS 0deg points up and 180deg down, so between 90 and 270 the gradient ends at the bottom.
  // The presets' 160 gives the second colour; exactly 90 or 270 runs sideways and gives the first.
  return turned > 90 && turned < 270 ? second : first;
}

/** Tells whether a stored value is a choice; anything may stand in a synced setting. */
export function isBackgroundChoice(value: unknown): value is BackgroundChoice {
  // Exactly one key is allowed, so an object with both preset and custom is refused.
  if (!isObjectLike(value) || Object.keys(value).length !== 1) return false;
  if ("custom" in value) return isThemeBackground(value.custom);
  // An own key is required: "toString" would be found by a plain lookup through the prototype.
  return typeof value.preset === "string" && Object.hasOwn(backgroundThemes, value.preset);
}

function isThemeBackground(value: unknown): value is ThemeBackground {
  if (!isObjectLike(value)) return false;
  // Any further key ends up in rest and makes the value invalid.
  const { type, colors, angle, glow, ...rest } = value;
  const areColors =
    Array.isArray(colors) &&
    colors.length === 2 &&
    colors.every((each) => typeof each === "string" && HEX_COLOR.test(each));
  const isGlow =
    glow === undefined ||
    (isObjectLike(glow) && isWithin(glow.x, 0, 100) && isWithin(glow.y, 0, 100) && isWithin(glow.size, 1, 200));
  const isKnown = type === "solid" || type === "linear" || type === "radial";
  return isKnown && areColors && isWithin(angle, 0, 360) && isGlow && Object.keys(rest).length === 0;
}

function isWithin(value: unknown, least: number, most: number): boolean {
  // NaN fails both comparisons, so it is refused without a check of its own.
  return typeof value === "number" && value >= least && value <= most;
}
