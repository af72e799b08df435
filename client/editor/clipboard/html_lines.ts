/*
 * Turns copied HTML into a tree of lines by walking the body node by node, so that the
 * asynchronous entry can pause between nodes while the other runs straight through. Entering a
 * node pushes what holds for its text onto a stack, and leaving it pops that again. Words, images
 * and cell separators wait in one pending line until the edge of a block, a BR or a kept line
 * break ends it. Calling finish comes last, because it ends the pending line and returns the tree.
 */
import { TimeSlices } from "#client/model/time_slices.ts";
import { type RichText, type RichTextItem, RichTextMark, type RichTextMarks } from "#client/records/rich_text.ts";
import { imageElement, isImageAddress } from "../images/image_element.ts";
import { type CopiedLine, LineNesting } from "./copied_lines.ts";
import { marksOfElement } from "./html_marks.ts";
import type { LineKind } from "./line_kind.ts";
import { lineOf, takeAnswersFromBelow, trimmed } from "./line_syntax.ts";
import { markedText } from "./markdown.ts";
import { BELOW_HEADINGS, codeLine } from "./text_lines.ts";

const CHUNK = 65_536;

/** Cuts a piece of a page into lines: one for each block, nested as its lists and headings are. */
export async function htmlToLineTree(html: string, slices = new TimeSlices()): Promise<CopiedLine[]> {
  const reader = new HtmlReader(await parseInSlices(html, slices));
  while (reader.readNode()) await slices.pause();
  return reader.finish();
}

/** The same for short pieces, at once. */
export function parseHTMLString(html: string): CopiedLine[] {
  const reader = new HtmlReader(new DOMParser().parseFromString(html, "text/html"));
  while (reader.readNode());
  return reader.finish();
}

/** A document without a window: its scripts never run, and nothing that it names is fetched. */
async function parseInSlices(html: string, slices: TimeSlices): Promise<Document> {
  const page = document.implementation.createHTMLDocument();
  page.open();
  // A cut may fall within a tag or a word: until the page is closed, its parser goes on where the
  // last write ended.
  for (let at = 0; at < html.length; at += CHUNK) {
    page.write(html.slice(at, at + CHUNK));
    await slices.pause();
  }
  page.close();
  return page;
}

const leftOut = new Set(
  "SCRIPT STYLE TEMPLATE NOSCRIPT HEAD TITLE META LINK SVG IFRAME OBJECT EMBED CANVAS SELECT TEXTAREA BUTTON VIDEO AUDIO".split(
    " ",
  ),
);
/**
 * TD and TH are absent, so the cells of a row share one line unless a block inside them ends it.
 */
const blocks = new Set(
  (
    "ADDRESS ARTICLE ASIDE BLOCKQUOTE BODY CENTER DD DETAILS DIV DL DT FIELDSET FIGCAPTION FIGURE FOOTER FORM H1 H2 H3 H4 H5 H6 " +
    "HEADER HR LI MAIN MENU NAV OL P PRE SECTION SUMMARY TABLE TBODY THEAD TFOOT TR UL"
  ).split(" "),
);

/** What the elements around a text say of it. */
interface Surroundings {
  marks: RichTextMarks;
  kind: LineKind;
  listDepth: number;
  isNumbered: boolean;
  /** Only the first line of a list item is the item. */
  item?: { hasLine: boolean };
  keepsSpace: boolean;
}

class HtmlReader {
  private readonly root: Node;
  private next: Node | null;
  private readonly nesting = new LineNesting();
  private readonly all: CopiedLine[] = [];
  private readonly around: Surroundings[] = [
    { marks: {}, kind: {}, listDepth: 0, isNumbered: false, keepsSpace: false },
  ];
  private line: RichTextItem[] = [];
  private todo: LineKind["todo"];

  constructor({ body }: Document) {
    this.root = body;
    this.next = body;
  }

  /** Reads the next one in the order of the page. Answers whether there are more. */
  readNode(): boolean {
    const { root } = this;
    let node: Node | null = this.next;
    if (!node) return false;
    this.next = this.enter(node) ? node.firstChild : null;
    if (this.next) return true;
    // Climbs until a node has a sibling, leaving those it passes, so that pushes and pops stay
    // paired. The root is not left: its surroundings remain on the stack for the endLine of
    // finish.
    for (; node && node !== root; node = node.parentNode) {
      this.leave(node);
      if (node.nextSibling) {
        this.next = node.nextSibling;
        return true;
      }
    }
    return false;
  }

  /** Answers whether to go inside; `leave` is called for every node all the same. */
  private enter(node: Node): boolean {
    const { around } = this;
    const outer = around.at(-1)!;
    if (node.nodeType !== Node.ELEMENT_NODE) {
      if (node.nodeType === Node.TEXT_NODE) this.addText((node as Text).data, outer);
      around.push(outer);
      return false;
    }
    const element = node as HTMLElement;
    const name = element.tagName.toUpperCase();
    // Words before the block belong to what lies outside it, so their line ends before the new
    // surroundings are pushed. A hidden block parts lines, too.
    if (blocks.has(name)) this.endLine();
    if (leftOut.has(name) || isHidden(element)) {
      around.push(outer);
      return false;
    }
    const inner = this.surroundingsOf(element, name, outer);
    around.push(inner);
    return !this.readWhole(element, name, inner);
  }

  private leave(node: Node): void {
    const { tagName = "" } = node as HTMLElement;
    // Before the pop, as the last words of a block still need its heading level, list depth and
    // item.
    if (blocks.has(tagName.toUpperCase())) this.endLine();
    this.around.pop();
  }

  finish(): CopiedLine[] {
    this.endLine();
    this.all.forEach(takeAnswersFromBelow);
    return this.nesting.lines;
  }

  private surroundingsOf(element: HTMLElement, name: string, outer: Surroundings): Surroundings {
    const isList = name === "UL" || name === "OL" || name === "MENU";
    const whiteSpace = element.style?.whiteSpace;
    const heading = /^H([1-6])$/.exec(name);
    // Word writes lists as paragraphs.
    const wordLevel = /mso-list:[^;"]*level(\d)/.exec(element.getAttribute("style") ?? "");
    // A copy, or a heading level set here would also reach the lines that follow the heading.
    const kind = { ...outer.kind };
    if (heading) kind.headingLevel = Number(heading[1]);
    if (name === "BLOCKQUOTE") kind.isQuote = true;
    // A heading element adds no marks of its own. The level of Word replaces the depth:
    // "mso-list:l0 level2 lfo1" gives 2, whatever lies around it. What is inside an LI shares one
    // item object, up to a nested list, so a line deep within it marks the item as begun.
    return {
      marks: heading ? outer.marks : marksOfElement(element, name, outer.marks),
      kind,
      listDepth: wordLevel ? Number(wordLevel[1]) : outer.listDepth + (isList || name === "DD" ? 1 : 0),
      isNumbered: isList ? name === "OL" : outer.isNumbered,
      item: name === "LI" ? { hasLine: false } : isList ? undefined : outer.item,
      keepsSpace: whiteSpace ? whiteSpace.startsWith("pre") || whiteSpace === "break-spaces" : outer.keepsSpace,
    };
  }

  /** Elements that are read at once, not node by node. */
  private readWhole(element: HTMLElement, name: string, { marks, kind }: Surroundings): boolean {
    if (name === "BR") this.endLine();
    else if (name === "HR") this.addLine({ key: [], kind: { isDivider: true }, children: [] });
    else if (name === "IMG") this.addImage(element as HTMLImageElement);
    else if (name === "INPUT") {
      if (element.getAttribute("type") === "checkbox") this.todo = element.hasAttribute("checked") ? "done" : "open";
    } else if (name === "PRE") {
      // Only one newline at the end is dropped. Several rows become a line of code; a single one
      // joins the pending line as inline code, which leave then ends.
      const rows = textOfCode(element).replace(/\n$/, "").split("\n");
      if (rows.length > 1)
        this.addLine({
          ...codeLine(rows, 0, languageOf(element)),
          kind: { ...kind, codeLanguage: languageOf(element) },
        });
      else if (rows[0].trim())
        this.line.push(markedText(rows[0].trim(), { ...marks, [RichTextMark.INLINE_CODE]: true }));
    } else {
      if ((name === "TD" || name === "TH") && element.previousElementSibling) this.line.push(" | ");
      return false;
    }
    return true;
  }

  private addImage(image: HTMLImageElement): void {
    const address = image.getAttribute("src") ?? "";
    // A missing size is NaN, which fails both comparisons below, so such an image stays, with an
    // empty size. One side of 2 or less is enough to drop it.
    const [width, height] = ["width", "height"].map((side) => Number.parseInt(image.getAttribute(side) ?? "", 10));
    // Pages count their readers with images of one point.
    if (!isImageAddress(address) || width <= 2 || height <= 2) return;
    this.line.push(imageElement(address, image.alt, width && height ? `${width}x${height}` : ""));
  }

  private addText(text: string, { marks, keepsSpace }: Surroundings): void {
    // Only line breaks are kept, not runs of blanks: the rows "a  b" and "c" become "a b" and "c".
    const rows = keepsSpace ? text.split("\n") : [text];
    for (const [index, row] of rows.entries()) {
      if (index > 0) this.endLine();
      const words = row.replace(/[\s\u00A0]+/g, " ");
      if (words) this.line.push(markedText(words, marks));
    }
  }

  private endLine(): void {
    const text = trimmed(withSingleSpaces(this.line));
    this.line = [];
    if (text.length === 0) return;
    const { kind, item, isNumbered } = this.around.at(-1)!;
    const own: LineKind = { ...kind, ...(this.todo && { todo: this.todo }) };
    if (isNumbered && item?.hasLine === false) own.isListItem = true;
    // Not reached by an empty line, so a checkbox before an empty paragraph still marks the next
    // line that has text.
    this.todo = undefined;
    this.addLine(lineOf(text, own, true));
  }

  private addLine(line: CopiedLine): void {
    const { kind, listDepth, item } = this.around.at(-1)!;
    this.all.push(line);
    this.nesting.add(line, kind.headingLevel ?? BELOW_HEADINGS + listDepth + (item?.hasLine ? 0.5 : 0));
    if (item) item.hasLine = true;
  }
}

/** Across the edges of elements, white space counts once. */
function withSingleSpaces(line: readonly RichTextItem[]): RichText {
  const text: RichTextItem[] = [];
  let endsWithSpace = false;
  for (const item of line) {
    const words = typeof item === "string" ? item : "text" in item ? item.text : undefined;
    // After "Salt ", a bold " 0.5 g" loses its blank, and a piece of one blank vanishes. Removing
    // one is enough, as addText has shrunk longer runs. An item without text resets this.
    const kept: string | undefined = words !== undefined && endsWithSpace ? words.replace(/^ /, "") : words;
    if (kept === "") continue;
    const last = text.at(-1);
    if (typeof item === "string" && typeof last === "string") text[text.length - 1] = last + kept;
    else
      text.push(kept === words ? item : typeof item === "string" ? kept! : ({ ...item, text: kept } as RichTextItem));
    endsWithSpace = kept?.endsWith(" ") ?? false;
  }
  return text;
}

/** The signs that Word writes before list items are of no use either. */
function isHidden(element: HTMLElement): boolean {
  return element.style?.display === "none" || /mso-list:\s*Ignore/.test(element.getAttribute("style") ?? "");
}

function textOfCode(element: HTMLElement): string {
  // This changes the parsed page itself, which readWhole can afford because the children of a PRE
  // are not walked afterwards.
  for (const lineBreak of element.querySelectorAll("br")) lineBreak.replaceWith("\n");
  return element.textContent.replaceAll("\u00A0", " ");
}

function languageOf(element: HTMLElement): string {
  // The classes of the element come before those of code elements inside it: "language-ts" gives
  // "ts".
  const named = [element, ...element.querySelectorAll("code")].flatMap(({ classList }) => [...classList]);
  return named.find((name) => name.startsWith("language-"))?.slice("language-".length) ?? "";
}
