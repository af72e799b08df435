/*
 * Turns one canvas item into page elements and keeps them in step with it: a positioned outer div
 * that holds an SVG outline, a text div, an image or an embedded document, depending on the item's
 * type. Construction, a new item, a new theme and the start or end of editing all lead to the same
 * private draw, which works out position and content afresh from the stored item. The outer div
 * and the text div are made once per view, so an editor mounted in the text div outlives redraws.
 * The functions below the class build the SVG nodes for shapes and arrows.
 */
import { eraseLine, renderLine } from "#client/editor/line/view/draw_line.ts";
import { addressOfFile } from "#client/model/files/stored_files.ts";
import { bringImageFile } from "#client/model/files/stored_images.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { labelPoint } from "../items/arrow_handles.ts";
import { getColorToUse } from "../items/colours.ts";
import type { ArrowItem, DrawingItem, ShapeItem } from "../items/drawing_item.ts";
import { arrowPath, shapePath } from "../items/shape_paths.ts";
import { DocumentEmbed } from "./document_embed.ts";
import { dashesOf } from "./draw_stroke.ts";

const SVG = "http://www.w3.org/2000/svg";
export const STICKY_NOTE_COLOUR = { light: "#fff1a8", dark: "#5b4d12" };

/** One item that is no stroke, as elements of the page, in workspace units. */
export class ItemView {
  readonly element = document.createElement("div");
  /** Where its text stands. An editor may be mounted there. */
  readonly text = document.createElement("div");
  /** While somebody writes in it, the text belongs to the editor. */
  private editing = false;
  embed?: DocumentEmbed;

  constructor(
    private item: DrawingItem,
    private readonly knowledgeBaseId: string,
    private isDark: boolean,
  ) {
    this.element.dataset.drawingItemId = item._id;
    this.element.dataset.drawingItemType = item.type;
    this.draw();
  }

  update(item: DrawingItem, isDark: boolean): void {
    // Compared by identity, so a change has to arrive as a new object; an item altered in place
    // draws nothing. The theme is ignored here too when the item is the same, and a mere change of
    // theme goes through redraw.
    if (item === this.item) return;
    this.item = item;
    this.redraw(isDark);
  }

  redraw(isDark: boolean): void {
    this.isDark = isDark;
    this.draw();
  }

  set isEditing(isEditing: boolean) {
    // Must be set before draw, which reads it: when editing starts, an arrow without words gets
    // its text div, and when it ends, the stored text is rendered again.
    this.editing = isEditing;
    this.element.classList.toggle("is-edited", isEditing);
    this.draw();
  }

  dispose(): void {
    eraseLine(this.text);
    this.embed?.dispose();
    this.element.remove();
  }

  private draw(): void {
    const { item, element, isDark } = this;
    // Replaces the whole inline style, so whatever an earlier draw added, such as the text
    // alignment, has to be set again below. An arrow's points are workspace coordinates already,
    // hence its element sits at the origin without size or rotation.
    element.style.cssText =
      item.type === "arrow"
        ? `position:absolute;left:0;top:0;opacity:${item.opacity}`
        : `position:absolute;left:${item.x}px;top:${item.y}px;width:${item.width}px;height:${item.height}px;opacity:${item.opacity};transform:rotate(${item.rotation}rad)`;
    element.classList.toggle("drawing-cover", !!item.occlusionCard);
    switch (item.type) {
      case "shape":
        // Passing undefined also takes away an outline from an earlier draw, so a shape that has
        // become a cover loses it.
        this.showSvg(item.occlusionCard ? undefined : drawShape(item, isDark));
        if (!item.occlusionCard) this.showText(item.text, 16);
        break;
      case "arrow": {
        this.showSvg(drawArrow(item, isDark));
        const { x, y } = labelPoint(item);
        // The percentages refer to the label's own size and so centre it on the point: a label
        // 80px wide at x = 200 is shifted by 200 - 40 = 160px.
        this.text.style.translate = `calc(${x}px - 50%) calc(${y}px - 50%)`;
        // Most have none, and a mind map is full of them.
        if (this.editing || item.text?.length) this.showText(item.text, 14);
        else this.text.remove();
        break;
      }
      case "group":
        this.showText(item.text, 14);
        break;
      case "text":
      case "mindmap":
        element.style.textAlign = item.textAlign ?? (item.type === "mindmap" ? "center" : "left");
        this.showText(item.text, item.fontSize);
        break;
      case "image":
        this.showImage(item.url);
        break;
      case "document_embed":
        element.classList.toggle("is-collapsed", !!item.collapsed);
        // Made on the first draw only; later draws change just the class and leave the embedded
        // document as it is.
        this.embed ??= new DocumentEmbed(element, item.zibId, this.knowledgeBaseId);
    }
  }

  private showSvg(svg: SVGElement | undefined): void {
    // Only a direct child is removed; an svg deeper inside, for example within the text, stays.
    // The new one goes in front of the other children, so the text is painted over it.
    this.element.querySelector(":scope > svg")?.remove();
    if (svg) this.element.prepend(svg);
  }

  private showImage(url: string): void {
    const image = this.element.querySelector("img") ?? document.createElement("img");
    const address = addressOfFile(url, this.knowledgeBaseId);
    // Setting src starts loading again even for the same address, so a redraw must not do it
    // needlessly.
    if (image.src !== address) image.src = address;
    // As a property it replaces the handler of the draw before, so a failure is handled for the
    // current url and only once.
    image.onerror = () => void bringImageFile(image, url, this.knowledgeBaseId);
    image.draggable = false;
    image.alt = "";
    image.style.cssText = "width:100%;height:100%";
    this.element.replaceChildren(image);
  }

  /** The elements stay where they are: putting them in anew would take the caret out of them. */
  private showText(richText: RichText | undefined, fontSize: number): void {
    const { text, element } = this;
    text.classList.add("drawing-item-text", "linear-editor");
    text.classList.toggle("is-empty", !richText?.length);
    text.style.setProperty("--line-font-size", `${fontSize}px`);
    // Rounded to whole pixels: size 16 gives 22.4 and so 22px, size 14 gives 19.6 and so 20px.
    text.style.setProperty("--zq-line-height", `${Math.round(fontSize * 1.4)}px`);
    if (!this.editing) renderLine(text, richText ?? []);
    if (text.parentElement !== element) element.append(text);
  }
}

function drawShape(item: ShapeItem, isDark: boolean): SVGElement {
  const isNote = item.shape === "stickynote";
  const path = svgElement("path", {
    d: shapePath(item),
    fill: isNote ? STICKY_NOTE_COLOUR[isDark ? "dark" : "light"] : "none",
    stroke: isNote ? "none" : getColorToUse(item.color, isDark),
    "stroke-width": String(item.thickness),
    "stroke-linejoin": "round",
    ...dashLookOf(item),
  });
  // The path is in the item's own coordinates. Without visible overflow, the half of the stroke
  // that lies outside the box would be cut off.
  return svgAround([path], "position:absolute;inset:0;width:100%;height:100%;overflow:visible");
}

export function dashLookOf(item: ShapeItem): Record<string, string> {
  const dashes = dashesOf(item, item.thickness);
  // An undashed line gets no attributes at all, so callers can spread the result over their own;
  // dashes of 8 and 6 would become "8 6".
  return dashes.length > 0 ? { "stroke-dasharray": dashes.join(" "), "stroke-linecap": "round" } : {};
}

function drawArrow(item: ArrowItem, isDark: boolean): SVGElement {
  const { line, heads } = arrowPath(item);
  const look = {
    fill: "none",
    stroke: getColorToUse(item.color, isDark),
    "stroke-width": String(item.thickness),
    "stroke-linecap": "round",
    "stroke-linejoin": "round",
  };
  // An empty path text, as for an arrow without heads, makes no element.
  const parts = [line, heads].filter(Boolean).map((d) => svgElement("path", { d, ...look }));
  // One pixel at the origin is enough, since overflow lets the path show wherever its workspace
  // points lie.
  return svgAround(parts, "position:absolute;left:0;top:0;width:1px;height:1px;overflow:visible");
}

function svgAround(parts: readonly SVGElement[], style: string): SVGElement {
  const svg = svgElement("svg", { style });
  svg.append(...parts);
  return svg;
}

function svgElement(name: string, attributes: Record<string, string>): SVGElement {
  // The namespace is needed: createElement would make unknown HTML elements, which draw nothing.
  const element = document.createElementNS(SVG, name);
  for (const [attribute, value] of Object.entries(attributes)) element.setAttribute(attribute, value);
  return element;
}
