/*
 * Draws the question, answer and ease cells of the card table. Question and answer come from the
 * same face logic as in practice, turned into rich text that the viewer can show. Blanks become a
 * marked "…", and a picture keeps just the covers that belong to its card. The ease is loaded
 * separately, since the scheduler of a note has to be awaited.
 */
import type { ReactElement, ReactNode } from "react";
import type { Card } from "#client/cards/card/card_object.ts";
import { isMultiLineCard } from "#client/cards/card_set/card_types.ts";
import { cardEase } from "#client/cards/scheduling/phase_scheduler.ts";
import { RichTextViewer } from "#client/editor/line/rich_text_viewer.tsx";
import "#client/editor/note_views/note_views.css";
import { isRichTextDrawingItem } from "#client/model/rich_text/elements.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import type { DrawingItem } from "#client/records/drawing_item.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { SchedulerType } from "#client/records/scheduler_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { askedFaceOf } from "../../practice/card/asked_face.ts";
import { answerOfFace, plainLine, type QuestionPart } from "../../practice/card/card_text.ts";

/** Reactive. Lines below the note are read when they are first asked for. */
export function answerOf(card: Card, zib: ZibObject): RichText {
  const answer = answerOfFace(askedFaceOf({ cardType: card.cardType, q: zib }, { isRevealed: true }));
  // The lines below are read only if the face itself gave no answer, and only for forward cards of
  // multi-line notes. For "Fruits" with the card items "apple" and "pear" the result reads "apple,
  // pear".
  if (answer.length > 0 || card.cardType !== FORWARD_CARD_TYPE || !isMultiLineCard(zib)) return answer;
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

/**
 * Each part becomes either a marked gap or a piece of rich text. The words of a hidden cloze are
 * left out, as they would give the answer away.
 */
export function QuestionCell({
  parts,
  isOneLine,
  className = "",
}: CellProps & { parts: readonly QuestionPart[] }): ReactElement {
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
          <RichTextViewer key={index} richText={part.kind === "picture" ? withAskedCover(part) : part.text} />
        ),
      )}
    </div>
  );
}

/** All rows of a picture look the same but for what they ask for. */
function withAskedCover({ clozeId, image }: QuestionPart & { kind: "picture" }): RichText {
  // An item without an occlusion card is an ordinary drawing and stays. A cover stays if its id is
  // the one asked for. When clozeId is the id of the image itself, the whole picture is asked for
  // and all covers stay.
  const isShown = ({ occlusionCard }: DrawingItem) =>
    !occlusionCard || occlusionCard.cId === clozeId || clozeId === image.imgId;
  // Returns a copy with fewer items, so the drawing stored in the note isn't changed. A canvas
  // that is missing or has no items becomes undefined.
  const canvas = <Canvas extends { items?: DrawingItem[] } | undefined>(stored: Canvas) =>
    stored?.items && { ...stored, items: stored.items.filter(isShown) };
  // A drawing keeps its items under drawing and state, while an image has drawing, drawingData and
  // older-style blocks beside them. Each place has to be filtered, or a cover of another card
  // would still show.
  if (isRichTextDrawingItem(image)) return [{ ...image, drawing: canvas(image.drawing), state: canvas(image.state) }];
  const { blocks, drawing, drawingData } = image;
  const shownBlocks = blocks?.filter(({ cId }) => cId === clozeId || clozeId === image.imgId);
  return [{ ...image, drawingData: canvas(drawingData), drawing: canvas(drawing), blocks: shownBlocks }];
}

export function AnswerCell({ text, isOneLine, className = "" }: CellProps & { text: RichText }): ReactElement {
  return (
    <div className={`${cellLook(isOneLine)} ${className}`}>
      <RichTextViewer richText={text} />
    </div>
  );
}

/**
 * On one line the text is cut off there; otherwise up to four lines show.
 */
const cellLook = (isOneLine: boolean) =>
  `note-view has-small-images min-w-0 ${isOneLine ? "is-single-line" : "line-clamp-4"}`;

/** Only one of the schedulers keeps an ease. */
export function EaseCell({ card, zib }: { card: Card; zib: ZibObject }): ReactNode {
  // Runs again when the row gets another card or note object.
  const ease = useAsync(async () => {
    const scheduler = await zib.getSpacedRepetitionScheduler();
    // Undefined stands for "has no ease" here.
    return scheduler.schedulerType === SchedulerType.SM2 ? cardEase(card.history, scheduler) : undefined;
  }, [card, zib]);
  // The dash shows both while the scheduler is loading and for schedulers without an ease. An ease
  // of 2.5 reads 250%.
  return ease === undefined ? "–" : translate("{{ease, number}}%", { ease: Math.round(100 * ease) });
}
