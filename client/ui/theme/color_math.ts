/** Three channels from 0 to 1. */
type Rgb = [red: number, green: number, blue: number];

/** A colour by how light it is, how strong, and its hue in radians. */
interface OkLch {
  lightness: number;
  chroma: number;
  hue: number;
}

/** Colours are written as "#" and six hexadecimal digits. */
export const HEX_COLOR = /^#[0-9a-f]{6}$/i;

/**
 * Reads the digit pairs at 1, 3 and 5, past the "#". "#ff8000" gives 1, about 0.502 and 0. The
 * input must match HEX_COLOR, or the channels become NaN.
 */
function channelsOf(color: string): Rgb {
  return [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16) / 255) as Rgb;
}

function fromChannels(channels: Rgb): string {
  const digits = channels.map((part) => {
    // Clamping comes first, so a part slightly outside 0 to 1 cannot yield a minus sign or a third
    // digit. 0.5 becomes 128, written "80".
    const byte = Math.floor(Math.min(1, Math.max(0, part)) * 255 + 0.5);
    return byte.toString(16).padStart(2, "0");
  });
  return `#${digits.join("")}`;
}

const toLinear = (part: number) => (part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4);
/**
 * A slightly negative part takes the straight branch; the power of a negative number would be NaN.
 */
const toEncoded = (part: number) => (part <= 0.0031308 ? part * 12.92 : 1.055 * part ** (1 / 2.4) - 0.055);

/** How bright it looks, from 0 to 1, as contrasts are measured. */
export function luminanceOf(color: string): number {
  const [red, green, blue] = channelsOf(color).map(toLinear);
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

/**
 * The order of the arguments does not matter. Equal colours give 1, black and white 1.05 / 0.05 =
 * 21.
 */
export function contrastOf(one: string, other: string): number {
  const [darker, lighter] = [luminanceOf(one), luminanceOf(other)].sort((a, b) => a - b);
  return (lighter + 0.05) / (darker + 0.05);
}

/** The middle between the strongest and the weakest channel, from 0 to 100. */
export function hslLightnessOf(color: string): number {
  const channels = channelsOf(color);
  return ((Math.max(...channels) + Math.min(...channels)) / 2) * 100;
}

/**
 * A share of 0 gives the first colour and 1 the second. The mix is made on the encoded channels,
 * so black and white at 0.5 give #808080.
 */
export function mixColors(one: string, other: string, share: number): string {
  const to = channelsOf(other);
  return fromChannels(channelsOf(one).map((part, i) => part + (to[i] - part) * share) as Rgb);
}

/**
 * The hue lies between -π and π, and means nothing where the chroma is close to 0.
 */
export function toOkLch(color: string): OkLch {
  const [r, g, b] = channelsOf(color).map(toLinear);
  const l = Math.cbrt(0.4122214708 * r + 0.5363325363 * g + 0.0514459929 * b);
  const m = Math.cbrt(0.2119034982 * r + 0.6806995451 * g + 0.1073969566 * b);
  const s = Math.cbrt(0.0883024619 * r + 0.2817188376 * g + 0.6299787005 * b);
  const greenRed = 1.9779984951 * l - 2.428592205 * m + 0.4505937099 * s;
  const blueYellow = 0.0259040371 * l + 0.7827717662 * m - 0.808675766 * s;
  return {
    lightness: 0.2104542553 * l + 0.793617785 * m - 0.0040720468 * s,
    chroma: Math.hypot(greenRed, blueYellow),
    hue: Math.atan2(blueYellow, greenRed),
  };
}

/**
 * The matrices are rounded, so even white can come out a hair beyond 1. Without this tolerance
 * such colours would be weakened for nothing.
 */
const ROUNDING = 0.001;

/** A colour that no screen can show loses strength until one can. */
export function fromOkLch({ lightness, chroma, hue }: OkLch): string {
  let linear = linearOf(lightness, chroma, hue);
  // Lightness and hue stay as they are while the chroma shrinks. After 24 rounds about 2% of it is
  // left, and fromChannels clamps what still lies outside.
  for (let i = 0; i < 24 && linear.some((part) => part < -ROUNDING || part > 1 + ROUNDING); i++) {
    chroma *= 0.85;
    linear = linearOf(lightness, chroma, hue);
  }
  return fromChannels(linear.map(toEncoded) as Rgb);
}

/**
 * Undoes toOkLch up to the linear channels: the cubes here answer the cube roots there.
 */
function linearOf(lightness: number, chroma: number, hue: number): Rgb {
  const [a, b] = [chroma * Math.cos(hue), chroma * Math.sin(hue)];
  const l = (lightness + 0.3963377774 * a + 0.2158037573 * b) ** 3;
  const m = (lightness - 0.1055613458 * a - 0.0638541728 * b) ** 3;
  const s = (lightness - 0.0894841775 * a - 1.291485548 * b) ** 3;
  return [
    4.0767416621 * l - 3.3077115913 * m + 0.2309699292 * s,
    -1.2684380046 * l + 2.6097574011 * m - 0.3413193965 * s,
    -0.0041960863 * l - 0.7034186147 * m + 1.707614701 * s,
  ];
}
