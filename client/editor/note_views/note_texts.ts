/** What views of a note show of it. All of it is reactive. */
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type HighlightColor, HighlightColorByName } from "#client/records/highlight_colors.ts";
import { type RichText, RichTextElementKind, type RichTextItem, RichTextMark } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { findMatchesInRichText } from "../line/find_matches.ts";
import { cardDirectionOf } from "../outline/notes/zib_look.ts";

export interface TextOptions {
  /** Of the key and of the value, each. */
  maxLength?: number;
  onlyTruncateAtWordBreak?: boolean;
  /** Its words are marked. */
  searchQuery?: string;
  /** The view stands within another text. */
  inZibReference?: boolean;
}

const YELLOW = Number(HighlightColorByName.Yellow) as HighlightColor;
const delimiters = { forward: "→", backward: "←", both: "⇆", none: "–" } as const;
const { AUDIO, DRAWING, PLUGIN } = RichTextElementKind;
const largeKinds: ReadonlySet<string> = new Set([AUDIO, DRAWING, PLUGIN]);

export function isConcealedZib(zib: ZibObject): boolean {
  return !FastSession.shouldDisplayPrivateZib.get() && zib.getHasAncestorWithPrivatePowerup();
}

/** What a note stands in, from the top down or from below `contextZibId`. */
export function contextOf(zib: ZibObject, contextZibId?: string): ZibObject[] {
  const above = zib.getAncestorsAsyncReactive().slice(0, -1);
  // Zibs that stand for a powerup only hold things together behind the scenes, and a table has the name of the tag in it.
  const isNamed = (each: ZibObject) => !each.isPowerup() && !each.isTableView();
  return above.slice(above.findIndex(({ _id }) => _id === contextZibId) + 1).filter(isNamed);
}

/** The value behind its delimiter; nothing where there is none. */
export function valueToShow(zib: ZibObject, options: TextOptions): RichText {
  const stored = RichTextStore.empty(zib.value) ? linesOfProperty(zib) : zib.value!;
  const value = options.inZibReference
    ? RichTextStore.trim(stored).filter((item) => !isDroppedInsideReference(item))
    : stored;
  return RichTextStore.empty(value) ? [] : [` ${delimiters[cardDirectionOf(zib)]} `, ...textToShow(value, options)];
}

/** The value of a property can also be lines below it. */
function linesOfProperty(zib: ZibObject): RichText {
  if (!zib.getSlotThisRepresentsId()) return [];
  const lines = zib.childrenZibAsyncReactive().filter((line) => !line[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR]);
  return RichTextStore.clean(lines.flatMap((line) => [...line.getText(), " "]));
}

export function textToShow(
  text: RichText,
  { maxLength, onlyTruncateAtWordBreak, searchQuery = "" }: TextOptions,
): RichText {
  const cut = RichTextStore.substring(text, 0, maxLength, { suffix: "…", onlyTruncateAtWordBreak });
  return searchQuery
    .split(/\s+/)
    .flatMap((word) => findMatchesInRichText(cut, word))
    .reduce(
      (marked, { from, to }) => RichTextStore.modifyMarkOnRange(marked, from, to, RichTextMark.HIGHLIGHT, YELLOW),
      cut,
    );
}

/** It would burst the line around it. */
function isDroppedInsideReference(item: RichTextItem): boolean {
  return typeof item !== "string" && largeKinds.has(item.i);
}
