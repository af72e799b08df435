/*
 * Switches a mark on or off for whole selected lines, front and back alike. The current texts of
 * the outline decide the direction, and one write then changes every line. The lookup must have an
 * outline, as its texts are read without a check.
 */
import { modifyMarkOnRange, textOfItem } from "#client/model/rich_text/rich_text_store.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText, RichTextMark, RichTextMarks } from "#client/records/rich_text.ts";
import type { MarkValue } from "../line/items/marks.ts";
import type { LineText } from "../line/needs.ts";
import { replaceZibText } from "../line/zib_text_cache.ts";
import type { CommandLookup } from "./command_lookup.ts";

/** Whether all the words of the selected lines have the mark, on both sides of cards. */
export function areLinesMarked(lookup: CommandLookup, mark: RichTextMark, value: MarkValue): boolean {
  const words = lookup.selectedRangeRecursively.flatMap(({ zibId }) => wordsOf(lookup.outline!.texts.textOf(zibId)));
  // Plain strings carry no marks, so one of them is enough for false. So is a selection without
  // words, which therefore gets the mark switched on.
  return (
    words.length > 0 &&
    words.every((item) => typeof item !== "string" && (item as RichTextMarks)[mark as never] === value)
  );
}

/** Formats whole lines: on for all of them, or off when all have it. */
export async function markLines(lookup: CommandLookup, mark: RichTextMark, value: MarkValue): Promise<void> {
  // With one bold line and one plain line, next is the value and both become bold; running it
  // again gives false for both.
  const next = value === null || areLinesMarked(lookup, mark, value) ? false : value;
  const marked = (text: RichText) =>
    modifyMarkOnRange(text, 0, Number.MAX_SAFE_INTEGER, mark, next as RichTextMarks[typeof mark]);
  const format = ({ _id }: ZibObject) =>
    replaceZibText(_id, ({ key, value: back }) => ({ key: marked(key), ...(back && { value: marked(back) }) }));
  await lookup.write("formatLines", (zibs) => Promise.all(zibs.map(format)), lookup.selectedRangeRecursively);
}

function wordsOf({ key, value = [] }: LineText): RichText {
  // Items without text, which could not show the mark, must not keep the answer at false.
  return [...key, ...value].filter((item) => textOfItem(item) !== undefined);
}
