import { eraseLine, renderLine } from "#client/editor/line/view/draw_line.ts";
import { addressOfFile } from "#client/model/files/stored_files.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { getColorToUse } from "../items/colours.ts";
import type { ArrowItem, DrawingItem, ShapeItem } from "../items/drawing_item.ts";
import { arrowPath, shapePath } from "../items/shape_paths.ts";

const SVG = "http://www.w3.org/2000/svg";
export const STICKY_NOTE_COLOUR = { light: "#fff1a8", dark: "#5b4d12" };

/** One item that is no stroke, as elements of the page, in workspace units. */
export class ItemView {
  readonly element = document.createElement("div");
  /** Where its text stands. An editor may be mounted there. */
  readonly text = document.createElement("div");
  /** While somebody writes in it, the text belongs to the editor. */
  isEditing = false;

  constructor(
    private item: DrawingItem,
    private readonly knowledgeBaseId: string,
    isDark: boolean,
  ) {
    this.element.dataset.drawingItemId = item._id;
    this.element.dataset.drawingItemType = item.type;
    this.draw(isDark);
  }

  update(item: DrawingItem, isDark: boolean): void {
    if (item === this.item) return;
    this.item = item;
    this.draw(isDark);
  }

  redraw(isDark: boolean): void {
    this.draw(isDark);
  }

  dispose(): void {
    eraseLine(this.text);
    this.element.remove();
  }

  private draw(isDark: boolean): void {
    const { item, element } = this;
    element.style.cssText =
      item.type === "arrow"
        ? `position:absolute;left:0;top:0;opacity:${item.opacity}`
        : `position:absolute;left:${item.x}px;top:${item.y}px;width:${item.width}px;height:${item.height}px;opacity:${item.opacity};transform:rotate(${item.rotation}rad)`;
    element.classList.toggle("drawing-cover", !!item.occlusionCard);
    if (item.type === "shape" && item.occlusionCard) element.querySelector(":scope > svg")?.remove();
    else if (item.type === "shape") {
      element.querySelector(":scope > svg")?.remove();
      element.prepend(drawShape(item, isDark));
      this.showText(item.text, 16);
    } else if (item.type === "arrow") element.replaceChildren(drawArrow(item, isDark));
    else if (item.type === "text" || item.type === "mindmap") {
      element.style.textAlign = item.textAlign ?? (item.type === "mindmap" ? "center" : "left");
      this.showText(item.text, item.fontSize);
    } else if (item.type === "image") {
      const image = element.querySelector("img") ?? document.createElement("img");
      const address = addressOfFile(item.url, this.knowledgeBaseId);
      if (image.src !== address) image.src = address;
      image.draggable = false;
      image.alt = "";
      image.style.cssText = "width:100%;height:100%";
      element.replaceChildren(image);
    }
  }

  /** The elements stay where they are: putting them in anew would take the caret out of them. */
  private showText(richText: RichText | undefined, fontSize: number): void {
    const { text, element } = this;
    text.classList.add("drawing-item-text", "linear-editor");
    text.style.setProperty("--line-font-size", `${fontSize}px`);
    text.style.setProperty("--zq-line-height", `${Math.round(fontSize * 1.4)}px`);
    if (!this.isEditing) renderLine(text, richText ?? []);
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
    ...(item.dashing === "dashed" && { "stroke-dasharray": `${item.thickness * 4} ${item.thickness * 3}` }),
    ...(item.dashing === "dotted" && {
      "stroke-dasharray": `0.01 ${item.thickness * 2.5}`,
      "stroke-linecap": "round",
    }),
  });
  return svgAround([path], "position:absolute;inset:0;width:100%;height:100%;overflow:visible");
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
  const parts = [line, heads].filter(Boolean).map((d) => svgElement("path", { d, ...look }));
  return svgAround(parts, "position:absolute;left:0;top:0;width:1px;height:1px;overflow:visible");
}

function svgAround(parts: readonly SVGElement[], style: string): SVGElement {
  const svg = svgElement("svg", { style });
  svg.append(...parts);
  return svg;
}

function svgElement(name: string, attributes: Record<string, string>): SVGElement {
  const element = document.createElementNS(SVG, name);
  for (const [attribute, value] of Object.entries(attributes)) element.setAttribute(attribute, value);
  return element;
}
