/*
 * Carries out what can be done with one section of a source: reading it, practising and changing
 * its cards, quizzes, and skipping topics. Nearly every action goes through one private runner,
 * which records the use, awaits the work and shows a failure as a toast. An instance holds one
 * source and one section object, and the actions take ids, pages and flags from these. Practice
 * also hands on a callback that offers the next activity once the cards are open. Several actions
 * import their module only when they are called.
 */
import { Cards } from "#client/cards/card/card_collection.ts";
import { pages } from "#client/model/decks/needs.ts";
import { openFilteredQueue } from "#client/model/decks/practice_entries.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { openLessonSection } from "../lessons/open_lesson.ts";
import { learningPlace, sourceReading } from "../needs.ts";
import { isAiCallError } from "../plan/pipeline/learning_prompt.ts";
import { countPhoneStep } from "../plan/state/phone_steps.ts";
import {
  learnPdfPageClearSectionFlashcardsDocZibId,
  learnPdfPageSetSectionDidOpenRead,
  learnPdfPageSetSectionSkippedTopics,
  markTopicsRead,
  skipTopics,
} from "../plan/state/plan_sections.ts";
import { leaveOutSection } from "../plan/state/source_state.ts";
import type { TopicEntry } from "../plan/state/topic_tree.ts";
import { navigateToLearnSummary } from "../plan/summaries/open_summary.ts";
import { openQuizOfSource } from "../quizzes/open_quiz.ts";
import type { QuizRequestOptions } from "../quizzes/writing/quiz_options.ts";
import { offerNextActivity } from "./after_cards.ts";
import { beginGuidedReading } from "./guided_reading.tsx";
import { addExtraCards, runLearnPdfFlashcardsForSection } from "./section_cards.ts";

/** What the buttons of a section do. A failure is told. */
export class SectionActions {
  constructor(
    private readonly source: ZibObject,
    private readonly section: LearnPdfSection,
  ) {}

  /**
   * An arrow function in a field, like the other actions, so it can be handed to a button without
   * losing `this`.
   */
  readSource = () =>
    this.run("LearnPDFPageClickedReadPDF", async () => {
      countPhoneStep("SourceTabOpened");
      // Page numbers below 1 are passed over: [0, 3, 4] opens page 3. With none left, the source
      // itself is opened.
      const page = this.section.pageNumbers?.find((each) => each >= 1);
      if (page) await sourceReading().openAtPage(this.source, page);
      else await this.source.zoomIntoZib();
      // Comes after the opening, so a section whose pages failed to open is not marked as read.
      await learnPdfPageSetSectionDidOpenRead(this.source._id, this.section.sectionId);
    });

  /** With its pages beside the source, and the way on from there. */
  readPages = () => {
    // Both are needed for guided reading: an uploaded file and at least one page number. Otherwise
    // the source just opens. The guided reading is set before the reader is asked for a page.
    const isPdf = this.source.hasPowerup(BuiltInPowerupCode.UploadedFile);
    if (isPdf && this.section.pageNumbers?.length) beginGuidedReading(this.source._id, this.section);
    return this.readSource();
  };

  readSummary = (focusedTopics?: readonly string[]) =>
    this.run("LearnPDFPageClickedReadSummary", async () => {
      // Without focused topics the field is undefined. Only this way of opening the summary marks
      // the section as opened for reading; `readAbout` marks topics instead.
      navigateToLearnSummary(this.source, this.section, { focusedTopics });
      await learnPdfPageSetSectionDidOpenRead(this.source._id, this.section.sectionId);
    });

  openLesson = () =>
    this.run("LearnPDFPageClickedInteractiveLearn", () => openLessonSection(this.source, this.section));

  explainInOwnWords = () =>
    this.run(undefined, async () => {
      const { sectionId } = this.section;
      pages().open("Next.feynmanSection", {}, { zibId: this.source._id, sectionId });
    });

  practise = () =>
    this.run("LearnPDFPageClickedFlashcards", async () => {
      countPhoneStep("FlashcardsTabOpened");
      const { section, source } = this;
      // Finds the deck or has it written, then opens it. `offerNext` runs after practice has been
      // opened. No deck comes back when the section is not found in the stored plan, and then
      // nothing more is offered.
      const deck = await runLearnPdfFlashcardsForSection({ source, section, onOpened: this.offerNext });
      if (!deck) return;
      const [{ offerRestOfLesson }, { readPdfLessonState }] = await Promise.all([
        import("../lessons/sections/practise_sections.ts"),
        import("../lessons/sections/lesson_states.ts"),
      ]);
      // Includes cards still waiting to be learned. The set goes along with the lesson's state, so
      // that the offer can tell which cards belong to this deck.
      const practised = new Set(await deck.allCardIdsInDeck({ includeNeedToLearnCards: true }));
      await offerRestOfLesson(source, [section], readPdfLessonState(await source.childrenZibAsync()), practised);
    });

  /** Those that its notes have already. */
  practiseExisting = (cardIds: readonly string[]) =>
    this.run("LearnPDFPageClickedFlashcards", async () => {
      const cards = await Cards(this.source.owner).findManyAsync([...cardIds]);
      // The place for learning is hidden before the queue opens, as it is when a whole deck is
      // practised.
      learningPlace().hideUntilBack();
      // Where none is due, all of them come: they were asked for.
      openFilteredQueue(cardIds, this.source.owner, { all: !cards.some((card) => card.isDue()) });
      await this.offerNext();
    });

  addExtraCards = () =>
    this.run("LearnPDFPageClickedFlashcards", async () => {
      // Undefined when no kept-back cards are left, and then no toast appears. A count of 0 is
      // silent too.
      const count = await addExtraCards(this.source, this.section.sectionId);
      if (!count) return;
      toast.success(count === 1 ? translate("Added 1 card.") : translate("Added {{count, number}} cards.", { count }));
    });

  removeUnpractisedCards = () =>
    this.run(undefined, async () => {
      // Unlike `addExtraCards`, this reports a count of 0 as well, since it tells that all cards
      // have been practised.
      const { removeUnpracticedClassicFlashcards } = await import("../lessons/sections/practise_sections.ts");
      const count = await removeUnpracticedClassicFlashcards(this.source, this.section);
      if (count === 0) toast.info(translate("All flashcards of this section have been practiced."));
      else if (count === 1) toast.success(translate("Removed 1 flashcard."));
      else toast.success(translate("Removed {{count, number}} flashcards.", { count }));
    });

  /** All its cards were deleted. */
  writeCardsAnew = () =>
    this.run("LearnPDFPageClickedFlashcards", async () => {
      // Must come before the call below, which looks for a deck with cards and writes only when it
      // finds none. That call takes just the id from `section` and loads the rest afresh, so the
      // older object held here does no harm.
      await learnPdfPageClearSectionFlashcardsDocZibId(this.source._id, this.section.sectionId);
      await runLearnPdfFlashcardsForSection({ source: this.source, section: this.section, onOpened: this.offerNext });
    });

  editCards = () =>
    this.run("LearnPDFPageClickedEditFlashcards", async () => {
      // Uses the deck id on the section object held here. If no such deck is found, nothing opens.
      const deck = await getZibCollection(this.source.owner).findOneAsync(this.section.flashcardsDocZibId);
      await deck?.zoomIntoZib();
    });

  /**
   * The event can be replaced, so that a quiz started from elsewhere is counted under another
   * name.
   */
  takeQuiz = (options: QuizRequestOptions = {}, event = "LearnPDFPageClickedQuiz") =>
    this.run(event, async () => {
      const { runLearnPdfSectionQuiz } = await import("../quizzes/writing/quiz_runner.ts");
      await runLearnPdfSectionQuiz({ zib: this.source, section: this.section, options });
    });

  /** Asks first what it is to ask. */
  setUpQuiz = (options: QuizRequestOptions = {}) =>
    this.run(undefined, async () => {
      const { openSectionQuizSetup } = await import("../quizzes/setup/section_quiz_setup.tsx");
      // What was chosen is spread last and wins over the options given before. Use is recorded
      // only when the quiz starts, by `takeQuiz`, not when the setup opens.
      openSectionQuizSetup(this.section, (chosen) => this.takeQuiz({ ...options, ...chosen }));
    });

  resumeQuiz = (examId: string) =>
    this.run("LearnPDFPageClickedQuiz", async () => openQuizOfSource(examId, this.source));

  /** Of some topics only, on which questions were answered wrongly. */
  readAbout = (topics: readonly TopicEntry[]) =>
    this.run("LearnPDFPageClickedReadTargetedSummary", async () => {
      // Paths mark the topics in the stored section, titles tell the summary what to dwell on.
      // Marking comes first: if it fails, the summary does not open.
      const paths = topics.map(({ path }) => path);
      await markTopicsRead(this.source._id, this.section.sectionId, paths);
      const focusedTopics = topics.map(({ topic }) => topic.title);
      navigateToLearnSummary(this.source, this.section, { focusedTopics });
    });

  /** The same in the source itself. */
  readPagesAbout = async (topics: readonly TopicEntry[]) => {
    // Use is recorded further on, by `readSource`, under the same event as plain reading.
    const paths = topics.map(({ path }) => path);
    await markTopicsRead(this.source._id, this.section.sectionId, paths);
    await this.readPages();
  };

  /**
   * Takes the paths of the given topics, while `bringBackTopics` passes an empty list for the
   * whole section.
   */
  skip = (topics: readonly TopicEntry[]) =>
    this.run("LearnPDFPageClickedSkipTopics", () =>
      skipTopics(
        this.source._id,
        this.section.sectionId,
        topics.map(({ path }) => path),
        "sheet",
      ),
    );

  bringBackTopics = () =>
    this.run(undefined, () =>
      learnPdfPageSetSectionSkippedTopics(this.source._id, this.section.sectionId, [], "sheet"),
    );

  /**
   * Sends the opposite of the flag on the section held here. An unset flag counts as wanted, so
   * the first press leaves the section out.
   */
  toggleLeftOut = () =>
    this.run(undefined, () => leaveOutSection(this.source._id, this.section.sectionId, !this.section.dontWantToLearn));

  /**
   * Hands over this instance, so that the next activity can call its actions. The fields above
   * read it only when they are called, so it may stand below them.
   */
  private readonly offerNext = () => offerNextActivity(this.source, this.section.sectionId, this);

  /**
   * Use is recorded before the action and not awaited, so failed attempts count too. An action
   * that fails still ends in a resolved promise: callers cannot tell from it whether the work was
   * done.
   */
  private async run(event: string | undefined, action: () => Promise<unknown>): Promise<void> {
    if (event) void recordUsage(event);
    try {
      await action();
    } catch (error) {
      // The call itself has told of its failure.
      if (!isAiCallError(error)) toast.error(messageOf(error));
    }
  }
}
