/*
 * Builds an SVG as one string by joining the markup of each item in the order given, so later
 * items cover earlier ones. Arrows are written in workspace coordinates; all other items get a
 * group that moves and turns them, with content in their own coordinates inside. Words become
 * XHTML in a foreignObject, which leaves wrapping and alignment to the browser, and the options
 * travel down to that last step, where names are hidden and formulas set. Everything runs
 * synchronously, so typesetters for formulas have to be loaded beforehand; otherwise the formulas
 * fall back to the plain HTML of the rich text.
 */
import { addressOfFile } from "#client/model/files/stored_files.ts";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { baseSizeOf, getSVGPathForSquiggle } from "../ink/squiggle_path.ts";
import { labelPoint } from "../items/arrow_handles.ts";
import { getColorToUse, paperColour } from "../items/colours.ts";
import {
  type DrawingItem,
  isSeeThrough,
  isSquiggleItem,
  type SquiggleItem,
  type TextItem,
} from "../items/drawing_item.ts";
import { levelOf, type MindMapNode, mindMapNodes } from "../items/mind_map.ts";
import type { Box } from "../items/points.ts";
import { arrowPath, shapePath } from "../items/shape_paths.ts";
import { dashesOf, markerBlending } from "./draw_stroke.ts";
import { dashLookOf, STICKY_NOTE_COLOUR } from "./item_view.ts";
import { formulaToXhtml, isFormula } from "./svg_formulas.ts";

export interface SvgOptions {
  isDark: boolean;
  /** The address under which an image is shown there. */
  addressOf?(url: string): string;
  /** What one sees of a document that lies on the canvas. */
  documentOf?(zibId: string): EmbeddedDocument | undefined;
  /** Markup that lies behind all items. */
  behind?: string;
  /** The style sheets and fonts of formulas reach it. Else the browser draws them, less well. */
  hasFormulaStyles?: boolean;
  /** Texts that name these leave the names out. */
  hidesZib?(zibId: string): boolean;
  /** Of all mind maps, where the items are only a part of them. */
  nodes?: ReadonlyMap<string, MindMapNode>;
}

export interface EmbeddedDocument {
  title: RichText;
  lines: readonly { text: RichText; depth: number }[];
  /** Of a source: the address that holds its first page. */
  picture?: string;
}

/**
 * Items as the text of an SVG, from the back to the front: for lines, export and print, without a canvas. Drawings also come from web
 * pages and from other people's backups, with anything in place of a number: all values go through `attributes`.
 */
export function itemsToSvg(items: readonly DrawingItem[], box: Box, options: SvgOptions): string {
  // Worked out once for all items, since a node's level depends on the others in its map.
  const nodes = options.nodes ?? mindMapNodes(items);
  const content = items.map((item) => itemToSvg(item, { ...options, nodes })).join("");
  const sides = ["x", "y", "width", "height"] as const;
  // Each side is replaced on its own: x 10, y NaN, width 300 and height Infinity give the view box
  // "10 0 300 800".
  const [x, y, width, height] = sides.map((side) => (Number.isFinite(box[side]) ? box[side] : USUAL_BOX[side]));
  const size = attributes({ viewBox: `${x} ${y} ${width} ${height}`, width: width!, height: height! });
  // The markup for behind goes in as it stands, unescaped, so it must already be well-formed XML.
  return `<svg xmlns="http://www.w3.org/2000/svg" ${size}>${options.behind ?? ""}${content}</svg>`;
}

const USUAL_BOX: Box = { x: 0, y: 0, width: 800, height: 800 };

/** The most that the words on an arrow take, as on the canvas. */
const LABEL_SIZE = 240;
const FONT = "Inter Variable,Inter,system-ui,sans-serif";

function itemToSvg(item: DrawingItem, options: SvgOptions): string {
  const { isDark } = options;
  if (item.type === "arrow") {
    const { line, heads } = arrowPath(item);
    const look = attributes({
      d: line + heads,
      fill: "none",
      stroke: getColorToUse(item.color, isDark),
      "stroke-width": item.thickness,
      "stroke-linecap": "round",
      "stroke-linejoin": "round",
      opacity: item.opacity,
    });
    const { x, y } = labelPoint(item);
    // A square around the label point, in which the words are centred: a point at 150, 20 gives a
    // box that starts at 30, -100.
    const label = { x: x - LABEL_SIZE / 2, y: y - LABEL_SIZE / 2, width: LABEL_SIZE, height: LABEL_SIZE };
    // Hides the line behind the words. It goes on the inner div, which is only as large as the
    // words, not on the whole square.
    const ground = `background:${paperColour(isDark)};padding:1px 6px;border-radius:4px`;
    const words = wordsToSvg(item.text, label, { fontSize: 14, look: CENTRED, ground }, options);
    return `<path ${look}/>${words}`;
  }
  // SVG wants degrees where items hold radians, and the centre is in the item's own coordinates
  // because the translation stands before it: a quarter turn of a 100 by 40 item is "rotate(90 50
  // 20)".
  const turn = `rotate(${(item.rotation * 180) / Math.PI} ${item.width / 2} ${item.height / 2})`;
  const place = attributes({
    transform: `translate(${item.x} ${item.y})${item.rotation ? turn : ""}`,
    opacity: item.opacity,
  });
  return `<g ${place}>${contentOf(item, options)}</g>`;
}

function contentOf(item: DrawingItem, options: SvgOptions): string {
  const { isDark, addressOf = (url) => addressOfFile(url) } = options;
  if (isSquiggleItem(item)) return strokeToSvg(item, isDark);
  if (item.type === "shape") {
    // A cover replaces the whole shape: neither its outline nor its text is written.
    if (item.occlusionCard) {
      const cover = { width: item.width, height: item.height, rx: 4, fill: "rgb(0 71 214 / 0.2)", stroke: "#8fb4f5" };
      return `<rect ${attributes(cover)}/>`;
    }
    const isNote = item.shape === "stickynote";
    const look = attributes({
      d: shapePath(item),
      fill: isNote ? STICKY_NOTE_COLOUR[isDark ? "dark" : "light"] : "none",
      stroke: isNote ? "none" : getColorToUse(item.color, isDark),
      "stroke-width": item.thickness,
      "stroke-linejoin": "round",
      ...dashLookOf(item),
    });
    return `<path ${look}/>${textToSvg(item, 16, options)}`;
  }
  if (item.type === "image") {
    // Stretches the picture to fill the box, as the full width and height do on the canvas; SVG
    // would otherwise keep its proportions.
    return `<image ${attributes({ href: addressOf(item.url), width: item.width, height: item.height })} preserveAspectRatio="none"/>`;
  }
  if (item.type === "group") {
    const frame = attributes({ width: item.width, height: item.height, rx: 8, fill: "none", stroke: "#cacad9" });
    // Leaves 12 units free on either side: a group 300 wide has 276 for its title.
    const place = { x: 12, y: 5, width: item.width - 24, height: 24 };
    return `<rect ${frame}/>${wordsToSvg(item.text, place, { fontSize: 14, look: "font-weight:600" }, options)}`;
  }
  if (item.type === "document_embed") return documentToSvg(item, options);
  if (item.type === "mindmap") return nodeToSvg(item, options);
  // What remains is plain text; an item without text or font size is drawn as nothing.
  return "text" in item && "fontSize" in item ? textToSvg(item, item.fontSize, options) : "";
}

/** As on the canvas: its title, then its first page or its lines, as far as there is room. */
function documentToSvg(item: Extract<DrawingItem, { type: "document_embed" }>, options: SvgOptions): string {
  const { isDark } = options;
  const { width, height } = item;
  // Without documentOf, or when it knows no such document, an empty frame is drawn.
  const { title = [], lines = [], picture } = options.documentOf?.(item.zibId) ?? {};
  const ground = attributes({ width, height, rx: 8, fill: paperColour(isDark), stroke: "#cacad9" });
  const image = picture
    ? `<img ${attributes({ src: picture, style: "display:block;width:100%;margin-top:12px" })}/>`
    : "";
  const shown = item.collapsed ? [] : lines;
  const bullets = shown.map(({ text, depth }) => {
    // Nesting is shown by the left margin alone, 24px a level, so a line at depth 2 starts at
    // 48px. The divs are siblings, not nested lists.
    const style = `display:list-item;list-style:disc inside;margin:4px 0 0 ${24 * depth}px`;
    return `<div style="${style}">${toXhtml(text, options)}</div>`;
  });
  const style = [
    `width:${width}px;height:${height}px;box-sizing:border-box;overflow:hidden;padding:20px 16px 0 24px`,
    `font:15px/1.6 ${FONT};color:${getColorToUse(0, isDark)};overflow-wrap:anywhere`,
  ].join(";");
  const heading = `<div style="font-size:30px;line-height:38px;font-weight:650;margin-bottom:16px">${toXhtml(title, options)}</div>`;
  const content = `<div xmlns="http://www.w3.org/1999/xhtml" style="${escapeText(style)}">${heading}${image}${bullets.join("")}</div>`;
  return `<rect ${ground}/><foreignObject ${attributes({ width, height })}>${content}</foreignObject>`;
}

/** The root of a mind map, and the nodes beside it, as the canvas shows them. Those further out have no ground. */
const nodeLooks = [
  { rx: 16, light: { fill: "#0047d6", color: "#ffffff" }, dark: { fill: "#7fb0ff", color: "#0b1430" } },
  { rx: 8, light: { fill: "#eaf0ff", color: "#1b1b22" }, dark: { fill: "#1f2b4d", color: "#ececf1" } },
];

function nodeToSvg({ _id, text, fontSize, width, height }: TextItem, options: SvgOptions): string {
  const { isDark, nodes } = options;
  const node = nodes?.get(_id);
  const nodeLook = node && nodeLooks[levelOf(node)];
  // Taken both for nodes missing from the map and for levels beyond the two in nodeLooks, for
  // which the lookup gives undefined. Such words keep the default text colour.
  if (!nodeLook) return wordsToSvg(text, { width, height }, { fontSize, look: `${CENTRED};font-weight:500` }, options);
  const { fill, color } = nodeLook[isDark ? "dark" : "light"];
  const look = `${CENTRED};font-weight:600;color:${color}`;
  const ground = `<rect ${attributes({ width, height, rx: nodeLook.rx, fill })}/>`;
  return ground + wordsToSvg(text, { width, height }, { fontSize, look }, options);
}

function strokeToSvg(item: SquiggleItem, isDark: boolean): string {
  const color = getColorToUse(item.color, isDark);
  const blending = isSeeThrough(item.strokeType) ? ` style="mix-blend-mode:${markerBlending(isDark)}"` : "";
  // A stroke without a dashing counts as solid. Solid strokes are outlines that are filled, which
  // lets their width vary; dashes need a stroked line, so the branch below follows the points at
  // one width.
  if ((item.dashing ?? "solid") === "solid") {
    return `<path ${attributes({ d: getSVGPathForSquiggle(item), fill: color })}${blending}/>`;
  }
  const baseSize = baseSizeOf(item);
  const look = attributes({
    d: `M${item.p.map(([x, y]) => `${x} ${y}`).join("L")}`,
    fill: "none",
    stroke: color,
    "stroke-width": baseSize,
    "stroke-linecap": "round",
    "stroke-dasharray": dashesOf(item, baseSize).join(" "),
  });
  return `<path ${look}/>`;
}

const CENTRED = "height:100%;display:flex;align-items:center;justify-content:center;text-align:center";

type ItemWithText = Extract<DrawingItem, { type: "shape" | "text" | "mindmap" }>;

function textToSvg(item: ItemWithText, fontSize: number, options: SvgOptions): string {
  const isText = item.type === "text";
  // Only texts have an alignment of their own here; shapes centre their words both ways.
  const look = isText ? `text-align:${item.textAlign ?? "left"}` : CENTRED;
  // A text may be a line longer than its box once another font draws it.
  const size = { width: item.width, height: isText ? item.height * 2 : item.height };
  return wordsToSvg(item.text, size, { fontSize, look }, options);
}

function wordsToSvg(
  text: RichText | undefined,
  size: { x?: number; y?: number; width: number; height: number },
  { fontSize, look, ground = "" }: { fontSize: number; look: string; ground?: string },
  options: SvgOptions,
): string {
  // Blank text yields no markup at all, which for an arrow also means no ground over its line.
  if (!text || !richTextToString(text).trim()) return "";
  const style = [
    `font:${fontSize}px/1.4 ${FONT}`,
    `color:${getColorToUse(0, options.isDark)}`,
    "white-space:pre-wrap;overflow-wrap:anywhere",
    look,
  ].join(";");
  // The outer div fills the box and places the words; the inner one shrinks to them when centred,
  // so the ground fits closely.
  const words = `<div xmlns="http://www.w3.org/1999/xhtml" style="${escapeText(style)}"><div style="${ground}">${toXhtml(text, options)}</div></div>`;
  // Where x and y are left out, no attributes are written and SVG takes both as 0, the corner of
  // the item's group.
  return `<foreignObject ${attributes(size)}>${words}</foreignObject>`;
}

/** An SVG is read by stricter rules than a page. */
const toXhtml = (text: RichText, { hasFormulaStyles = false, hidesZib }: SvgOptions): string =>
  text
    .map(
      (item) =>
        (isFormula(item) && formulaToXhtml(item, hasFormulaStyles)) || RichTextStore.toHTML([item], { hidesZib }),
    )
    .join("")
    .replaceAll("<br>", "<br/>")
    .replace(/<img ([^>]*)>/g, "<img $1/>")
    .replace(/<audio.*?<\/audio>/g, "");

/**
 * Values are turned into text first, so a string that stands where a number belongs is escaped as
 * well. Names are written as they are and must come from code.
 */
export const attributes = (values: Record<string, string | number>): string =>
  Object.entries(values)
    .map(([name, value]) => `${name}="${escapeText(String(value))}"`)
    .join(" ");

const escapes: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };
/**
 * One pass over the text, so the ampersand of a fresh escape isn't escaped again. The double quote
 * is included because attribute values stand between double quotes.
 */
const escapeText = (text: string) => text.replace(/[&<>"]/g, (sign) => escapes[sign]!);
