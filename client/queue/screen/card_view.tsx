/*
 * Draws one queue card from top to bottom: its place and state, the question, the lines its tags
 * add, and the answer. `CardView` computes the face reactively, so a reveal or an edit of the note
 * renders question and answer anew. `Answer` then chooses the view by the class of the card,
 * because some kinds have something to show before the reveal. The card object holds the revealed
 * state; the components only read it and call `reveal`.
 */
import type { MouseEvent, ReactElement } from "react";
import { isMultiLineCard } from "#client/cards/practice.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BACKWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronRightIcon } from "#client/ui/icons/icons.ts";
import { answerLinesAmong } from "../card/answer_lines.ts";
import { cardFace } from "../card/card_text.ts";
import { MultipleChoiceCard } from "../card/multiple_choice_card.ts";
import { OutlineQueueCard } from "../card/outline_queue_card.ts";
import type { QueueCard } from "../card/queue_card.ts";
import { TypedAnswerCard } from "../card/typed_answer_card.ts";
import { nameOf, placesAbove } from "./ancestors_popup.tsx";
import { AnswerLine, AnswerLines } from "./answer_lines.tsx";
import { ExtraDetails, ExtraSlots } from "./extra_lines.tsx";
import { grades } from "./grading_buttons.tsx";
import { MultipleChoicePrompt } from "./multiple_choice_prompt.tsx";
import { TypedAnswerResult } from "./typed_answer_views.tsx";
import "./queue.css";
import { RichTextViewer } from "./rich_text_viewer.tsx";

/** The card on screen: where it belongs, the question, and the answer once it is revealed. A click reveals it. */
export function CardView({ card }: { card: QueueCard }): ReactElement {
  const { cardType, q } = card.item;
  // `cardFace` is told whether the card is revealed, so the question itself may change with the
  // reveal, not only the answer.
  const { face, isRevealed } = useReactive(
    () => ({ face: cardFace(q.reactOnUpdates() ?? q, cardType, card.isRevealed), isRevealed: card.isRevealed }),
    [card],
    "cardFace",
  );
  // A face without a separate answer: `Answer` then adds no box of its own for it, and the
  // question is styled as a sentence.
  const asksForBlank = face.answer === undefined;
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the keys of the page do the same
    <article
      className="queue-card rounded-lg border zq-clr-background-elevated px-[34px] pt-[26px] pb-8 shadow-10"
      onClick={(event) => !isRevealed && isClickOnCard(event) && card.reveal()}
    >
      <div className="flex min-h-[18px] items-start justify-between gap-4 text-sm zq-clr-content-tertiary">
        <Places zib={q} />
        <CardKind card={card} />
      </div>
      <div className={`queue-question mt-3 ${asksForBlank ? "is-sentence" : ""}`}>
        {cardType === BACKWARD_CARD_TYPE && isMultiLineCard(q) ? (
          <QuestionLines zib={q} />
        ) : (
          <RichTextViewer richText={face.question} />
        )}
      </div>
      <ExtraSlots zib={q} side="front" />
      <div aria-live="polite">
        <Answer card={card} face={face} isRevealed={isRevealed} />
        {isRevealed && <ExtraSlots zib={q} side="back" />}
        {isRevealed && <ExtraDetails zib={q} />}
      </div>
    </article>
  );
}

function Answer({
  card,
  face,
  isRevealed,
}: {
  card: QueueCard;
  face: ReturnType<typeof cardFace>;
  isRevealed: boolean;
}): ReactElement | null {
  // These two kinds come before the check of `isRevealed`, since they are needed earlier: the
  // options must be there to choose from, and hidden lines show their blanks. Both views take care
  // of hiding by themselves.
  if (card instanceof MultipleChoiceCard) return <MultipleChoicePrompt card={card} />;
  if (card instanceof OutlineQueueCard) return <AnswerLines card={card} />;
  // For the other kinds, nothing of the answer may reach the page before the reveal.
  if (!isRevealed) return null;
  return (
    <>
      {face.answer && (
        <div className="queue-answer mt-[18px] animate-appear border-t pt-[18px]">
          <RichTextViewer richText={face.answer} />
        </div>
      )}
      {card instanceof TypedAnswerCard && <TypedAnswerResult card={card} />}
    </>
  );
}

/** The lines are the question, their heading is asked. */
function QuestionLines({ zib }: { zib: ZibObject }): ReactElement {
  // Unlike in `AnswerLines`, every line is shown at once and none can be marked, as they are what
  // the user is given.
  const lines = useReactive(() => answerLinesAmong(zib.childrenZibAsyncReactive()), [zib], "questionLines");
  return (
    <ul className="queue-answer font-normal">
      {lines.map((line) => (
        <AnswerLine key={line._id} line={line} isShown />
      ))}
    </ul>
  );
}

const SHOWN_PLACES = 3;

/** The document and the lines above the note. Of a long way only its beginning and its end. */
function Places({ zib }: { zib: ZibObject }): ReactElement {
  const places = useReactive(
    () => {
      const all = placesAbove(zib).map((place) => ({ id: place._id, name: nameOf(place) }));
      if (all.length <= SHOWN_PLACES) return all;
      // `slice(1 - 3)` takes the last two. Of seven places the first, the dots and the last two
      // remain, so four entries are drawn. The id of the dots only has to differ from the others,
      // as it serves as key.
      return [all[0]!, { id: "between", name: "…" }, ...all.slice(1 - SHOWN_PLACES)];
    },
    [zib],
    "placesOfCard",
  );
  return (
    <nav aria-label={translate("Where it stands")} className="flex min-w-0 flex-wrap items-center gap-x-[5px]">
      {places.map(({ id, name }, i) => (
        <span key={id} className="flex min-w-0 max-w-[200px] items-center gap-[5px]">
          <span className="truncate">{name}</span>
          {i < places.length - 1 && <ChevronRightIcon size={12} />}
        </span>
      ))}
    </nav>
  );
}

/**
 * Shows one label at most, and the first that fits wins: the earlier answer, then new or
 * relearning, then stale.
 */
function CardKind({ card }: { card: QueueCard }): ReactElement | null {
  const { card: stored } = card.item;
  const look = "shrink-0 rounded-xs px-1.5 font-medium text-xs";
  // Finds nothing when the card has no earlier grade, and the state of the stored card decides.
  const earlier = grades.find(({ score }) => score === card.earlierGrade);
  if (earlier)
    return <span className={look}>{translate("Your answer: {{grade}}", { grade: translate(earlier.label) })}</span>;
  if (stored.isNew()) {
    // A card can count as new although it has a history; it is then called relearning.
    const text = stored.history.length > 0 ? translate("Relearning") : translate("New");
    return <span className={`${look} zq-clr-background-tertiary zq-clr-content-secondary`}>{text}</span>;
  }
  if (!stored.isStale()) return null;
  return <span className={`${look} zq-clr-background-warning zq-clr-content-warning`}>{translate("Stale")}</span>;
}

/** Not one that marks text, follows a link or presses something. */
function isClickOnCard(event: MouseEvent): boolean {
  // `closest` also climbs from an icon or a span inside a button, so a click there is left to the
  // button.
  const isOnControl = (event.target as Element).closest("a, button, input, textarea, [data-queue-prevents-tap-reveal]");
  // Dragging over text ends in a click too, but leaves a selection that is not empty.
  return !isOnControl && !getSelection()?.toString();
}
