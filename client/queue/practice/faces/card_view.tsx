/*
 * Draws one card of the queue: a head with its places, the speech button and a badge, then the
 * lines above the question, then one of three bodies. A cluster with a table goes to ClusterTable,
 * another cluster to ClusterLines, and a card without a cluster to QuestionAndAnswer. The body
 * components read `card.revealedAnswer` for themselves, so revealing needs nothing more than
 * `card.showAnswer()`. That call is reached by a click on the article or through
 * QueueRevealContext by what is drawn inside it. After the reveal an effect brings the answer into
 * view.
 */
import { type MouseEvent, type ReactElement, useCallback, useEffect, useRef } from "react";
import { pictureEditors } from "#client/editor/images/needs.ts";
import { coverClozeIds } from "#client/model/payloads/cover_clozes.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BACKWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { historySinceLastReset } from "#client/records/card_rules.ts";
import { gradeOf } from "#client/records/grades.ts";
import { isGradeScore } from "#client/records/repetition_scores.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { Explained } from "#client/ui/display/explained.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { getQueueContentMode, type QueueContentMode } from "../../display_mode.ts";
import { answerLinesOf } from "../card/answer_lines.ts";
import { hiddenAncestorOf, partitionQueueHierarchyTreeStack } from "../card/card_hierarchy.ts";
import { plainLine, textDirectionOf } from "../card/card_text.ts";
import { MultipleChoiceCard } from "../card/multiple_choice_card.ts";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";
import { textsOfCard } from "../insights/texts_of_card.ts";
import { LinesBelow } from "./answer_lines_view.tsx";
import "./card.css";
import { Answer } from "./card_answer.tsx";
import { LinesAbove, Places, StaticBullet } from "./card_context.tsx";
import { answerAreaInlineOffset, cardIndentationFor } from "./card_layout.ts";
import { CardSpeech } from "./card_speech.tsx";
import { CardText } from "./card_text_view.tsx";
import { ClusterLines } from "./cluster_lines.tsx";
import { ClusterTable } from "./cluster_table.tsx";
import { ExtraSlots } from "./extra_slots.tsx";
import { QueueRevealContext } from "./fill_in_the_blank.tsx";
import { FoldedLines, isExtraDetail } from "./folded_lines.tsx";
import { TypedAnswerResult } from "./typed_answer_result.tsx";

/** The card on screen: where it belongs, the question, and the answer once it is revealed. A click reveals it. */
export function CardView({ card }: { card: SpacedRepetitionBase }): ReactElement {
  const { item } = card;
  const { q } = item;
  // LinesAbove picks out the asked line with `===`, so `hidden` has to be the very object that
  // stands in `lines`, not another one with the same `_id`.
  const { hidden, lines, mode, places } = useReactive(
    () => ({
      ...partitionQueueHierarchyTreeStack(item, item.cluster?.root),
      hidden: hiddenAncestorOf(item),
      mode: getQueueContentMode(),
    }),
    [item],
    "cardHierarchy",
  );
  // Once an answer has been typed, `isTyping` keeps a click on the card from revealing it.
  const { hint, isRevealed, isTyping } = useReactive(
    () => ({ hint: card.face.hint, isRevealed: card.revealedAnswer, isTyping: card.numTypedAnswers > 0 }),
    [card],
    "cardView",
  );
  const article = useRef<HTMLElement>(null);
  // The same function as long as the card is the same, so the context value does not change with
  // every drawing and does not redraw its readers.
  const reveal = useCallback(() => card.showAnswer(), [card]);
  const isOptions = card instanceof MultipleChoiceCard;
  // Runs after the drawing, when the revealed answer is already in the document and can be found
  // by its selector. With "nearest" the page does not move if the answer is in full view. Options
  // are left out, and a card without a matching element is simply not scrolled.
  useEffect(() => {
    if (!isRevealed || isOptions) return;
    const answer = article.current!.querySelector("[data-is-answer], .fill-in-the-blank--revealed");
    answer?.scrollIntoView({ block: "nearest" });
  }, [isOptions, isRevealed]);

  const direction = textDirectionOf(q.key ?? []);
  // Read without subscribing: these texts serve the explanations alone, and a change in them
  // should not redraw the whole card.
  const { answer, question } = Tracker.nonreactive(() => textsOfCard(card));
  // Before the reveal the context holds the question alone, so that an explanation cannot give the
  // answer away. With the question "2 + 2" and the answer "4" it becomes "2 + 2", an empty line
  // and "Answer: 4".
  const contextText = isRevealed ? `${question}\n\nAnswer: ${answer}` : question;
  // The context has to enclose the bodies, as the blanks in them may reveal the card too.
  // CardSpeech searches upwards from its button for `data-queue-card`, so that attribute must stay
  // on an element around the head.
  return (
    <QueueRevealContext value={reveal}>
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the keys of the page do the same */}
      <article
        ref={article}
        data-queue-card={item.cardId}
        data-queue-content-mode={mode}
        className="queue-card rounded-lg border zq-clr-background-elevated shadow-10"
        onClick={(event) => !isRevealed && !isOptions && !isTyping && isClickOnCard(event) && reveal()}
      >
        <div className="flex min-h-[18px] items-start justify-between gap-4 text-sm zq-clr-content-tertiary">
          <Places places={places} />
          <span className="flex items-center gap-1">
            <CardSpeech card={card} />
            <TypeBadge card={card} />
          </span>
        </div>
        {/* A press on the other words reveals the answer. */}
        <Explained text={{ surface: "queue", zib: q, contextText, onlyTerms: !isRevealed }}>
          <LinesAbove lines={lines} hidden={hidden} hint={hint} revealed={isRevealed} dir={direction} />
          {item.cluster?.table ? (
            <ClusterTable card={card} cluster={item.cluster} table={item.cluster.table} />
          ) : item.cluster ? (
            <ClusterLines card={card} cluster={item.cluster} />
          ) : (
            <QuestionAndAnswer card={card} numLinesAbove={lines.length} mode={mode} />
          )}
        </Explained>
      </article>
    </QueueRevealContext>
  );
}

interface QuestionAndAnswerProps {
  card: SpacedRepetitionBase;
  /**
   * Decides the indentation, the bullet before the question and the margin above it.
   */
  numLinesAbove: number;
  mode: QueueContentMode;
}

function QuestionAndAnswer({ card, mode, numLinesAbove }: QuestionAndAnswerProps): ReactElement {
  const { item } = card;
  const { q } = item;
  const { face, hidden, isRevealed } = useReactive(
    () => ({
      face: card.face,
      hidden: hiddenAncestorOf(item),
      isRevealed: card.revealedAnswer,
    }),
    [card],
    "cardFace",
  );
  // The details of the hidden line above may include the question itself, which is on screen
  // already and would appear twice without the check of its id.
  const isOtherDetail = useCallback((line: ZibObject) => isExtraDetail(line) && line._id !== q._id, [q._id]);
  // With three lines above in "beautiful" mode this gives "complex" with 3 levels, and question
  // and answer stand in by three steps and the bullet. With one line above, or in another mode,
  // the offset is 0px.
  const indentation = cardIndentationFor(mode, numLinesAbove);
  // A backward card whose note has answer lines shows those lines as its question. Without a
  // hidden line above, the text of the note is then left out, since it is what the card asks for.
  // With one, the name of that line is asked instead, so the note appears with its key, its value
  // and its lines.
  const asksByLines = item.cardType === BACKWARD_CARD_TYPE && answerLinesOf(q).length > 0;
  const question = hidden && asksByLines ? plainLine(q.key, q.value) : face.question;
  return (
    <div dir={textDirectionOf(q.key ?? [])} style={{ marginInlineStart: answerAreaInlineOffset(indentation) }}>
      <div
        className={`queue-question ${face.answer || hidden ? "" : "is-sentence"} ${numLinesAbove > 0 ? "mt-1" : "mt-3"}`}
      >
        {indentation?.indentationRenderMode === "complex" && <StaticBullet />}
        {(!asksByLines || hidden) && <CardText zib={q} text={question} revealed={isRevealed} />}
        {asksByLines && <LinesBelow zib={q} isShown={isCardItem} className="queue-answer font-normal" />}
      </div>
      <HandwrittenQuestion card={card} isRevealed={isRevealed} />
      <ExtraSlots zib={q} side="front" />
      <div aria-live="polite">
        {/* A line above the question is its own answer. */}
        <Answer
          card={card}
          face={hidden ? { ...face, answer: undefined } : face}
          isRevealed={isRevealed}
          isRedesigned={mode === "beautiful"}
        />
        <TypedAnswerResult card={card} />
        {isRevealed && <ExtraSlots zib={q} side="back" />}
        {isRevealed && <LinesBelow zib={q} isShown={isExtraDetail} className="queue-details mt-3.5" />}
        {isRevealed && hidden && <LinesBelow zib={hidden} isShown={isOtherDetail} className="queue-details mt-3.5" />}
        {isRevealed && <FoldedLines zib={q} />}
      </div>
    </div>
  );
}

/**
 * Kept outside the component, so that LinesBelow is given the same function with each drawing.
 */
const isCardItem = (line: ZibObject) => line.getIsCardItem();

/** What a card of a handwritten page asks for stands on that page. */
function HandwrittenQuestion({ card, isRevealed }: { card: SpacedRepetitionBase; isRevealed: boolean }) {
  const { cardType, q } = card.item;
  const { CoveredDrawing } = pictureEditors();
  // The type of such a card is also the id of its cloze. For other cards it is not among the
  // covered ids and nothing is drawn.
  const isCovered = useReactive(() => coverClozeIds(q).includes(cardType), [q, cardType], "handwrittenQuestion");
  if (!isCovered || !CoveredDrawing) return null;
  const practice = { clozeId: cardType, isRevealed, hidesOthers: !!q.hide_all_test_one };
  return <CoveredDrawing zib={q} {...practice} />;
}

function TypeBadge({ card }: { card: SpacedRepetitionBase }): ReactElement | null {
  const { card: stored } = card.item;
  const badge = (text: string, look = "") => (
    <span className={`shrink-0 rounded-xs px-1.5 py-px font-medium text-xs ${look}`}>{text}</span>
  );
  // Comes before the other badges: a card answered earlier shows that grade even if it is new or
  // stale. The comparison with undefined lets a grade of 0 through.
  if (card.earlierGrade !== undefined) {
    return badge(translate("Your answer: {{grade}}", { grade: translate(gradeOf(card.earlierGrade).label) }));
  }
  if (stored.isNew()) {
    // A card can count as new and still have been graded since its last reset. One real grade in
    // that stretch is enough for "Relearning"; entries with other scores leave it at "New".
    return historySinceLastReset(stored.history).some(({ score }) => isGradeScore(score))
      ? badge(translate("Relearning"), "zq-clr-background-tertiary zq-clr-content-secondary")
      : badge(translate("New"), "zq-clr-background-success zq-clr-content-success");
  }
  return stored.isStale() ? badge(translate("Stale"), "zq-clr-background-warning zq-clr-content-warning") : null;
}

/** Not one that marks text, follows a link or presses something. */
function isClickOnCard(event: MouseEvent): boolean {
  // Matched with `closest`, so a press on the icon within a button counts as the button. Other
  // parts keep their clicks from revealing through the data attribute, as ClusterTable does around
  // its button for the full table.
  const controls = "a, button, input, textarea, .image-grip, [data-queue-prevents-tap-reveal]";
  // A drag that marked words also ends in a click, but leaves a selection that is not empty.
  return !event.defaultPrevented && !(event.target as Element).closest(controls) && !getSelection()?.toString();
}
