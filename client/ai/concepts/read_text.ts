import { hidesPrivate } from "#client/model/zib/shared_text.ts";
import { getWholeSentenceRanges } from "#client/runtime/values/sentences.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { type PlacedText, textsIn } from "#client/ui/display/painted_text.ts";

/** What has a meaning of its own, or is no language. A button that is a sentence of a text says so. */
export const UNEXPLAINED =
  "a, button:not([data-explained]), code, pre, kbd, input, textarea, select, [role=math], [contenteditable], .image-grip, .fill-in-the-blank";
const FORMULAS = "[role=math]";
const BLOCKS = "p, li, h1, h2, h3, h4, h5, h6, td, th, dt, dd, blockquote, figcaption, div, section, article";

/** As practice draws the private lines of a card that is none itself. */
const PRIVATE_LINES = "div[contenteditable=false]";

/** As somebody has typed it. What draws it has each sign twice. */
const sourceOf = (formula: Element) => `$${formula.querySelector("annotation")?.textContent ?? formula.textContent}$`;

/** What a person reads there, without what is pressed, without private lines and without the names of private notes. */
export function textOfRange(range: Range): string {
  const { commonAncestorContainer: around } = range;
  if ((around instanceof Element ? around : around.parentElement)?.closest(PRIVATE_LINES)) return "";
  const copy = document.createElement("div");
  copy.append(range.cloneContents());
  for (const formula of copy.querySelectorAll(FORMULAS)) formula.replaceWith(sourceOf(formula));
  for (const button of copy.querySelectorAll("button:not([data-explained])")) button.remove();
  for (const line of copy.querySelectorAll(PRIVATE_LINES)) line.remove();
  const isPrivate = hidesPrivate(currentKnowledgeBaseId());
  for (const name of copy.querySelectorAll<HTMLElement>("[data-names]")) {
    if (isPrivate(name.dataset.names!)) name.remove();
  }
  for (const block of copy.querySelectorAll(BLOCKS)) block.append("\n");
  return copy.textContent!.trim();
}

/** The words of an element as they are read, with the places where they stand on the page. Formulas have none. */
export class ReadText {
  readonly text: string;
  private readonly nodes: readonly PlacedText[];

  constructor(element: HTMLElement) {
    let text = "";
    let block: Element | null = null;
    let formula: Element | null = null;
    this.nodes = textsIn(element).flatMap(({ node }) => {
      const parent = node.parentElement!;
      const unexplained = parent.closest(UNEXPLAINED);
      const isFormula = unexplained?.matches(FORMULAS);
      if (unexplained && (!isFormula || unexplained === formula)) return [];
      // Blocks have nothing between them, and their words must not become one.
      if (block !== parent.closest(BLOCKS) && text) text += "\n";
      block = parent.closest(BLOCKS);
      if (isFormula) {
        formula = unexplained;
        text += sourceOf(unexplained!);
        return [];
      }
      const start = text.length;
      // Those within a block are no ends of lines on the page.
      text += node.data.replaceAll("\n", " ");
      return [{ node, start, end: text.length }];
    });
    this.text = text;
  }

  rangeOf(start: number, end: number): Range | undefined {
    const first = this.nodes.find((each) => start >= each.start && start < each.end);
    const last = this.nodes.find((each) => end > each.start && end <= each.end);
    if (!first?.node.isConnected || !last?.node.isConnected) return undefined;
    const range = document.createRange();
    range.setStart(first.node, start - first.start);
    range.setEnd(last.node, end - last.start);
    return range;
  }

  /** The words of a part that may begin or end with a formula. */
  rangeWithin(start: number, end: number): Range | undefined {
    const within = this.nodes.filter((each) => each.end > start && each.start < end);
    return within[0] && this.rangeOf(Math.max(start, within[0].start), Math.min(end, within.at(-1)!.end));
  }

  /** The place in the text under a point of the window. Nothing beside the letters. */
  placeAt(x: number, y: number): number | undefined {
    const caret = document.caretRangeFromPoint(x, y);
    const found = this.nodes.find(({ node }) => node === caret?.startContainer);
    return found && found.start + caret!.startOffset;
  }
}

/** The smallest blocks of an element that have all texts which have changed or are new. */
export function changedBlocks(changes: readonly MutationRecord[], element: HTMLElement): HTMLElement[] {
  const blocks = new Set<HTMLElement>();
  for (const { target, type, addedNodes, removedNodes } of changes) {
    const isOfBlocks = (nodes: NodeList) => [...nodes].every((node) => node instanceof Element && node.matches(BLOCKS));
    // Blocks come and go without a change to those beside them.
    const areBlocks = type === "childList" && isOfBlocks(addedNodes) && isOfBlocks(removedNodes);
    for (const node of areBlocks ? addedNodes : [target]) {
      const around = (node instanceof Element ? node : node.parentElement)?.closest<HTMLElement>(BLOCKS);
      if (around && element.contains(around)) blocks.add(around);
      else if (element.contains(node)) blocks.add(element);
    }
  }
  return [...blocks].filter((block) => !hasAround(block, blocks));
}

function hasAround(block: HTMLElement, blocks: ReadonlySet<HTMLElement>): boolean {
  for (let around = block.parentElement; around; around = around.parentElement) if (blocks.has(around)) return true;
  return false;
}

export const isInRange = (range: Range, x: number, y: number): boolean =>
  [...range.getClientRects()].some(
    ({ left, right, top, bottom }) => x >= left && x <= right && y >= top && y <= bottom,
  );

const segmenter = new Intl.Segmenter(undefined, { granularity: "word" });
const LETTERS_AROUND = 200;

/** The word that reaches over a place. */
export function wordAt(text: string, place: number): { start: number; end: number } | undefined {
  // Long texts take long to cut into words.
  const from = Math.max(0, place - LETTERS_AROUND);
  const around = text.slice(from, place + LETTERS_AROUND);
  for (const at of [place - from, place - from - 1]) {
    const word = at < 0 || at >= around.length ? undefined : segmenter.segment(around).containing(at);
    if (word?.isWordLike) return { start: from + word.index, end: from + word.index + word.segment.length };
  }
}

/** The sentence at a place, without the blanks around it. */
export function sentenceAt(text: string, place: number): { start: number; end: number } | undefined {
  // None goes on behind a line break, and long texts take long to cut into sentences.
  const from = text.slice(0, place).lastIndexOf("\n") + 1;
  const [line = ""] = text.slice(from).split("\n", 1);
  const sentences = getWholeSentenceRanges(line);
  const found = sentences.find(({ end }) => end > place - from) ?? sentences.at(-1);
  const sentence = found ? line.slice(found.start, found.end) : "";
  const start = from + (found?.start ?? 0) + sentence.search(/\S/);
  return sentence.trim() ? { start, end: start + sentence.trim().length } : undefined;
}
