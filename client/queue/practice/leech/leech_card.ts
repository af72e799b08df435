import { equals } from "#client/model/rich_text/tidying.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BACKWARD_CARD_TYPE, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import type { CardItem } from "../../queue_items.ts";
import { answerLinesOf } from "../card/answer_lines.ts";
import { hiddenAncestorOf } from "../card/card_hierarchy.ts";
import { BLANK, displayOf, rebuildRichText, segmentRichTextForEditing } from "./rewritten_text.ts";

/** A card as far as its words may be changed. */
export interface LeechCardModel {
  zib: ZibObject;
  /** "lines": the answers are the lines below. */
  kind: "basic" | "cloze" | "lines";
  clozeId?: string;
  /** The front is the name of something: other notes refer to it. */
  keyFixed: boolean;
  lines: readonly ZibObject[];
  /** Asked from back to front. */
  backward: boolean;
}

/** Without formats. Several answers stand below each other. */
export interface LeechTexts {
  question: string;
  answer: string;
}

export interface RewriteWrite {
  zib: ZibObject;
  side: "key" | "value";
  /** As it was when the plan was made. */
  before: RichText;
  richText: RichText;
}

export interface RewritePlan {
  writes: readonly RewriteWrite[];
  /** The card as it would be. */
  preview: { key: RichText; answers: readonly RichText[] };
}

/** Nothing for cards whose words stand in several places, such as options and nested answers. Reactive. */
export function leechCardModel(item: CardItem): LeechCardModel | undefined {
  const { cardType, q: zib } = item;
  const isSide = cardType === FORWARD_CARD_TYPE || cardType === BACKWARD_CARD_TYPE;
  const lines = isSide ? answerLinesOf(zib) : [];
  if (hiddenAncestorOf(item) || zib.getIsMultiChoiceCard() || lines.some(({ below }) => below.length > 0)) return;
  const keyFixed = zib.isTaggedAsDocument() || zib.getIsSlot() || (isSide && zib.getType() === ZibType.CONCEPT);
  const common = { zib, keyFixed, lines: lines.map((line) => line.zib), backward: cardType === BACKWARD_CARD_TYPE };
  if (!isSide) return { ...common, kind: "cloze", clozeId: cardType };
  return { ...common, kind: lines.length > 0 ? "lines" : "basic" };
}

export function textsOfLeechCard({ backward, clozeId, kind, lines, zib }: LeechCardModel): LeechTexts {
  const textOf = (richText: RichText | null | undefined) => displayOf(segmentRichTextForEditing(richText ?? [])).trim();
  if (kind === "cloze") {
    const segments = segmentRichTextForEditing(zib.key ?? [], clozeId);
    const blank = segments.find((segment) => segment.kind === "blank");
    return { question: displayOf(segments).trim(), answer: textOf(blank?.items) };
  }
  if (kind === "lines") return { question: textOf(zib.key), answer: lines.map(({ key }) => textOf(key)).join("\n") };
  const [front, back] = [textOf(zib.key), textOf(zib.value)];
  return backward ? { question: back, answer: front } : { question: front, answer: back };
}

/** What is to be written so that the card asks this. Nothing when the texts don't fit its form. */
export function planLeechRewriteWrites(model: LeechCardModel, texts: LeechTexts): RewritePlan | undefined {
  const { backward, clozeId, keyFixed, kind, lines, zib } = model;
  const [question, answer] = [texts.question.trim(), texts.answer.trim()];
  if (!question || !answer) return undefined;
  const writes: RewriteWrite[] = [];
  const rewrite = (
    of: ZibObject,
    side: RewriteWrite["side"],
    text: string,
    blank?: { clozeId: string; answer: string },
  ) => {
    const before = of[side] ?? [];
    const segments = segmentRichTextForEditing(before, blank?.clozeId);
    const richText = rebuildRichText(segments, text, blank?.answer);
    // What only its passing through plain text would change stays as it is.
    const unchanged = rebuildRichText(segments, displayOf(segments).trim());
    if (!richText || !unchanged) return undefined;
    if (equals(richText, unchanged)) return before;
    if (keyFixed && of === zib && side === "key") return undefined;
    writes.push({ zib: of, side, before, richText });
    return richText;
  };

  if (kind === "cloze") {
    if (answer.includes("\n") || question.split(BLANK).length !== 2) return undefined;
    const key = rewrite(zib, "key", question, { clozeId: clozeId!, answer });
    return key && { writes, preview: { key, answers: [] } };
  }
  if (kind === "lines") {
    const given = answer.split(/\s*\n\s*/);
    const key = rewrite(zib, "key", question);
    if (!key || given.length !== lines.length) return undefined;
    const answers = lines.map((line, i) => rewrite(line, "key", withoutListMark(given[i]!, line)));
    return areAllThere(answers) ? { writes, preview: { key, answers } } : undefined;
  }
  const key = rewrite(zib, "key", backward ? answer : question);
  const value = key && rewrite(zib, "value", backward ? question : answer);
  return value && { writes, preview: { key, answers: [value] } };
}

const areAllThere = (texts: readonly (RichText | undefined)[]): texts is RichText[] => !texts.includes(undefined);

const LIST_MARK = /^\s*(?:[-*•]|\d+[.)])\s+/;

/** Models like to number lines. */
function withoutListMark(text: string, line: ZibObject): string {
  return LIST_MARK.test(displayOf(segmentRichTextForEditing(line.key ?? []))) ? text : text.replace(LIST_MARK, "");
}
