/*
 * Builds the texts and menu entries for practising many cards at once. One exported function only
 * picks a sentence for a kind of button. The other returns a heading with two entries, one that
 * records answers and one that doesn't, each with a tooltip listing the consequences. The flag for
 * selected cards passes through to the tooltips, where it changes wording alone. Which cards are
 * practised is up to the caller's start callback, which learns just the order and whether to
 * record.
 */
import type { ReactElement, ReactNode } from "react";
import { translate } from "#client/runtime/translate.ts";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";

/** What it means to practise cards outside of the day's practice. */

interface OfCards {
  /** Of those that the user has selected, not of a whole document. */
  onlySelectedCards?: boolean;
}

const bold = (text: ReactNode) => <b>{text}</b>;
const underlined = (text: ReactNode) => <u>{text}</u>;
/**
 * The keys are the tag names used in the translated strings below, so a tag added to a string
 * needs its renderer here too. That is why underline is spelled out while b is not.
 */
const marks = { b: bold, underline: underlined };

export function practiceKindDescription(
  buttonType: "practiceWithSRS" | "practiceAll" | "inOrder",
  { onlySelectedCards }: OfCards = {},
): string {
  // Each pair holds the wording for selected cards first and for the document second, and the
  // destructuring relies on that order. All six texts are translated on every call before the
  // button type picks one pair.
  const [ofSelected, ofDocument] = {
    practiceWithSRS: [
      translate("Practice the selected cards which are due for review."),
      translate("Practice the cards in this document which are due for review."),
    ],
    practiceAll: [
      translate("Practice the selected cards, including those which aren't due for review."),
      translate("Practice all of the cards in this document, including those which aren't due for review."),
    ],
    inOrder: [
      translate("Practice the selected cards in order, including those which aren't due for review."),
      translate("Practice all of the cards in this document in order, including those which aren't due for review."),
    ],
  }[buttonType];
  // A missing flag counts as false, so calling with "practiceAll" alone gives the sentence about
  // all cards in this document.
  return onlySelectedCards ? ofSelected! : ofDocument!;
}

const whichCards = ({ onlySelectedCards }: OfCards) =>
  onlySelectedCards ? translate("Selected cards will appear.") : translate("All cards in this document will appear.");

/**
 * Taking items out of the props leaves just the card options in the rest object, which is what the
 * opening sentence is chosen from.
 */
function WhatHappens({ items, ...ofCards }: OfCards & { items: readonly ReactNode[] }): ReactElement {
  return (
    <>
      <p>{whichCards(ofCards)}</p>
      <p className="mt-3">{translate("Kessaro will:")}</p>
      <ul className="list-disc ps-4">
        {items.map((item, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a list that stays
          <li key={i}>{item}</li>
        ))}
      </ul>
    </>
  );
}

function RecordAnswersTooltip(ofCards: OfCards): ReactElement {
  return (
    <div className="text-start">
      <WhatHappens
        {...ofCards}
        items={[
          translate<ReactElement>("<b>Record</b> your forgot/remembered choices", marks),
          translate<ReactElement>(
            "<b>Schedule</b> when you need to see them again by evaluating how well you know the cards.",
            marks,
          ),
        ]}
      />
      <p className="mt-3">{translate<ReactElement>("<b>You can safely practice multiple times.</b>", marks)}</p>
      <p>
        {translate<ReactElement>(
          "Your next scheduled time <underline>will not grow uncontrollably</underline>, no matter how many times you practice a card.",
          marks,
        )}
      </p>
    </div>
  );
}

function DontRecordAnswersTooltip(ofCards: OfCards): ReactElement {
  return (
    <div className="text-start">
      <WhatHappens
        {...ofCards}
        items={[
          translate<ReactElement>("<b>Not record</b> your forgot/remembered choices", marks),
          translate<ReactElement>("<b>Not change</b> spaced repetition history or dates.", marks),
        ]}
      />
    </div>
  );
}

interface PracticeAll extends OfCards {
  inOrder: boolean;
  start(way: { isRecorded: boolean; inOrder: boolean }): void;
}

/** Whether answers change when the cards come back. */
export function practiceAllMenuOptions({ inOrder, start, ...ofCards }: PracticeAll): MenuEntry[] {
  // Both entries hand on the same inOrder and differ in isRecorded. With inOrder true, the second
  // one calls start with isRecorded false and inOrder true.
  return [
    { heading: inOrder ? translate("In the order of the document") : translate("Practice All Flashcards") },
    {
      label: translate<ReactElement>("<b>Record</b> answer choices", marks),
      tooltip: <RecordAnswersTooltip {...ofCards} />,
      action: () => start({ isRecorded: true, inOrder }),
    },
    {
      label: translate<ReactElement>("<b>Don't record</b> answer choices", marks),
      tooltip: <DontRecordAnswersTooltip {...ofCards} />,
      action: () => start({ isRecorded: false, inOrder }),
    },
  ];
}
