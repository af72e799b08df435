/*
 * Builds what a slide's board shows: each action becomes an element in a column, a change to an
 * SVG part, or a mark in a layer laid over the column. DrawnSlide calls apply for one action after
 * the other and revealRest at the end, and it makes a new board on the same root to go back. Items
 * get an id when they are added, and marks, highlights and rectangles find them again by it.
 * Elements are put in their finished state and animations merely run over them, so drawing without
 * animation leads to the same board. The slide's figure is placed by the first action that needs
 * it, with its parts hidden until they are revealed.
 */
import type { WhiteboardAction } from "#client/records/lessons/whiteboard_script.ts";
import { translate } from "#client/runtime/translate.ts";
import { markDarkGround } from "#client/ui/safe_svg/figure_parts.ts";
import { cleanSketchMarkup, toSafeSvg } from "#client/ui/safe_svg/safe_svg.ts";
import { BoardMotion } from "./board_motion.ts";
import {
  drawn,
  drawStroke,
  hideFigureParts,
  partOf,
  prepareFigureForDrawing,
  revealFigureParts,
  revealRestOfFigure,
} from "./figure_drawing.ts";
import { isLabelMentioned } from "./figure_labels.ts";
import { fillNote, writeNote } from "./handwriting.ts";
import { joined, type Rect, rectWithin } from "./rectangles.ts";

type ItemKind = "note" | "figure" | "sketch" | "picture";

/**
 * What listItems tells of an item. The id is one that annotate, highlight and getRect can look up,
 * whether it belongs to a whole item or to a label within the figure.
 */
export interface WhiteboardItemSummary {
  id: string;
  kind: ItemKind | "figure-part";
  text: string;
}

/**
 * The title serves three ends: it is the heading, it names the figure in listItems, and a note
 * that merely repeats it is dropped.
 */
export interface WhiteboardOptions {
  title: string;
  /** The slide's main figure. */
  figureSvg?: string;
  /** Its lines waver, as if somebody drew them again and again. */
  isSketchy?: boolean;
  /** A picture of the source, as an address. */
  loadPicture?(name: string): Promise<string | undefined>;
}

const LONGEST_SUMMARY = 120;
/**
 * This is the time for each shape of a sketch, not for the sketch as a whole: its shapes are drawn
 * side by side.
 */
const SKETCH_MS = 2500;
const sketchWidths: Record<string, number> = { small: 240, medium: 420, large: 680 };

/**
 * These paths are drawn in a box of 100 by 100, which annotate stretches over the item. The
 * highlighter is a filled shape at 45% opacity, so that the text below it stays readable.
 */
const mark = { d: "M0 8 L100 4 L100 96 L0 92 Z", fill: "#fde047", "fill-opacity": "0.45" };
const line = { fill: "none", stroke: "var(--content-accent)", "stroke-width": "3", "stroke-linecap": "round" };
const annotations: Record<string, Record<string, string>> = {
  mark,
  circle: {
    ...line,
    d: "M62 4 C 92 4, 100 30, 99 52 C 98 82, 70 97, 46 96 C 18 95, 1 78, 2 50 C 3 22, 24 5, 52 3 C 60 2, 68 4, 74 7",
  },
  underline: { ...line, d: "M0 60 C 30 40, 60 80, 100 50" },
};

/**
 * The board of one slide: notes, sketches and figures in a column, in the order in which the tutor adds them, and marks over them. It
 * is drawn without React: most of it moves.
 */
export class LessonWhiteboard {
  readonly motion: BoardMotion;
  /**
   * Parts hidden by an action. A part that is not drawn yet has opacity 0 just the same, so
   * without this set revealRest could not tell the two apart and would uncover both.
   */
  readonly hiddenIds = new Set<string>();
  private readonly flow = document.createElement("div");
  private readonly marks = document.createElement("div");
  private figureHost?: HTMLElement;
  /**
   * The animation of the latest note that had something to write. The next note takes its delay
   * from what is left of it, so two notes are not written at once.
   */
  private writing?: Animation;
  /**
   * The newest item of the column. Marks and parts added to the figure do not change it.
   */
  private lastItem?: HTMLElement;
  private count = 0;

  constructor(
    private readonly root: HTMLElement,
    private readonly options: WhiteboardOptions,
  ) {
    this.motion = new BoardMotion(root);
    this.flow.className = "flex flex-col items-start gap-5";
    this.marks.className = "pointer-events-none absolute inset-0";
    // This throws out what an earlier board left in the same root. The marks come after the column
    // so that they lie on top of it.
    root.replaceChildren(this.flow, this.marks);
  }

  /**
   * `fitWithinMs`: after so long the next note is to be written. Answers false for a picture that the source lacks, or a mark on
   * nothing.
   */
  async apply(action: WhiteboardAction, animate = true, fitWithinMs?: number): Promise<boolean> {
    // A single id is treated as a list of one, but a given list of ids wins over it.
    const { type, id, ids = id ? [id] : [], style = "" } = action;
    const motion = animate ? this.motion : undefined;
    if (type === "hide") for (const each of ids) this.hiddenIds.add(each);
    if (type === "show") for (const each of ids) this.hiddenIds.delete(each);
    if (type === "write") this.write(action, animate, fitWithinMs);
    else if (type === "figure") this.placeFigure();
    else if (type === "sketch") this.sketch(action, animate);
    else if (type === "add") return this.addToFigure(action, motion);
    else if (type === "picture") return this.picture(action.name ?? "");
    else if (type === "annotate") return this.annotate(id ?? "", style, animate);
    else if (type === "highlight") for (const each of ids) this.highlight(each, animate);
    else if (type === "mention") this.mention(action.text ?? "", animate);
    else if (type === "hide" || type === "show") {
      for (const each of ids) {
        // Each id is looked up by itself, since one may lie in the figure and the next in a
        // sketch. The name "figure" stands for the whole, so no part has to bear it.
        const host = each === "figure" ? this.placeFigure() : this.findSvgHost(each);
        if (host && type === "show") revealFigureParts(host, [each], motion);
        else if (host) hideFigureParts(host, [each]);
      }
    }
    // This is also the answer when a highlight, show or hide found nothing. A sketch that cannot
    // be drawn throws, which rejects the promise.
    return true;
  }

  /** What the tutor has not come to: at the end of a slide all of its figure is there. */
  revealRest(animate: boolean): void {
    // A figure that no action has asked for is placed here, at the end of the column.
    const figure = this.options.figureSvg ? this.placeFigure() : undefined;
    for (const host of [figure, ...this.flow.querySelectorAll("[data-whiteboard-item=sketch]")]) {
      // Once the figure as a whole is hidden, none of its parts are revealed either. Sketches are
      // still gone through.
      if (!host || (host === figure && this.hiddenIds.has("figure"))) continue;
      revealRestOfFigure(host, this.hiddenIds, animate ? this.motion : undefined);
    }
  }

  listItems(): WhiteboardItemSummary[] {
    // Labels count only in the slide's own figure; a sketch is one item with all of its text.
    // Marks lie outside the column and are not listed.
    const items = this.flow.querySelectorAll("[data-whiteboard-id], [data-video-main] text[data-v]");
    return [...items].map((item) => ({
      id: item.getAttribute("data-whiteboard-id") ?? item.getAttribute("data-v") ?? "",
      kind: (item.getAttribute("data-whiteboard-item") as ItemKind | null) ?? "figure-part",
      text: (item.getAttribute("data-whiteboard-label") ?? item.textContent ?? "")
        .replace(/\s+/g, " ")
        .trim()
        .slice(0, LONGEST_SUMMARY),
    }));
  }

  /** What should stay in view with a new item: all of the column, and what was drawn last with the notes below it. */
  getLastBlockRects(): Rect[] {
    const items = [...this.flow.children];
    const isNote = (item: Element) => item.getAttribute("data-whiteboard-item") === "note";
    const lastOther = items.findLastIndex((item) => !isNote(item));
    // With a title, a figure and two notes, lastOther is 1: the answer is the whole column, then
    // the figure with both notes. With notes alone it is -1 and only the column remains; when the
    // figure comes first, both starts are 0 and the set keeps one. An empty board gives an empty
    // list, as the filter spares reduce an empty array, on which it would throw.
    return [...new Set([0, lastOther])]
      .filter((from) => from >= 0 && from < items.length)
      .map((from) =>
        items
          .slice(from)
          .map((item) => rectWithin(this.root, item))
          .reduce(joined),
      );
  }

  getRect(id: string): Rect | undefined {
    const element = this.find(id) ?? this.findPart(id);
    return element ? rectWithin(this.root, element) : undefined;
  }

  getLastItemRect(): Rect | undefined {
    return this.lastItem && rectWithin(this.root, this.lastItem);
  }

  private write({ id, text = "", style }: WhiteboardAction, animate: boolean, fitWithinMs?: number): void {
    // The title itself must pass, or the heading would never be written.
    const isTitle = style === "title";
    // The board has its title already.
    if (!isTitle && loosely(text) === loosely(this.options.title)) return;
    const note = document.createElement(isTitle ? "h2" : "p");
    note.className = `interactive-learn-whiteboard-note${isTitle ? " interactive-learn-whiteboard-title" : ""}`;
    fillNote(note, text);
    this.addItem(note, "note", id ?? this.nextId("n"));
    // A note without any visible width yields no animation. The one before it is then kept, so
    // that the next note still waits for it.
    if (animate) this.writing = writeNote(note, this.motion, this.writing, fitWithinMs) ?? this.writing;
  }

  private sketch(
    { id, markup = "", size = "medium", durationMs = SKETCH_MS }: WhiteboardAction,
    animate: boolean,
  ): void {
    const svg = toSafeSvg(cleanSketchMarkup(markup), { hasNumberedParts: true });
    if (!svg) {
      // Thrown before anything is added, so a failed sketch leaves no empty item behind.
      throw new Error(notDrawable());
    }
    const host = document.createElement("div");
    host.className = "interactive-learn-whiteboard-drawing";
    // An unknown size counts as medium, 420 pixels.
    host.style.width = `${sketchWidths[size] ?? sketchWidths.medium}px`;
    host.innerHTML = svg;
    this.addItem(host, "sketch", id ?? this.nextId("sketch"));
    markDarkGround(host);
    if (!animate) return;
    for (const shape of host.querySelectorAll<SVGGeometryElement>(drawn)) drawStroke(shape, this.motion, durationMs);
  }

  /** Another part of the slide's own figure, in the places of that. */
  private addToFigure({ id, markup = "" }: WhiteboardAction, motion: BoardMotion | undefined): boolean {
    const figure = this.placeFigure()?.querySelector("svg");
    if (!figure) return false;
    // Loose shapes are wrapped, because the check wants one svg element. The wrapper is taken off
    // again below, so that the shapes use the coordinates of the figure.
    const svg = toSafeSvg(cleanSketchMarkup(/^\s*<svg[\s>]/.test(markup) ? markup : `<svg>${markup}</svg>`));
    if (!svg) throw new Error(notDrawable());
    const part = document.createElementNS("http://www.w3.org/2000/svg", "g");
    part.innerHTML = svg;
    part.replaceChildren(...part.firstElementChild!.childNodes);
    // With this attribute later actions can show, hide, mark or highlight the new part like those
    // the figure came with.
    part.setAttribute("data-v", id ?? this.nextId("part"));
    figure.append(part);
    if (motion) for (const shape of part.querySelectorAll<SVGGeometryElement>(drawn)) drawStroke(shape, motion);
    return true;
  }

  private async picture(name: string): Promise<boolean> {
    const address = await this.options.loadPicture?.(name);
    if (!address) return false;
    const image = new Image();
    image.alt = name;
    image.src = address;
    image.className = "max-w-full rounded-md border";
    // Waits until the image is decoded, so that it has its size when it enters the column. If
    // decoding fails this rejects and nothing is added.
    await image.decode();
    this.addItem(image, "picture", this.nextId("picture"), name);
    return true;
  }

  private annotate(id: string, style: string, animate: boolean): boolean {
    const rect = this.getRect(id);
    if (!rect) return false;
    const svg = document.createElementNS("http://www.w3.org/2000/svg", "svg");
    // The mark is stretched to the item without keeping its proportions. The vector effect below
    // keeps the line equally thick all the same.
    const attributes = { viewBox: "0 0 100 100", preserveAspectRatio: "none", "data-whiteboard-mark": style };
    for (const [name, value] of Object.entries(attributes)) svg.setAttribute(name, value);
    svg.setAttribute("data-whiteboard-mark-for", id);
    const path = document.createElementNS("http://www.w3.org/2000/svg", "path");
    path.setAttribute("vector-effect", "non-scaling-stroke");
    for (const [name, value] of Object.entries(annotations[style] ?? annotations.underline))
      path.setAttribute(name, value);
    svg.append(path);
    const { x, y, width, height } = annotationRect(style, rect);
    Object.assign(svg.style, {
      position: "absolute",
      left: `${x}px`,
      top: `${y}px`,
      width: `${width}px`,
      height: `${height}px`,
    });
    this.marks.append(svg);
    if (!animate) return true;
    // The highlighter has no stroke to draw along, so it is uncovered from left to right instead.
    if (style === "mark") this.motion.animate(svg, { clipPath: ["inset(0 100% 0 0)", "inset(0)"] }, { duration: 500 });
    else drawStroke(path, this.motion, 700);
    return true;
  }

  private highlight(id: string, animate: boolean): void {
    const element = this.find(id) ?? this.findPart(id);
    // A highlight leaves nothing behind, so without animation there is nothing to do.
    if (!element || !animate) return;
    const glow = "drop-shadow(0 0 3px var(--content-accent)) drop-shadow(0 0 8px var(--content-accent))";
    this.motion.animate(
      element,
      { filter: ["none", glow, "none"] },
      { duration: 700, iterations: 2, easing: "ease-in-out" },
    );
  }

  /** The labels of the figure that the tutor speaks of. */
  private mention(sentence: string, animate: boolean): void {
    // Uses the host as it is rather than placeFigure: a sentence alone does not bring the figure
    // onto the board.
    for (const label of this.figureHost?.querySelectorAll("text[data-v]") ?? []) {
      // Lines of a label are joined with a space; otherwise "cell" above "wall" would read as
      // "cellwall" and match no sentence.
      const text = [...(label.querySelectorAll("tspan").length > 0 ? label.children : [label])]
        .map(({ textContent }) => textContent)
        .join(" ");
      if (isLabelMentioned(text, sentence)) this.highlight(label.getAttribute("data-v")!, animate);
    }
  }

  private placeFigure(): HTMLElement | undefined {
    // Later calls get the same host, so the figure keeps its place in the column and its parts are
    // hidden only once.
    if (this.figureHost) return this.figureHost;
    const svg = this.options.figureSvg && toSafeSvg(this.options.figureSvg, { hasNumberedParts: true });
    if (!svg) return undefined;
    const host = document.createElement("div");
    host.className = "interactive-learn-whiteboard-drawing w-full";
    host.innerHTML = svg;
    host.querySelector("svg")?.setAttribute("data-video-main", "");
    this.addItem(host, "figure", "figure", this.options.title);
    markDarkGround(host);
    prepareFigureForDrawing(host, { isSketchy: this.options.isSketchy });
    this.figureHost = host;
    return host;
  }

  private addItem(element: HTMLElement, kind: ItemKind, id: string, label?: string): void {
    element.setAttribute("data-whiteboard-id", id);
    element.setAttribute("data-whiteboard-item", kind);
    if (label) element.setAttribute("data-whiteboard-label", label);
    this.flow.append(element);
    this.lastItem = element;
  }

  /**
   * One counter serves all prefixes: a title without an id becomes n1, and a sketch after it
   * sketch2. It moves only when an id is made here.
   */
  private nextId = (prefix: string): string => `${prefix}${++this.count}`;

  private find = (id: string): HTMLElement | null =>
    this.flow.querySelector(`[data-whiteboard-id="${CSS.escape(id)}"]`);

  private findPart = (id: string): Element | null => {
    const host = this.findSvgHost(id);
    return host ? partOf(host, id) : null;
  };

  /** Sketches have parts too. The slide's own figure comes first. */
  private findSvgHost(id: string): HTMLElement | undefined {
    // Places the figure if need be, so that its parts can be found before any action has shown it.
    const figure = this.placeFigure();
    const hosts = [figure, ...this.flow.querySelectorAll<HTMLElement>("[data-whiteboard-item=sketch]")];
    return hosts.find((host) => host && partOf(host, id)) ?? undefined;
  }
}

const notDrawable = () => translate("That SVG could not be drawn: it is not one well-formed <svg> element.");

/** Where the mark for an item lies. */
export function annotationRect(style: string, { x, y, width, height }: Rect): Rect {
  // For an item at x 100, y 50, 80 wide and 20 high, the circle gets x 86, y 45, 108 by 30. The
  // underline gets x 98, y 66, 84 by 12, reaching from 4 pixels above the lower edge to 8 below
  // it. The highlighter gets x 96, y 52, 88 by 18 and ends level with the item.
  if (style === "circle") return { x: x - 14, y: y - 5, width: width + 28, height: height + 10 };
  if (style === "underline") return { x: x - 2, y: y + height - 4, width: width + 4, height: 12 };
  return { x: x - 4, y: y + 2, width: width + 8, height: height - 2 };
}

/**
 * Compares by words alone: "**Light-waves!**" and "light waves" both become "light waves".
 */
const loosely = (text: string) =>
  text
    .replaceAll("**", "")
    .replace(/[^\p{L}\p{N}_]+/gu, " ")
    .trim()
    .toLowerCase();
