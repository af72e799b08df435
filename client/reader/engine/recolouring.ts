import type { PdfTone } from "./pdf_theme.ts";

/*
 * A page in other colours: what is drawn with a colour is drawn with another, pictures stay as they are. A scanned page is one
 * picture, though, and is changed as a whole when it is done.
 */

type Rgb = readonly [number, number, number];
type Context = OffscreenCanvasRenderingContext2D;

/** From here on a colour is one, and no grey. */
const STRONG_CHROMA = 0.25;
const NEAR_HUE = 40;
/** So much of the page is covered by the picture of a scan. */
const SCAN_COVERS = 0.8;
const SAMPLE = 24;

export function recoloured([r, g, b]: Rgb, { background, foreground, accents }: PdfTone): Rgb {
  const [ground, ink] = [toRgb(background), toRgb(foreground)];
  const light = lightOf([r, g, b]);
  if (chromaOf([r, g, b]) < STRONG_CHROMA) return mix(ink, ground, light);
  const hue = hueOf([r, g, b]);
  const nearest = accents.map(toRgb).sort((x, y) => turn(hueOf(x), hue) - turn(hueOf(y), hue))[0]!;
  if (turn(hueOf(nearest), hue) <= NEAR_HUE) return nearest;
  // The lines of a diagram have to stay apart: it keeps its hue, and is only brought nearer to the ink.
  return mix([r, g, b], ink, 0.35);
}

/** The colours of one picture of a page, while it is being drawn. */
export class Recolouring {
  private readonly originals = new Map<string, string>();
  private readonly changed = new Map<string, string>();
  private isScan = false;

  constructor(
    private readonly tone: PdfTone,
    private readonly size: { width: number; height: number; pageArea: number },
    /** Masks are drawn in shades that are no colours. */
    private readonly isDrawingMask: () => boolean,
  ) {}

  /** Scratch canvases of the library need it too. */
  applyTo(context: Context): void {
    for (const name of ["fillStyle", "strokeStyle"] as const) {
      const native = Object.getOwnPropertyDescriptor(OffscreenCanvasRenderingContext2D.prototype, name)!;
      Object.defineProperty(context, name, {
        configurable: true,
        // The library copies the styles of one context to another.
        get: () => {
          const style = native.get!.call(context);
          return this.originals.get(style) ?? style;
        },
        set: (style) => {
          // In this way the library fills what a mask leaves open.
          const isOfMask = this.isDrawingMask() || context.globalCompositeOperation === "destination-atop";
          native.set!.call(context, typeof style === "string" && !isOfMask ? this.change(style) : style);
        },
      });
    }
    for (const name of ["createLinearGradient", "createRadialGradient"] as const) {
      const create = context[name] as (...args: number[]) => CanvasGradient;
      context[name] = (...args: number[]) => {
        const gradient = create.apply(context, args);
        const isOfMask = this.isDrawingMask();
        gradient.addColorStop = (offset, colour) =>
          CanvasGradient.prototype.addColorStop.call(gradient, offset, isOfMask ? colour : this.change(colour));
        return gradient;
      };
    }
    const drawImage = context.drawImage as (...args: unknown[]) => void;
    context.drawImage = (...args: unknown[]) => {
      drawImage.apply(context, args);
      if (args.length === 9) this.notePicture(context, args[0] as CanvasImageSource, args as number[]);
    };
  }

  finish(context: Context): void {
    if (!this.isScan) return;
    const [ground, ink] = [toRgb(this.tone.background), toRgb(this.tone.foreground)];
    const isDark = lightOf(ground) < lightOf(ink);
    const [low, high] = isDark ? [ground, ink] : [ink, ground];
    const fill = (operation: GlobalCompositeOperation, colour: Rgb) => {
      context.globalCompositeOperation = operation;
      context.fillStyle = toCss(colour);
      context.fillRect(0, 0, this.size.width, this.size.height);
    };
    context.save();
    context.setTransform(1, 0, 0, 1, 0, 0);
    if (isDark) fill("difference", [255, 255, 255]);
    fill("multiply", [high[0] - low[0], high[1] - low[1], high[2] - low[2]]);
    fill("lighter", low);
    context.restore();
  }

  private change(style: string): string {
    if (this.isScan) return style;
    const known = this.changed.get(style);
    if (known) return known;
    const colour = readColour(style);
    if (!colour) return style;
    const css = toCss(recoloured(colour, this.tone));
    this.changed.set(style, css);
    this.originals.set(css, style);
    return css;
  }

  /** Whatever lies below such a picture is hidden, so what follows can keep its colours until all of them are changed. */
  private notePicture(context: Context, picture: CanvasImageSource, [, , , , , , , width, height]: number[]): void {
    const { canvas } = context;
    if (this.isScan || canvas.width !== this.size.width || canvas.height !== this.size.height) return;
    const { a, b, c, d } = context.getTransform();
    const area = Math.abs((a * d - b * c) * width! * height!);
    if (area >= SCAN_COVERS * this.size.pageArea) this.isScan = isPaper(picture);
  }
}

/**
 * Whether the edges of a finished page show something else than the ground that was drawn first. In a dark tone also whether most of
 * it came out light: then it was dark, but for a strip at its edge.
 */
export function hasOwnGround(context: Context, { background, foreground }: PdfTone): boolean {
  const { height } = context.canvas;
  const [ground, ink] = [toRgb(background), toRgb(foreground)];
  const isOther = (colour: Rgb) => Math.hypot(...colour.map((part, i) => part - ground[i]!)) > 60;
  const edges = [2, height - 3].flatMap((y) => coloursOfRow(context, y));
  if (edges.filter(isOther).length > 0.8 * edges.length) return true;
  if (lightOf(ground) > lightOf(ink)) return false;
  const all = [0.1, 0.3, 0.5, 0.7, 0.9].flatMap((part) => coloursOfRow(context, part * height));
  return all.filter((colour) => lightOf(colour) > 0.5).length > 0.6 * all.length;
}

/** Some of them. */
function coloursOfRow(context: Context, y: number): Rgb[] {
  const { width } = context.canvas;
  const { data } = context.getImageData(0, Math.max(0, Math.floor(y)), width, 1);
  const colours: Rgb[] = [];
  for (let i = 0; i < data.length; i += 4 * Math.ceil(width / SAMPLE)) {
    colours.push([data[i]!, data[i + 1]!, data[i + 2]!]);
  }
  return colours;
}

/** Light, without colours, and all there: neither a photo nor a stencil. */
function isPaper(picture: CanvasImageSource): boolean {
  const sample = new OffscreenCanvas(SAMPLE, SAMPLE).getContext("2d", { willReadFrequently: true })!;
  sample.drawImage(picture, 0, 0, SAMPLE, SAMPLE);
  const { data } = sample.getImageData(0, 0, SAMPLE, SAMPLE);
  let papers = 0;
  for (let i = 0; i < data.length; i += 4) {
    const colour: Rgb = [data[i]!, data[i + 1]!, data[i + 2]!];
    if (data[i + 3]! > 250 && lightOf(colour) > 0.7 && chromaOf(colour) < STRONG_CHROMA) papers++;
  }
  return papers > 0.6 * SAMPLE * SAMPLE;
}

function readColour(style: string): Rgb | undefined {
  return /^#[0-9a-f]{6}$/i.test(style) ? toRgb(style) : undefined;
}

function toRgb(hex: string): Rgb {
  const value = Number.parseInt(hex.slice(1), 16);
  return [value >> 16, (value >> 8) & 255, value & 255];
}

const toCss = (colour: Rgb) => `#${colour.map((part) => Math.round(part).toString(16).padStart(2, "0")).join("")}`;

const lightOf = ([r, g, b]: Rgb) => (0.2126 * r + 0.7152 * g + 0.0722 * b) / 255;

const chromaOf = (colour: Rgb) => (Math.max(...colour) - Math.min(...colour)) / 255;

/** In degrees. */
function hueOf([r, g, b]: Rgb): number {
  return (Math.atan2(Math.sqrt(3) * (g - b), 2 * r - g - b) * 180) / Math.PI;
}

function turn(from: number, to: number): number {
  const difference = Math.abs(from - to) % 360;
  return Math.min(difference, 360 - difference);
}

function mix(from: Rgb, to: Rgb, share: number): Rgb {
  return [0, 1, 2].map((i) => from[i]! + (to[i]! - from[i]!) * share) as unknown as Rgb;
}
