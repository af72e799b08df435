/*
 * Chooses what is drawn below the question by the class of the card: choices, the lines of an
 * outline card, or one answer text. Only the last depends on isRevealed, with a blank in its place
 * until then; the other two are handed the card itself.
 */
import type { ReactElement } from "react";
import type { CardFace } from "../card/card_text.ts";
import { MultipleChoiceCard } from "../card/multiple_choice_card.ts";
import { OutlineQueueCard } from "../card/outline_queue_card.ts";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";
import { AnswerLines } from "./answer_lines_view.tsx";
import { CardText } from "./card_text_view.tsx";
import { HiddenAnswer } from "./fill_in_the_blank.tsx";
import { MultipleChoicePrompt } from "./multiple_choice_prompt.tsx";

interface AnswerProps {
  card: SpacedRepetitionBase;
  face: CardFace;
  isRevealed: boolean;
  isRedesigned: boolean;
}

/** What stands below the question. */
export function Answer({ card, face: { answer, hint }, isRedesigned, isRevealed }: AnswerProps): ReactElement | null {
  // Checked first, so a card that matched both classes would get its choices and not its lines.
  if (card instanceof MultipleChoiceCard) return <MultipleChoicePrompt card={card} />;
  if (card instanceof OutlineQueueCard) {
    return (
      <div className="queue-answer mt-[18px] border-t pt-4">
        <AnswerLines card={card} hint={hint} isRedesigned={isRedesigned} />
      </div>
    );
  }
  // Without an answer not even the dividing border is drawn.
  if (!answer) return null;
  return (
    <div className="queue-answer mt-[18px] border-t pt-[18px]" data-is-answer>
      {isRevealed ? (
        <CardText zib={card.item.q} text={answer} className="animate-appear" />
      ) : (
        <div className="queue-text">
          <HiddenAnswer hint={hint} />
        </div>
      )}
    </div>
  );
}
