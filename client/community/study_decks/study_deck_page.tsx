/*
 * Shows one study deck from the community and lets the reader work through it by summary,
 * flashcards and quiz. StudyDeckPage fetches the deck by its id and hands it to Deck, or to
 * OutOfReach when the fetch fails. Deck holds the open step and looks up reactively whether the
 * deck is saved in the reader's notes, which decides the menu, the nudge to save and the progress
 * shown. Practising and quizzes work on the saved copy, so their buttons save the deck first, and
 * send who is signed out to sign up instead.
 */
import { type ReactElement, useEffect, useMemo, useState } from "react";
import { toQuestionAndAnswer } from "#client/ai/cards/generated_cards.ts";
import { learnPdfPageSetSectionDidOpenRead } from "#client/learning/plan/state/plan_sections.ts";
import { openOneByOneTextPracticeExamPDF, openQuizAfterWait } from "#client/learning/quizzes/open_quiz.ts";
import { startNewQuiz } from "#client/learning/quizzes/setup/new_quiz.ts";
import { practiseAfterWait } from "#client/learning/reading/section_cards.ts";
import { pages } from "#client/model/decks/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { Page, PageTitle } from "#client/ui/display/page.tsx";
import { useAsync, useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronLeftIcon, LayersIcon, SidebarMoreIcon, TargetIcon } from "#client/ui/icons/icons.ts";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import { surroundingWindow } from "#client/ui/needs.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { openRatingDialog, openSaveStudyDeckDialog } from "./deck_dialogs.tsx";
import { TopicProgressList, useDeckProgress } from "./deck_progress.tsx";
import {
  CommunityV2StudyDeckGoNextWidget,
  learningSteps,
  openSpeedLearnIntroduction,
  type Step,
  StepCards,
} from "./learning_steps.tsx";
import { SaveNudge } from "./save_nudge.tsx";
import {
  deleteSavedStudyDeck,
  ensureCommunityV2StudyDeckFlashcards,
  ensureCommunityV2StudyDeckSaved,
  findSavedStudyDeckZib,
  getOrCreateStudyDeckQuizExam,
} from "./saved_decks.ts";
import { fetchStudyDeck, type StudyDeck, studyDeckSectionId } from "./study_deck.ts";

/** A ready-made deck about a topic: to be read, practised and asked about, and saved by who wants to keep it. */
export function StudyDeckPage({ studyDeckId }: { studyDeckId: string }): ReactElement {
  // The deck as the rating dialog hands it back. It takes precedence over the fetched one below,
  // so a new rating shows without a second fetch.
  const [rated, setRated] = useState<StudyDeck>();
  const loaded = useAsync(async () => {
    try {
      return await fetchStudyDeck(studyDeckId);
    } catch (error) {
      console.warn("A study deck could not be loaded", error);
      // The failure becomes a value of its own, which leaves undefined to mean that the fetch has
      // not ended. Without it the spinner and the failure could not be told apart.
      return "failed" as const;
    }
  }, [studyDeckId]);
  if (!loaded) return <CenteredSpinner />;
  if (loaded === "failed") return <OutOfReach studyDeckId={studyDeckId} />;
  return <Deck studyDeck={rated ?? loaded} onRated={setRated} />;
}

/** Who has saved the deck comes here from the note, and still has the cards and all that was written below it. */
function OutOfReach({ studyDeckId }: { studyDeckId: string }): ReactElement {
  // Needs nothing but the id, since there is no deck to ask here. The button below appears only if
  // a saved copy is found.
  const savedZib = useReactive(() => findSavedStudyDeckZib(studyDeckId), [studyDeckId], "savedStudyDeck");
  // The note of a saved deck leads to this page, so it is opened without that detour. Otherwise
  // the reader would come back to the same failure.
  const openNotes = () => savedZib?.zoomIntoZib({ skipSpecialPageNavigation: true });
  return (
    <EmptyState
      icon={LayersIcon}
      title={translate("Failed to load this study deck.")}
      action={savedZib && <Button onClick={() => void openNotes()}>{translate("Open in my notes")}</Button>}
    >
      {translate("It may be gone, or the server is out of reach.")}
    </EmptyState>
  );
}

/**
 * Draws two views from one state: without a step, the cards of the steps with progress, key
 * concepts and the first 4 flashcards; with a step, that step alone and its buttons. Saving,
 * rating and deleting work from either view.
 */
function Deck({ onRated, studyDeck }: { studyDeck: StudyDeck; onRated(deck: StudyDeck): void }): ReactElement {
  // Both are read in one reactive function, so signing in, saving or deleting redraws the page
  // without any state to keep in step by hand.
  const { canSave, savedZib } = useReactive(
    () => ({ canSave: !isSignedOut(), savedZib: findSavedStudyDeckZib(studyDeck._id) }),
    [studyDeck._id],
    "StudyDeckPage",
  );
  // Progress, newly written questions and the mark for having read all use this one id, so they
  // speak of the same section of the saved deck.
  const sectionId = studyDeckSectionId(studyDeck);
  const progress = useDeckProgress(savedZib, sectionId);
  // Undefined stands for the view of all steps, to which the back button returns by setting it so.
  const [step, setStep] = useState<Step>();
  // One flag for the three forms of the nudge: who closes the banner is not asked again by the
  // pill or the note while this page stays open.
  const [isNudgeClosed, setNudgeClosed] = useState(false);
  // Serves the main button of two steps: on "quiz" it opens the exam made from the deck, on
  // "flashcards" it practises the cards. The summary has no such button.
  const start = useAsyncAction(async () => {
    if (!canSave) return signUpForDeck(studyDeck._id);
    // Taken before the first wait, so that the opening functions get the visit in which the button
    // was pressed, and not whichever one is current when saving and preparing are done.
    const visit = pages().visit();
    try {
      // A copy that exists is used again. Both branches below need the saved document, so nothing
      // can be prepared before this has ended.
      const saved = savedZib ?? (await ensureCommunityV2StudyDeckSaved({ studyDeck }));
      const deck = { savedZib: saved, studyDeck };
      const isQuiz = step === "quiz";
      if (isQuiz) {
        const examId = await getOrCreateStudyDeckQuizExam(deck);
        await openQuizAfterWait(visit, () => openOneByOneTextPracticeExamPDF(examId, saved._id));
      } else {
        const cards = await ensureCommunityV2StudyDeckFlashcards(deck);
        await practiseAfterWait(visit, () => cards.practiceAll());
      }
    } catch (error) {
      // An error may carry no text of its own, and an empty toast would tell nothing.
      toast.error(messageOf(error) || translate("Failed to prepare flashcards."));
    }
  });
  // Without questions there is no quiz to take: that button is left out, and writing new questions
  // becomes the primary one.
  const hasQuestions = studyDeck.quiz.length > 0;
  // Needs no questions in the deck, as the new quiz is started from the section of the saved copy.
  // It therefore saves first, as practising does.
  const write = useAsyncAction(async () => {
    if (!canSave) return signUpForDeck(studyDeck._id);
    try {
      const saved = savedZib ?? (await ensureCommunityV2StudyDeckSaved({ studyDeck }));
      await startNewQuiz(saved._id, sectionId);
    } catch (error) {
      toast.error(messageOf(error));
    }
  });
  // Some save the deck while they read it.
  const isReadingSaved = step === "summary" && progress !== undefined;
  // Marks the section as read once the summary is open, the deck is saved and its progress is
  // there. If the deck is saved halfway through reading, the change of savedZib and progress runs
  // this again. The dependency is a boolean and not the progress itself, so that further progress
  // does not repeat the mark.
  useEffect(() => {
    if (savedZib && isReadingSaved) void learnPdfPageSetSectionDidOpenRead(savedZib._id, sectionId);
  }, [savedZib, isReadingSaved, sectionId]);
  // Serves both saving and moving. For an unsaved deck the folder and the document are both
  // undefined; for a saved one the dialog learns where it stands now.
  const openSave = async () => openSaveStudyDeckDialog(studyDeck, await savedZib?.parentZibAsync(), savedZib);
  // Gives false when there is nothing to urge, which React draws as nothing. The three places that
  // call it exclude one another: the banner stands without a step, the pill below the summary, the
  // note below the other steps.
  const nudge = (form: "banner" | "note" | "pill") =>
    canSave &&
    !savedZib &&
    !isNudgeClosed && <SaveNudge form={form} onSave={() => void openSave()} onDismiss={() => setNudgeClosed(true)} />;
  // The introduction receives setStep, so it can lead straight into a step. With it in front, the
  // menu has three entries for an unsaved deck; for a saved one it has four and a divider.
  const options = () => [
    { label: translate("How to learn with it"), action: () => openSpeedLearnIntroduction(setStep) },
    ...deckMenu({ savedZib, openSave, rate: () => openRatingDialog(studyDeck, onRated) }),
  ];
  // The field can hold something other than text, which must not reach the paragraph under the
  // title.
  const subject = typeof studyDeck.subjectInfo === "string" ? studyDeck.subjectInfo : undefined;
  return (
    <div className="flex h-full flex-col">
      {!step && nudge("banner")}
      <div className="min-h-0 flex-1">
        <Page>
          <header className="flex items-start gap-3">
            <div className="min-w-0 flex-1">
              <PageTitle>{studyDeck.title}</PageTitle>
              {subject && <p className="mt-2 text-ui zq-clr-content-secondary">{subject}</p>}
            </div>
            {canSave && (
              <Menu options={options}>
                <IconButton icon={SidebarMoreIcon} label={translate("More")} />
              </Menu>
            )}
          </header>
          {step ? (
            <>
              <div className="-ms-2 mt-6 flex w-[360px] max-w-full items-center gap-2">
                <IconButton icon={ChevronLeftIcon} label={translate("All steps")} onClick={() => setStep(undefined)} />
                <SegmentedControl<Step>
                  theme="pill"
                  segments={learningSteps().map(({ id, label }) => ({ value: id, label }))}
                  value={step}
                  onSelect={setStep}
                  aria-label={translate("Step")}
                />
              </div>
              {step === "summary" && (
                <ReplyView className="mt-6 select-text">
                  {studyDeck.summary_markdown || studyDeck.filtered_outline}
                </ReplyView>
              )}
              {step === "flashcards" && <FlashcardRows studyDeck={studyDeck} shownAtFirst={ROWS_AT_ONCE} />}
              {step === "quiz" && (
                <p className="mt-6 text-ui zq-clr-content-secondary">
                  {studyDeck.quiz.length === 1
                    ? translate("1 question")
                    : translate("{{count, number}} questions", { count: studyDeck.quiz.length })}
                </p>
              )}
              {step !== "summary" && (
                <div className="mt-6 flex flex-wrap gap-2">
                  {(step !== "quiz" || hasQuestions) && (
                    <Button kind="primary" isLoading={start.isLoading} onClick={() => void start.run()}>
                      {step === "quiz" ? translate("Take Quiz") : translate("Practice")}
                    </Button>
                  )}
                  {step === "quiz" && (
                    <Button
                      kind={hasQuestions ? undefined : "primary"}
                      isLoading={write.isLoading}
                      onClick={() => void write.run()}
                    >
                      {translate("Write new questions")}
                    </Button>
                  )}
                </div>
              )}
              {nudge(step === "summary" ? "pill" : "note")}
              <CommunityV2StudyDeckGoNextWidget after={step} onOpen={setStep} />
            </>
          ) : (
            <>
              <StepCards progress={progress} onOpen={setStep} />
              {progress && <TopicProgressList section={progress.section} />}
              <KeyConcepts studyDeck={studyDeck} />
              <FlashcardRows studyDeck={studyDeck} shownAtFirst={4} />
            </>
          )}
        </Page>{" "}
      </div>
    </div>
  );
}

/** What is practised is kept in somebody's notes. A visitor comes back here with an account. */
function signUpForDeck(studyDeckId: string): void {
  // The path carries the deck's id but not the open step, and nothing is saved on the way. Who
  // returns starts at the view of all steps and presses the button again.
  const redirectTo = surroundingWindow().pathForRouteName("StudyDeck", { studyDeckId });
  pages().open("SignUp", {}, { source: "SaveToNotes", redirectTo });
}

interface DeckMenuOptions {
  /**
   * Undefined while the deck is not in the reader's notes; this alone chooses between the two
   * menus.
   */
  savedZib: ZibObject | undefined;
  openSave(): Promise<void>;
  rate(): void;
}

function deckMenu({ openSave, rate, savedZib }: DeckMenuOptions): MenuEntry[] {
  const stars: MenuEntry = { label: translate("Rate this deck"), action: rate };
  if (!savedZib) return [{ label: translate("Save Study Deck"), action: () => void openSave() }, stars];
  // Asks first, because the flashcards go with the deck. The page stays open afterwards, and the
  // community's deck can still be read on it.
  const remove = async () => {
    if (await confirmUser(translate("Delete the saved deck with its flashcards?"), { buttonKind: "danger" })) {
      await deleteSavedStudyDeck(savedZib);
    }
  };
  return [
    { label: translate("Move saved deck"), action: () => void openSave() },
    stars,
    "divider",
    { label: translate("Delete"), isDangerous: true, action: () => void remove() },
  ];
}

/**
 * Lists the terms of a deck by group, and draws nothing if either list is empty. Group titles, and
 * the terms within a group, serve as React keys and so are taken to be distinct.
 */
function KeyConcepts({ studyDeck: { keyTopicGroups, keyTopics } }: { studyDeck: StudyDeck }): ReactElement | null {
  if (keyTopics.length === 0 || keyTopicGroups.length === 0) return null;
  // The number of groups goes through a CSS variable, since Tailwind needs class names that are
  // fixed in the source. With 3 groups a wide container shows 3 equal columns; a narrow one stacks
  // them. The cast to string widens the key, as React's style type does not know custom
  // properties.
  return (
    <section className="border-b py-8" style={{ ["--groups" as string]: keyTopicGroups.length }}>
      <h2 className="mb-4 flex items-center gap-2 font-semibold text-ui">
        <TargetIcon size={16} className="zq-clr-content-secondary" />
        {translate("Key Concepts")}
      </h2>
      <div className="grid gap-6 @2xl:grid-cols-[repeat(var(--groups),minmax(0,1fr))]">
        {keyTopicGroups.map(({ title, topicTerms }) => (
          <div key={title}>
            <h3 className="mb-1 text-sm zq-clr-content-secondary">{title}</h3>
            <ul>
              {topicTerms.map((term) => (
                <li key={term} className="py-1 text-base">
                  {term}
                </li>
              ))}
            </ul>
          </div>
        ))}
      </div>
    </section>
  );
}

/** Nobody knows how many cards a stranger's deck has. */
const ROWS_AT_ONCE = 100;

interface FlashcardRowsProps {
  studyDeck: StudyDeck;
  /**
   * Read only when the list is mounted: 4 in the view of all steps, 100 in the flashcards step.
   * Changing between the two mounts a new list, so the count starts again.
   */
  shownAtFirst: number;
}

/** Fronts and backs, as somebody wrote them: without headings, and with links in place of pictures. */
function FlashcardRows({ shownAtFirst, studyDeck }: FlashcardRowsProps): ReactElement | null {
  // Grows by 100 with each press. Of 250 cards the flashcards step shows 100 "and 150 more", then
  // 200 "and 50 more", then the whole list without the button.
  const [numShown, setNumShown] = useState(shownAtFirst);
  // Items that give no question and answer are dropped here, so the numbers below count what can
  // be shown and not what the deck holds.
  const cards = useMemo(() => studyDeck.cards.flatMap((item) => toQuestionAndAnswer(item) ?? []), [studyDeck]);
  if (cards.length === 0) return null;
  // Slicing past the end is harmless: with 250 cards and numShown at 300 it gives 250, and the
  // equal lengths hide the button.
  const shown = cards.slice(0, numShown);
  return (
    <section className="py-8">
      <h2 className="mb-2 flex items-center gap-2 font-semibold text-ui">
        <LayersIcon size={16} className="zq-clr-content-secondary" />
        {translate("Flashcards")}
      </h2>
      {shown.map(({ answer, question }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: cards have no names, and their order never changes
        <div key={index} className="grid select-text gap-x-6 border-b py-2 last:border-0 @2xl:grid-cols-[1fr_2fr]">
          <ReplyView className="font-medium" inline>
            {question}
          </ReplyView>
          <ReplyView className="zq-clr-content-secondary" inline>
            {answer}
          </ReplyView>
        </div>
      ))}
      {cards.length > shown.length && (
        <button
          type="button"
          className="mt-2 text-ui zq-clr-content-secondary"
          onClick={() => setNumShown(numShown + ROWS_AT_ONCE)}
        >
          {translate("and {{count, number}} more", { count: cards.length - shown.length })}
        </button>
      )}
    </section>
  );
}
