/*
 * Renders one card of a zib as a small preview that flips on click. The revealed flag is the
 * single piece of state: it feeds askedFaceOf, which gives the question, answer and hint to draw,
 * and it decides between the blank and the answer with the lines below it. The blank gets the
 * reveal function through QueueRevealContext.
 */
import { type ReactElement, useState } from "react";
import { cardTypesInZib } from "#client/cards/card_set/card_types.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { askedFaceOf } from "../card/asked_face.ts";
import "./card.css";
import { LinesBelow } from "./answer_lines_view.tsx";
import { CardText } from "./card_text_view.tsx";
import { FillInTheBlank, QueueRevealContext } from "./fill_in_the_blank.tsx";

/** The first card of a note, to look at: a click turns it over, and back. Nothing is graded. */
export function ZibCardView({ zib }: { zib: ZibObject }): ReactElement {
  const [isRevealed, setIsRevealed] = useState(false);
  // Sets true rather than toggling. If a press on the blank also reaches the card's click handler,
  // that handler computes !isRevealed from the same render, which is true as well, so the two
  // agree and the card stays open.
  const reveal = () => setIsRevealed(true);
  const face = useReactive(
    () => {
      const q = zib.reactOnUpdates() ?? zib;
      // A zib without card types is still shown, as a forward card.
      return askedFaceOf({ q, cardType: cardTypesInZib(q)[0] ?? FORWARD_CARD_TYPE }, { isRevealed });
    },
    [zib, isRevealed],
    "zibCardFace",
  );
  return (
    <QueueRevealContext value={reveal}>
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the blank can be pressed by keys */}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: as above */}
      <div
        className="queue-card rounded-lg border zq-clr-background-elevated"
        onClick={() => setIsRevealed(!isRevealed)}
      >
        <div className="queue-question">
          <CardText zib={zib} text={face.question} revealed={isRevealed} />
        </div>
        {face.answer &&
          (isRevealed ? (
            <CardText zib={zib} text={face.answer} className="queue-answer mt-3" />
          ) : (
            <FillInTheBlank hint={face.hint} dontScrollInfoView />
          ))}
        {isRevealed && <LinesBelow zib={zib} className="queue-details mt-3.5" />}
      </div>
    </QueueRevealContext>
  );
}
