/*
 * Draws the question, answer and ease of a card as cells of a table, and works out the text of the
 * answer. The question and answer cells share one look, cut to a single line or to four. The ease
 * cell instead finds its value asynchronously and shows a dash until it has one.
 */
import type { ReactElement, ReactNode } from "react";
import type { Card } from "#client/cards/card/card_object.ts";
import { isMultiLineCard } from "#client/cards/card_set/card_types.ts";
import { cardEase } from "#client/cards/scheduling/phase_scheduler.ts";
import { RichTextViewer } from "#client/editor/line/rich_text_viewer.tsx";
import "#client/editor/note_views/note_views.css";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BACKWARD_CARD_TYPE, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { SchedulerType } from "#client/records/scheduler_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { answerOfFace, cardFace, plainLine, type QuestionPart } from "../card/card_text.ts";

/** Reactive. Lines below the note are read when they are first asked for. */
export function answerOf(card: Card, zib: ZibObject): RichText {
  // Asked backward, a note that represents a slot has the text of its parent as the answer.
  if (zib.getSlotThisRepresents() && card.cardType === BACKWARD_CARD_TYPE)
    return plainLine(zib.parentZibAsyncReactive()?.key);
  const answer = answerOfFace(cardFace(zib, card.cardType, true));
  // Only a forward card of a multi-line note whose own answer is empty goes on to the lines below.
  // Any other card keeps what it has, even if that is empty.
  if (answer.length > 0 || card.cardType !== FORWARD_CARD_TYPE || !isMultiLineCard(zib)) return answer;
  // Lines that are no card items go first, so the index counts only those that are listed. "Iron",
  // a plain remark and "Zinc" become "Iron", ", ", "Zinc". The empty string put before the first
  // line is filtered out at the end.
  return zib
    .childrenZibAsyncReactive()
    .filter((child) => child.getIsCardItem())
    .flatMap((child, index) => [index > 0 ? ", " : "", ...plainLine(child.key)])
    .filter((item) => item !== "");
}

interface CellProps {
  isOneLine: boolean;
  className?: string;
}

export function QuestionCell({
  parts,
  isOneLine,
  className = "",
}: CellProps & { parts: readonly QuestionPart[] }): ReactElement {
  // Blanks and hidden clozes both become an ellipsis, and their text is never handed to the
  // viewer, so the question doesn't show what it asks for.
  return (
    <div className={`${cellLook(isOneLine)} ${className}`}>
      {parts.map((part, index) =>
        part.kind === "blank" || part.kind === "hiddenCloze" ? (
          <span
            // biome-ignore lint/suspicious/noArrayIndexKey: the stretches of one text
            key={index}
            className="mx-0.5 rounded-xs px-2.5 font-semibold zq-clr-background-accent zq-clr-content-accent"
          >
            …
          </span>
        ) : (
          // biome-ignore lint/suspicious/noArrayIndexKey: the stretches of one text
          <RichTextViewer key={index} richText={part.text} />
        ),
      )}
    </div>
  );
}

export function AnswerCell({ text, isOneLine, className = "" }: CellProps & { text: RichText }): ReactElement {
  return (
    <div className={`${cellLook(isOneLine)} ${className}`}>
      <RichTextViewer richText={text} />
    </div>
  );
}

const cellLook = (isOneLine: boolean) =>
  `note-view has-small-images min-w-0 ${isOneLine ? "is-single-line" : "line-clamp-4"}`;

/** Only one of the schedulers keeps an ease. */
export function EaseCell({ card, zib }: { card: Card; zib: ZibObject }): ReactNode {
  // Asked again when the card or note object changes. Undefined stands both for "not known yet"
  // and for a scheduler without an ease.
  const ease = useAsync(async () => {
    const scheduler = await zib.getSpacedRepetitionScheduler();
    return scheduler.schedulerType === SchedulerType.SM2 ? cardEase(card.history, scheduler) : undefined;
  }, [card, zib]);
  // An ease of 2.5 is shown as 250%.
  return ease === undefined ? "–" : translate("{{ease, number}}%", { ease: Math.round(100 * ease) });
}
