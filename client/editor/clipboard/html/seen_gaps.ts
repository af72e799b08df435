import { textOfItem } from "#client/model/rich_text/elements.ts";
import type { RichTextItem } from "#client/records/rich_text.ts";

/** So many letters on both sides say which place in the text is meant. */
const COMPARED = 20;
/** Longer texts take too long. */
const LONGEST = 50_000;
/** No text holds this character. */
const NO_TEXT = "\uFDD0";

/**
 * Pages part words and numbers by their style alone, and what is copied has lost it: "Salt" and "0.5 g" would touch. The plain text
 * beside it has them as they were seen.
 */
export class SeenGaps {
  private readonly text: string;
  /** Of the last place that was found. */
  private from = 0;

  constructor(plain: string) {
    this.text = plain.length > LONGEST ? "" : seen(` ${plain} `);
  }

  /** Whether a blank stands between a row and the words that go on with it. To be asked in their order. */
  isBetween(row: readonly RichTextItem[], words: string): boolean {
    const before = endOf(row);
    if (!this.text || !before.trim() || /\s$/.test(before) || /^\s/.test(words)) return false;
    const after = words.slice(0, COMPARED);
    const [touching, apart] = ["", " "].map((gap) => this.text.indexOf(seen(before + gap + after), this.from));
    const isApart = apart! >= 0 && (touching! < 0 || apart! < touching!);
    const found = isApart ? apart! : touching!;
    if (found >= 0) this.from = found;
    return isApart;
  }
}

/** Capitals may be only a look. */
const seen = (text: string) => text.replace(/\s+/g, " ").toLowerCase();

/** With a blank before the first word, or "3" and "4" would be found in "34". */
function endOf(row: readonly RichTextItem[]): string {
  let end = "";
  let at = row.length;
  while (at > 0 && end.length < COMPARED) end = (textOfItem(row[--at]) ?? NO_TEXT) + end;
  return (at === 0 ? ` ${end}` : end).slice(-COMPARED);
}
