import createPurifier, { type DOMPurify } from "dompurify";
import { numberFigureParts } from "./figure_parts.ts";

/*
 * The only way for drawings that a model has written into the page. They may draw; they may not run anything, ask any host for
 * anything, or leave their place.
 */

export interface SvgFailure {
  reason: "invalid-xml" | "missing-svg-root";
  line?: number;
  column?: number;
}

export interface SafeSvgOptions {
  /** Gives each part an id in `data-v`, by which a tutor speaks of it. */
  hasNumberedParts?: boolean;
  onError?(failure: SvgFailure): void;
}

/** Stands at the beginning of all ids in cleaned markup, until the drawing is put into the page. */
const ID_PREFIX = "kessaro-drawing-0-";
const MOST_KEPT = 100;
const cleanedByMarkup = new Map<string, string | undefined>();
let drawings = 0;
let purifier: DOMPurify | undefined;

/**
 * Markup for one place of the page; nothing when it is no drawing. Each call has ids of its own: models name their gradients alike,
 * and one that is hidden takes the colours of all others with it.
 */
export function toSafeSvg(markup: string, options: SafeSvgOptions = {}): string | undefined {
  const key = `${options.hasNumberedParts ? 1 : 0}${markup}`;
  if (!cleanedByMarkup.has(key)) {
    if (cleanedByMarkup.size > MOST_KEPT) cleanedByMarkup.clear();
    cleanedByMarkup.set(key, clean(markup, options));
  }
  return cleanedByMarkup.get(key)?.replaceAll(ID_PREFIX, `kessaro-drawing-${++drawings}-`);
}

function clean(markup: string, { hasNumberedParts, onError }: SafeSvgOptions): string | undefined {
  const svg = parseSvg(markup, onError);
  if (!svg) return undefined;
  scrubSvgTree(svg);
  dropEndlessReferences(svg);
  for (const name of leavesPlace) {
    svg.removeAttribute(name);
    svg.style.removeProperty(name);
  }
  const [width, height] = ["width", "height"].map((name) => Number(svg.getAttribute(name)?.replace(/px$/, "")));
  // Else it is cut off where it is shown smaller.
  if (!svg.hasAttribute("viewBox") && width > 0 && height > 0) svg.setAttribute("viewBox", `0 0 ${width} ${height}`);
  if (hasNumberedParts) numberFigureParts(svg);
  const cleaned = sanitizeSvgMarkup(new XMLSerializer().serializeToString(svg));
  // Of a root with a name of its own nothing stays.
  return /^<svg[\s>]/.test(cleaned) ? cleaned : undefined;
}

/** With these on its root, a drawing paints over the page around it, and takes the presses that were meant for that. */
const leavesPlace = ["overflow", "transform", "filter"];

const MOST_COPIED = 20_000;

/** What a part takes from elsewhere in the drawing may do so in turn. That multiplies: a few lines of it hold up the window for good. */
function dropEndlessReferences(svg: SVGSVGElement): void {
  const byId = new Map<string, { parts: number; ids: string[] }>();
  const within = (root: Element) => {
    const parts = [root, ...root.querySelectorAll("*")];
    return { parts: parts.length, ids: parts.flatMap((part) => referencesOf(part).map(({ id }) => id)) };
  };
  const waiting = within(svg).ids;
  let copied = 0;
  for (let id = waiting.pop(); id && copied <= MOST_COPIED; id = waiting.pop()) {
    const original = svg.getElementById(id);
    if (!byId.has(id)) byId.set(id, original ? within(original) : { parts: 0, ids: [] });
    const { parts, ids } = byId.get(id)!;
    copied += parts;
    for (const next of ids) waiting.push(next);
  }
  if (copied <= MOST_COPIED) return;
  for (const part of svg.querySelectorAll("*")) for (const { name } of referencesOf(part)) part.removeAttribute(name);
}

const referencesOf = (part: Element) =>
  [...part.attributes].flatMap(({ name, value }) =>
    [...value.matchAll(/#(kessaro-drawing-0-[^)"'\s]+)/g)].map(([, id]) => ({ name, id: id! })),
  );

/** A strict reading, as an inert document. */
function parseSvg(markup: string, onError?: SafeSvgOptions["onError"]): SVGSVGElement | undefined {
  const parsed = new DOMParser().parseFromString(markup, "image/svg+xml");
  const error = parsed.querySelector("parsererror");
  const root = parsed.documentElement;
  if (!error && root instanceof SVGSVGElement) return root;
  const place = /(?:line\s*)?(\d+)(?::|.*?(?:at\s+)?column\s*)(\d+)/i.exec(error?.textContent ?? "");
  const [line, column] = place?.slice(1).map(Number) ?? [];
  onError?.({ reason: error ? "invalid-xml" : "missing-svg-root", ...(place && { line, column }) });
  return undefined;
}

const forbidden = [
  ...["style", "animate", "animateMotion", "animateTransform", "animateColor", "set", "discard"],
  ...["script", "foreignObject", "iframe", "object", "embed", "audio", "video", "canvas", "link", "meta", "base"],
  ...["handler", "listener", "feImage"],
];
const isForbidden = new Set(forbidden.map((name) => name.toLowerCase()));

/** Takes out what runs, loads, moves or names something outside of the drawing, and gives its ids a prefix. */
function scrubSvgTree(svg: SVGSVGElement): void {
  const nodes = svg.ownerDocument.createNodeIterator(
    svg,
    NodeFilter.SHOW_COMMENT | NodeFilter.SHOW_PROCESSING_INSTRUCTION,
  );
  for (let node = nodes.nextNode(); node; node = nodes.nextNode()) (node as ChildNode).remove();
  for (const element of [svg, ...svg.querySelectorAll("*")]) {
    if (isForbidden.has(element.localName.toLowerCase())) element.remove();
    else if (isUnknown(element)) element.replaceWith(...element.childNodes);
    else scrubAttributes(element);
  }
}

/** With a "sub" or "b" in its texts the drawing would end there for the page, and the rest stand beside it as words. */
const isUnknown = (element: Element) => !(element instanceof SVGElement) || element.constructor === SVGElement;

function scrubAttributes(element: Element): void {
  for (const { name, localName, value } of [...element.attributes]) {
    const kept = localName === "style" ? keptStyle(element) : keptValue(element, localName.toLowerCase(), value);
    if (kept === undefined) element.removeAttribute(name);
    else if (kept !== value) element.setAttribute(name, kept);
  }
}

/** Its classes would be those of the page: one of them covers the window. */
const refused = new Set(["class", "tabindex", "autofocus"]);

function keptValue(element: Element, name: string, value: string): string | undefined {
  if (refused.has(name) || name.startsWith("on") || value.includes("\\")) return undefined;
  if (name === "id") return ID_PREFIX + value;
  if (name === "aria-labelledby" || name === "aria-describedby") {
    return value.replace(/\S+/g, (id) => ID_PREFIX + id);
  }
  if (name !== "href") return withOwnUrls(value);
  // A press on it would lead the window elsewhere.
  if (element.localName === "a") return undefined;
  const address = value.trim();
  if (address.startsWith("#")) return `#${ID_PREFIX}${address.slice(1)}`;
  // A drawing within the address would come in unread.
  return /^(data:image\/(png|jpe?g|gif|webp|avif|bmp)[;,]|blob:)/i.test(address) ? value : undefined;
}

/** With references to parts of the drawing only, or nothing. */
function withOwnUrls(value: string): string | undefined {
  const isOutside = /url\((?!#)|(image-set|src)\(/i.test(value.replace(/["'\s]/g, ""));
  return isOutside
    ? undefined
    : value.replace(/url\(\s*["']?\s*#\s*([^"')\s]+)\s*["']?\s*\)/gi, `url(#${ID_PREFIX}$1)`);
}

const keptProperties =
  /^(fill|stroke|stop|opacity|font|text|letter|word|color|visibility|display|marker|clip|mask|filter|transform|dominant|alignment|baseline)/;

/** The browser reads it, so that no spelling hides what is meant. */
function keptStyle(element: Element): string | undefined {
  const { style } = element as SVGElement;
  const kept = [...style].flatMap((property) => {
    const value = withOwnUrls(style.getPropertyValue(property));
    const isKept = keptProperties.test(property) && value !== undefined;
    return isKept ? [`${property}: ${value}`] : [];
  });
  return kept.length > 0 ? kept.join("; ") : undefined;
}

/** The last step for drawings, also for those that the page itself has put together of cleaned ones. */
function sanitizeSvgMarkup(markup: string): string {
  if (!purifier) {
    purifier = createPurifier(window);
    // Pictures that the page has made are named so.
    purifier.addHook("uponSanitizeAttribute", (element, attribute) => {
      const isAddress = attribute.attrName === "href" || attribute.attrName === "xlink:href";
      const isImage = element.localName === "image" && element.namespaceURI === "http://www.w3.org/2000/svg";
      if (isAddress && isImage && /^\s*blob:/i.test(attribute.attrValue)) attribute.forceKeepAttr = true;
    });
  }
  return purifier.sanitize(markup, {
    USE_PROFILES: { svg: true, svgFilters: true },
    ADD_TAGS: ["use"],
    ADD_ATTR: ["href"],
    FORBID_TAGS: forbidden,
  });
}

/**
 * What a tutor sketches on the board, made ready for `toSafeSvg`: often the model forgets the namespace, or writes it as a page would have
 * it. Only shapes and texts stay.
 */
export function cleanSketchMarkup(markup: string): string {
  const trimmed = markup.trim();
  const hasNamespace = /^<svg[^>]*\sxmlns=/.test(trimmed);
  const named = hasNamespace ? trimmed : trimmed.replace(/^<svg(?=[\s>])/, '<svg xmlns="http://www.w3.org/2000/svg"');
  const strict = new DOMParser().parseFromString(named, "image/svg+xml");
  const parsed = strict.querySelector("parsererror") ? new DOMParser().parseFromString(named, "text/html") : strict;
  const svg = parsed.querySelector("svg");
  if (!svg) return trimmed;
  for (const each of svg.querySelectorAll("style, image, use, animate, animateTransform, set, filter, pattern")) {
    each.remove();
  }
  for (const element of [svg, ...svg.querySelectorAll("*")]) {
    for (const { name, value } of [...element.attributes]) {
      if (name === "style" || /url\((?!#)|javascript:|data:text/i.test(value)) element.removeAttribute(name);
    }
  }
  return new XMLSerializer().serializeToString(svg);
}
