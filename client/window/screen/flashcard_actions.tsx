/*
 * Opens the screens for flashcards, from the queue and the home to the card table and the exam
 * setup. Queues of chosen or due cards go through `practise`, and pages reach the window through
 * `showScreen` or, for the standalone queue, straight through `mount`. A function that waits for
 * data keeps the router's `context` from before and stops if it has changed, so that a late answer
 * does not replace the page to which the user has gone since.
 */
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { rememberFilteredQueueFollowUp } from "#client/queue/filtered_queue.ts";
import {
  LearnNewPage,
  QueueActions,
  QueuePage,
  StandaloneQueue,
  StreakHistoryPage,
} from "#client/queue/lazy_queue.tsx";
import { examProgress, type FlashcardsHomeProps, flashcardScreens, lessonChecks } from "#client/queue/needs.ts";
import { CardTable } from "#client/queue/overview/lazy_card_table.tsx";
import type { QueuePageProps } from "#client/queue/practice_screens/screen/queue_page.tsx";
import { queueSettings } from "#client/queue/queue_settings.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { trackSignificantEvent } from "#client/settings/usage/significant_events.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { provide } from "#libs/shared/service.ts";
import { requiredPages } from "../needs.ts";
import { isPractice } from "../routes/current_route.ts";
import { router } from "../routes/page_router.ts";
import type { RouteParams } from "../routes/route_table.ts";
import { mount } from "./mount.tsx";
import { showScreen } from "./show_screen.tsx";

// Runs when this module is first imported. The code that finds a check is itself loaded only when
// `find` is called.
provide(lessonChecks, {
  find: async (question) => (await import("#client/learning/lessons/review/extra_check.ts")).findExtraCheck(question),
});

export function practiseWhatIsDue(): void {
  LocalReactiveDataStore.sidebar.rightSidebarCollapsed.set(true);
  practise({});
}

export function practiseDeck(subQueueId: string, way: QueuePageProps): void {
  if (way.showInOrder) void queueSettings.numTimesUsedPracticeInOrder.set((count) => count + 1, NOT_FOR_UNDO);
  practise({ ...way, subQueueId });
}

/**
 * Grows by one with each call of `practise`. `mount` keeps the same layout in place, so two
 * practices with equal properties would otherwise look the same to the page; they get 1 and then
 * 2.
 */
let visits = 0;

export function practise(props: QueuePageProps): void {
  trackSignificantEvent("VISITED_QUEUE");
  showScreen(<QueuePage {...props} visit={++visits} />, { actions: <QueueActions /> });
}

/** What an exam's plan has left of one document today, or a few chosen cards. */
export async function learnFirst({ documentId, examId, order }: RouteParams, cards?: string): Promise<void> {
  const { context } = router.current();
  const owner = currentKnowledgeBaseId();
  // "a,,b" becomes a and b. Without `cards` the ids stay undefined, while an empty text gives an
  // empty list.
  const queue = { documentId, examId, cardIds: cards?.split(",").filter(Boolean) };
  const { getNeedToLearnQueueCards } = await import("#client/cards/learning_plan/need_to_learn_queue.ts");
  const { cardIds, hasMore } = await getNeedToLearnQueueCards(owner, queue);
  if (router.current().context !== context) return;
  // An order that is missing or unknown counts as in order; only "shuffled" turns that off.
  practise({ knowledgeBaseId: owner, cardIds, examId, subQueueAllMode: true, showInOrder: order !== "shuffled" });
  if (!hasMore) return;
  const { path } = router.current();
  rememberFilteredQueueFollowUp({
    label: translate("Learn more"),
    description: translate("Today's new cards are learned."),
    run: () => router.redirect(path),
  });
}

/**
 * The key gives another folder a fresh page instead of the state of the one before.
 */
export const chooseWhatToLearn = (folderId: string): void =>
  showScreen(<LearnNewPage key={folderId} folderId={folderId} />);

/** To where the user was before. Going back from there does not lead into a practice that is over. */
export function leavePractice(): void {
  const forgetPractice = () => router.forgetVisits(({ path }) => isPractice(path));
  // Has to come before `canGoBack` is asked, or an earlier practice could be the page to which it
  // leads.
  forgetPractice();
  if (router.canGoBack) router.back();
  else router.redirect(router.pathFor("Notes"));
  // The move has changed the history, so practices are taken out of it once more.
  forgetPractice();
}

export async function switchToBeautifulQueue(): Promise<void> {
  const { context } = router.current();
  const isStillWanted = () => router.current().context === context;
  await UserDataStoreUtils.waitUntilLoaded({ knowledgebaseId: currentKnowledgeBaseId() });
  if (isStillWanted()) await queueSettings.beautifulQueueContent.set(true, NOT_FOR_UNDO);
  const { setQueueDisplayMode } = await import("#client/queue/display_mode.ts");
  // Covers both waits, for the write and for the import.
  if (!isStillWanted()) return;
  setQueueDisplayMode("beautiful");
  router.redirect(router.pathFor("Flashcards"));
}

export function showHome(props: FlashcardsHomeProps, isBeginning: boolean): void {
  // `showScreen` asks this too, but only after the exam dates and the usage record would have been
  // touched.
  if (requiredPages().check()) return;
  if (isBeginning) {
    examProgress().removeExamDateFromDecksIfItHasPassed();
    void recordUsage(Trackables.OpenedFlashcardHome);
  }
  const FlashcardsHome = flashcardScreens().FlashcardsHome!;
  showScreen(<FlashcardsHome {...props} />);
}

/**
 * Bypasses `showScreen`, so it needs a check of its own and leaves the address of the tab alone.
 */
export function showStandaloneQueue(): void {
  if (!requiredPages().check()) mount(StandaloneQueue, {});
}

export const showStreakHistory = (): void => showScreen(<StreakHistoryPage />);

/** On a tab of the flashcards home, where there is one. */
export function showCards(id?: string): void {
  if (requiredPages().check()) return;
  // Begins with the default filter, so that nothing left from an earlier one narrows the cards of
  // this document. Without an id the filter stays as it was.
  if (id) FastSession.cardTableFilter.set({ ...FastSession.cardTableFilter.defaultValue, documents: [id] });
  const { FlashcardsHome } = flashcardScreens();
  showScreen(FlashcardsHome ? <FlashcardsHome tab="CARDS" navigateBackToDocumentID={id} /> : <CardTable />);
}

export function learnByChoices(id: string, cardIds?: string): void {
  const LearnMCQPage = flashcardScreens().LearnMCQPage!;
  showScreen(<LearnMCQPage deckId={id} cardIds={cardIds?.split(",").filter(Boolean)} />, { hideLeftSidebar: true });
}

export async function setUpExam(id: string): Promise<void> {
  const { context } = router.current();
  void recordUsage(Trackables.OpenedDocumentFlashcardPage);
  const deck = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(id);
  if (router.current().context !== context) return;
  if (!deck) {
    router.redirect(router.pathFor("Flashcards"));
    return;
  }
  const { ExamSetupPage, mayLeaveExamSetup } = await import("#client/exams/setup/open_exam_setup.tsx");
  if (router.current().context !== context) return;
  const complete = () => {
    // Comes first, or `zoomIntoZib` would leave the setup with the question still set.
    router.setLeaveQuestion(undefined);
    void deck.zoomIntoZib();
  };
  const cancel = () => (router.canGoBack ? router.back() : router.go("Flashcards.home"));
  const askWhenLeft = () => router.setLeaveQuestion(mayLeaveExamSetup);
  showScreen(<ExamSetupPage deck={deck} onComplete={complete} onCancel={cancel} onChanged={askWhenLeft} />);
}
