import "./spoken_word.css";
import { diffArrays } from "diff";
import { FORMULA_SIGN, type SpokenUnit } from "./speakable_text.ts";

export const SPOKEN_WORD = "spoken-word";
/** Words don't go on from one of these to the next. */
const BLOCKS = "p, div, li, td, th, h1, h2, h3, h4, h5, h6, blockquote, pre, section, article";
/** Is on the page for the keys and the voice of the system, or for nobody. */
const LEFT_OUT = "button, [hidden], [data-drawn]";

/** Marks on the page the word or formula that a voice says. */
export class SpokenWordMark {
  /** By the place of the unit in the text. What isn't found on the page has none. */
  private readonly ranges = new Map<number, Range>();

  /** `around` shows the text, and maybe more. */
  constructor(
    around: Element,
    private readonly units: readonly SpokenUnit[],
  ) {
    const shown = unitsOnPage(around);
    const places = matchUnits(
      shown.map(({ text }) => text),
      units.map((unit) => unit.shown),
    );
    for (const [unit, place] of places) this.ranges.set(unit, shown[place]!.range);
  }

  /** `offset`: in what is said. */
  show(offset: number): void {
    const range = this.ranges.get(this.units.findLastIndex(({ start }) => start <= offset));
    if (range) CSS.highlights.set(SPOKEN_WORD, new Highlight(range));
    else clearSpokenWord();
  }
}

export const clearSpokenWord = (): void => void CSS.highlights.delete(SPOKEN_WORD);

/** Which of the shown units is which of the text: some stand only in one of both, such as a blank. */
export function matchUnits(shown: readonly string[], text: readonly string[]): Map<number, number> {
  const places = new Map<number, number>();
  let [onPage, inText] = [0, 0];
  for (const { added, removed, value } of diffArrays([...shown], [...text])) {
    if (!added && !removed) value.forEach((_, i) => void places.set(inText + i, onPage + i));
    if (!added) onPage += value.length;
    if (!removed) inText += value.length;
  }
  return places;
}

interface UnitOnPage {
  text: string;
  range: Range;
}

/** Its words, also where their looks change within one. */
export function unitsOnPage(around: Element): UnitOnPage[] {
  const units: UnitOnPage[] = [];
  let block: Element | null = null;
  let isOpen = false;
  const add = (text: string, range: Range) => {
    const last = units.at(-1);
    if (isOpen && last) {
      last.text += text;
      last.range.setEnd(range.endContainer, range.endOffset);
    } else units.push({ text, range });
    isOpen = true;
  };
  const choose = (node: Node) => {
    const isLeftOut = node instanceof Element ? node.matches(LEFT_OUT) : false;
    return isLeftOut || node.parentElement?.closest(".katex") ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT;
  };
  const walker = document.createTreeWalker(around, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, choose);
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const ownBlock = node.parentElement!.closest(BLOCKS);
    if (ownBlock !== block) isOpen = false;
    block = ownBlock;
    const range = document.createRange();
    if (node instanceof Element) {
      if (!node.matches(".katex")) continue;
      range.selectNode(node);
      add(FORMULA_SIGN, range);
      continue;
    }
    for (const { 0: piece, index } of (node as Text).data.matchAll(/\s+|\S+/g)) {
      if (/\s/.test(piece)) {
        isOpen = false;
        continue;
      }
      const word = document.createRange();
      word.setStart(node, index);
      word.setEnd(node, index + piece.length);
      add(piece, word);
    }
  }
  return units;
}
