/*
 * Renders the tutorials of one category at a time, with material of its own around each:
 * flashcards get an introduction and example cards, notes get the list of typed symbols. The
 * category follows from two session values, so openTutorial can steer the page from outside and
 * the segmented control can change it from within. Texts come from tutorials(), and each action in
 * them is looked up as a key hint when its row renders. Buttons that write documents run through
 * orTell, which turns a failure into a toast.
 */
import { type ReactElement, useState } from "react";
import { useKeyHint } from "#client/editor/keys/key_bindings.ts";
import { getTypedSigns } from "#client/editor/line/input/typed_signs.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { KeyHint } from "#client/ui/controls/key_hint.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { Page, PageTitle } from "#client/ui/display/page.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { saveTypedCard, tryFlashcardsDocument } from "../demo_cards/try_flashcards.ts";
import { FlashcardsInNotesIntro } from "../notes_flow/flashcards_in_notes_intro.tsx";
import { FirstTasks } from "./first_tasks.tsx";
import { setOpenTutorialCategory, type Tutorial, type TutorialCategory, tutorials } from "./topics.ts";

/** How to use the program, for somebody alone with it. Nothing comes into the notes but by the buttons that say so. */
export function TutorialsPage(): ReactElement {
  const all = tutorials();
  // Both session values are read reactively, so asking for another tutorial while the page is open
  // changes it in place.
  const asked = useReactive(() => FastSession.openLeftSidebarTutorial.get(), [], "openLeftSidebarTutorial");
  const chosen = useReactive(() => FastSession.openLeftSidebarTutorialCategory.get(), [], "openTutorialCategory");
  // A choice by hand comes first, then the category of the topic asked for, then flashcards. With
  // nothing chosen and SwapUpDown asked for, this gives "notes"; once "flashcards" is chosen, the
  // topic no longer matters. An absent topic matches no tutorial and ends at the default.
  const category: TutorialCategory = chosen ?? all.find(({ topic }) => topic === asked)?.category ?? "flashcards";
  return (
    <Page>
      <div className="flex flex-col gap-8">
        <header>
          <PageTitle>{translate("Tutorials")}</PageTitle>
          <div className="mt-5 empty:hidden">
            <FirstTasks />
          </div>
          <div className="mt-5 max-w-[320px]">
            <SegmentedControl
              theme="pill"
              aria-label={translate("Tutorials")}
              value={category}
              segments={[
                { value: "flashcards", label: translate("Flashcards") },
                { value: "notes", label: translate("Notes") },
              ]}
              onSelect={setOpenTutorialCategory}
            />
          </div>
        </header>
        {category === "flashcards" && (
          <>
            <FlashcardsInNotesIntro
              onPractice={(card) => orTell(async () => (await saveTypedCard(card)).practiceAll())}
            />
            <CardKinds />
          </>
        )}
        {all
          .filter((tutorial) => tutorial.category === category)
          .map((tutorial) => (
            <TutorialText key={tutorial.topic} tutorial={tutorial} isAskedFor={tutorial.topic === asked} />
          ))}
        {category === "notes" && <TypedSigns />}
      </div>
    </Page>
  );
}

/**
 * Keeps a busy state of its own, so that only this button shows the loading sign while the
 * examples are made.
 */
function CardKinds(): ReactElement {
  const [isBusy, setBusy] = useState(false);
  const open = async () => {
    setBusy(true);
    // The document has to be there before it can be zoomed into, and both steps sit inside orTell
    // so that a failure of either is told.
    await orTell(async () => (await tryFlashcardsDocument()).zoomIntoZib());
    // Reached after a failure too, since orTell doesn't pass errors on. Otherwise the button would
    // go on loading.
    setBusy(false);
  };
  return (
    <section>
      <h2 className="font-semibold text-lg">{translate("One card of each kind")}</h2>
      <p className="mt-1 text-base zq-clr-content-secondary">
        {translate(
          "Clozes, lists, choices, covered pictures: see how they look in a document, change them and practice them. The document is yours, and you can delete it at any time.",
        )}
      </p>
      <Button kind="outline" className="mt-4" isLoading={isBusy} onClick={() => void open()}>
        {translate("Open the examples")}
      </Button>
    </section>
  );
}

interface TutorialTextProps {
  tutorial: Tutorial;
  /**
   * True for the tutorial whose topic is stored in the session, and so for one at most.
   */
  isAskedFor: boolean;
}

function TutorialText({ isAskedFor, tutorial: { keys, paragraphs, title } }: TutorialTextProps): ReactElement {
  // The section scrolls itself into view once its element exists. With "nearest" the page moves
  // only as far as it must, and not at all when the section is already visible. React also calls a
  // ref with null, hence the optional call, and void keeps the callback from returning a value.
  return (
    <section ref={(element) => void (isAskedFor && element?.scrollIntoView({ block: "nearest" }))}>
      <h2 className="font-semibold text-lg">{title}</h2>
      {paragraphs.map((paragraph) => (
        <p key={paragraph} className="mt-1 text-base zq-clr-content-secondary">
          {paragraph}
        </p>
      ))}
      <ul className="mt-3 flex flex-wrap gap-x-6 gap-y-2 text-ui">
        {keys.map((key) => (
          <KeyRow key={key.action} {...key} />
        ))}
      </ul>
    </section>
  );
}

/**
 * A component for each row, because useKeyHint is a hook and the number of keys differs between
 * tutorials: a hook must not be called inside a loop. When there is no hint for the action, the
 * label stands alone.
 */
function KeyRow({ action, label }: Tutorial["keys"][number]): ReactElement {
  const keys = useKeyHint(action);
  return (
    <li className="flex items-center gap-2">
      {label}
      {keys && <KeyHint keys={keys} />}
    </li>
  );
}

/**
 * The list is asked for at each render and not copied here, so it follows what getTypedSigns
 * offers. The signs serve as React keys and must therefore be distinct.
 */
function TypedSigns(): ReactElement {
  return (
    <section>
      <h2 className="font-semibold text-lg">{translate("What you can type")}</h2>
      <p className="mt-1 text-base zq-clr-content-secondary">
        {translate("In any line, these symbols do the work of a menu.")}
      </p>
      <ul className="mt-3 grid grid-cols-2 gap-x-6 gap-y-2 text-ui">
        {getTypedSigns().map(({ name, signs }) => (
          <li key={signs} className="flex items-baseline gap-3">
            <code className="w-7 shrink-0 font-mono font-semibold">{signs}</code>
            {name}
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * Resolves whether the act succeeds or fails, so a caller can run its cleanup afterwards but can't
 * learn the outcome from it.
 */
async function orTell(act: () => Promise<unknown>): Promise<void> {
  try {
    // Awaiting inside the try is what catches a rejected promise; returning it unawaited would let
    // the error through.
    await act();
  } catch (error) {
    toast.error(messageOf(error));
  }
}
