/*
 * Leads through the entries of `pages` by a place in that list: the keys for writing, a flashcard
 * to try and how practice works. The steps can be completed in two ways: `finish` on the last page
 * opens the notes, and practiseFirstCard leaves from the second page for the document with the new
 * card. Both mark the steps as over before they open anything. Skipping takes its own way through
 * skipOnboarding.
 */
import { type ReactElement, useState } from "react";
import { getTypedSigns } from "#client/editor/line/input/typed_signs.ts";
import { translate } from "#client/runtime/translate.ts";
import { KeyHint } from "#client/ui/controls/key_hint.tsx";
import { saveTypedCard, type TypedCard } from "../demo_cards/try_flashcards.ts";
import { PracticeExplainerPage } from "../explaining_pages.tsx";
import { markAsOver, skipOnboarding } from "../leaving.ts";
import { firstSteps } from "../needs.ts";
import { OnboardingPageFrame, StepPage } from "../page_frame.tsx";
import { countSlideshowEnd } from "../slideshow_end.ts";
import { FlashcardsInNotesIntro } from "./flashcards_in_notes_intro.tsx";

/** The first one is where the survey sends people: its name is stored. */
const pages = ["quotes", "flashcards", "practice"] as const;

/** The first steps of somebody who only wants to write. */
export function NotesOnboarding(): ReactElement {
  const [place, setPlace] = useState(0);
  // The place stays between 0 and 2: the last page isn't given `goOn`, and the first has no way
  // back. This is what the `!` relies on.
  const page = pages[place]!;
  const goOn = () => setPlace(place + 1);
  const finish = () => {
    markAsOver(page);
    countSlideshowEnd();
    firstSteps().openNotes();
  };
  // The page in view counts as done already, so the bar stands at a third, two thirds and then
  // full.
  return (
    <OnboardingPageFrame
      progress={(place + 1) / pages.length}
      onBack={place > 0 ? () => setPlace(place - 1) : undefined}
      onSkip={() => skipOnboarding(page)}
    >
      {page === "quotes" && <Writing onContinue={goOn} />}
      {page === "flashcards" && (
        <StepPage onSkipStep={goOn} skipStepLabel={translate("Go on without it")}>
          <div className="w-full text-start">
            <FlashcardsInNotesIntro onPractice={practiseFirstCard} />
          </div>
        </StepPage>
      )}
      {page === "practice" && <PracticeExplainerPage continueLabel={translate("Open my notes")} onContinue={finish} />}
    </OnboardingPageFrame>
  );
}

/** Who has written a card knows enough. It stands in their notes from now on. */
async function practiseFirstCard(typed: TypedCard): Promise<void> {
  // Saving comes first. If it fails, nothing is marked as over and the person is still on the page
  // with their line.
  const card = await saveTypedCard(typed);
  // Making the first cards takes a moment. Whoever has skipped meanwhile is elsewhere.
  if (firstSteps().areOver()) return;
  // The name is written out because this function stands outside the component and can't see
  // `page`. It is handed only to the flashcards page.
  markAsOver("flashcards");
  countSlideshowEnd();
  // A card without a parent is opened by its own id.
  firstSteps().openDocument(card.parent ?? card._id);
  await card.practiceAll();
}

function Writing({ onContinue }: { onContinue(): void }): ReactElement {
  const signs = getTypedSigns().filter(({ commandId }) => !commandId || commandId === "reference");
  // Takes the first sign that the filter leaves, so the order of getTypedSigns matters: one
  // without a command must come before the reference for the last row to show its keys.
  const [commands] = signs;
  const reference = signs.find(({ commandId }) => commandId === "reference");
  // Signs that aren't found leave `keys` undefined, and such a row isn't drawn.
  const rows = [
    { keys: "Enter", text: translate("A new line") },
    { keys: "Tab", text: translate("Puts a line below the one above it") },
    { keys: reference?.signs, text: translate("Links to another note") },
    { keys: commands?.signs, text: translate("Finds everything else") },
  ];
  return (
    <StepPage
      title={translate("Your notes, line by line")}
      subtitle={translate("Write down a thought, and put what belongs to it below. These keys are all you need.")}
      onContinue={onContinue}
    >
      <ul className="flex w-[340px] max-w-full flex-col gap-3 text-start text-base">
        {rows.map(
          ({ keys, text }) =>
            keys && (
              <li key={keys} className="flex items-center gap-4">
                <span className="flex w-14 justify-end">
                  <KeyHint keys={keys} />
                </span>
                {text}
              </li>
            ),
        )}
      </ul>
    </StepPage>
  );
}
