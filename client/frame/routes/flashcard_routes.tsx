/*
 * Builds the route table for practising cards and for the screens around it. Many addresses come
 * from small tables, which loops turn into routes; a deck, chosen cards and what is due all end in
 * practise, which shows the one QueuePage. Screens provided from elsewhere are looked up when a
 * route is asked for: a missing one disables its route or, for the list of cards, gives way to
 * CardTable. Actions that wait compare router.current().context before and after, so that a user
 * who has moved on is not pulled back.
 */
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { CardTable, QueueActions, QueuePage, StandaloneQueue, StreakHistoryPage } from "#client/queue/lazy_queue.tsx";
import { currentRoute, examProgress, type FlashcardsHomeProps, flashcardScreens } from "#client/queue/needs.ts";
import { queueSettings } from "#client/queue/queue_settings.ts";
import type { QueuePageProps } from "#client/queue/screen/queue_page.tsx";
import { FastSession } from "#client/settings/fast_session.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { provide } from "#libs/shared/service.ts";
import { mount } from "./mount.tsx";
import { router } from "./page_router.ts";
import { checkRedirects } from "./required/check_redirects.ts";
import { makeRouteDefinitionTable, type RouteDefinitionTable, type RouteParams } from "./route_table.ts";
import { showScreen } from "./show_screen.tsx";

const title = "Flashcards";

/** Ways to practise: one deck, or the cards that were chosen elsewhere. Names and flags belong together. */
const waysThroughDeck: Record<string, QueuePageProps> = {
  subQueue: {},
  subQueueFull: { subQueueAllMode: true },
  subQueueFullNoSRS: { subQueueAllMode: true, noSRS: true },
  subQueueOrdered: { subQueueAllMode: true, showInOrder: true },
  subQueueOrderedNoSRS: { subQueueAllMode: true, showInOrder: true, noSRS: true },
};
const waysThroughChosenCards: Record<string, QueuePageProps> = {
  queueFiltered: {},
  allQueueFiltered: { subQueueAllMode: true },
  allNoSRSQueueFiltered: { subQueueAllMode: true, noSRS: true },
  queueFilteredOrdered: { subQueueAllMode: true, showInOrder: true },
  queueFilteredOrderedNoSRS: { subQueueAllMode: true, showInOrder: true, noSRS: true },
};

/** The tabs of the flashcards home, by the name and path of their routes. */
const waysHome: [string, string, (params: RouteParams) => FlashcardsHomeProps][] = [
  ["Flashcards.home", "/flashcards_home", prepareHome],
  ["Flashcards.homeSection", "/flashcards_home/at/:section", ({ section }) => ({ tab: "HOME", scrollTo: section })],
  ["Flashcards.examsAndGoals", "/flashcards_home/goals", () => ({ tab: "EXAMS_AND_GOALS" })],
  [
    "Flashcards.examsAndGoalsSection",
    "/flashcards_home/goals/:section",
    ({ section }) => ({ tab: "EXAMS_AND_GOALS", scrollTo: section }),
  ],
  [
    "Flashcards.statistics",
    "/flashcards_home/statistics/:id?",
    ({ id }) => ({ tab: "STATISTICS", navigateBackToDocumentID: id }),
  ],
];
const waysToCards: [string, string][] = [
  ["Cards", "/cards/:id?"],
  ["Flashcards.deck", "/flashcards_home/deck/:id"],
];

/** Practice, and the screens around it. Their code loads when they are first shown. */
export function flashcardRoutes(): RouteDefinitionTable {
  // Lets the code of the queue ask for the address without importing the router. The path is read
  // anew at each call.
  provide(currentRoute, { path: () => router.current().path });
  const routes = makeRouteDefinitionTable()
    .route({ name: "Flashcards", path: "/flashcards", title, action: practiseWhatIsDue })
    .route({ name: "QueueRedirect", path: "/queue", action: () => router.redirect(router.pathFor("Flashcards")) })
    .route({ name: "FlashcardsClose", path: "/flashcards/close", action: leavePractice })
    .route({ name: "BeautifulQueue", path: "/beautiful_queue", action: switchToBeautifulQueue })
    .route({
      name: "Flashcards.standalone",
      path: "/flashcards/standalone",
      title,
      // When checkRedirects answers true the short circuit skips the mount, which would otherwise
      // replace what the window shows.
      action: () => void (checkRedirects() || mount(StandaloneQueue, {})),
    })
    .route({
      name: "Flashcards.streak",
      path: "/flashcards/streak",
      title: "Streak",
      action: () => showScreen(<StreakHistoryPage />),
    })
    .route({
      name: "LearnMCQ",
      path: "/learn_mcq/:id",
      title,
      action: learnByChoices,
      // A function, so the screen is looked up when the route is asked about and may be provided
      // after this table is built. The non-null assertion in learnByChoices relies on it.
      disabled: () => !flashcardScreens().LearnMCQPage,
    })
    .route({
      name: "DeckExamSchedule",
      path: "/exam_schedule/:id",
      title,
      action: setUpExam,
      disabled: () => !flashcardScreens().DeckExamScheduleConfig,
    });
  for (const [name, way] of Object.entries(waysThroughDeck)) {
    // The key becomes part of both name and address, so renaming a key breaks stored links. One
    // differs: subQueue gives "Flashcards.subQueue" at /flashcards/deck/:id, while subQueueFull
    // gives /flashcards/subQueueFull/:id.
    const path = `/flashcards/${name === "subQueue" ? "deck" : name}/:id`;
    routes.route({ name: `Flashcards.${name}`, path, title, action: ({ id }) => practiseDeck(id, way) });
  }
  for (const [name, way] of Object.entries(waysThroughChosenCards)) {
    // The parameter here is a knowledge base, not a deck. Both it and filtered come after the
    // spread, so no entry of the table can override them.
    const action = ({ knowledgeBaseId }: RouteParams) => practise({ ...way, knowledgeBaseId, filtered: true });
    routes.route({ name: `Flashcards.${name}`, path: `/flashcards/${name}/:knowledgeBaseId`, title, action });
  }
  for (const [name, path, prepare] of waysHome) {
    const action = (params: RouteParams) => {
      const FlashcardsHome = flashcardScreens().FlashcardsHome!;
      // prepare runs after the check, so what prepareHome records and changes does not happen when
      // checkRedirects has answered true.
      if (!checkRedirects()) showScreen(<FlashcardsHome {...prepare(params)} />);
    };
    routes.route({ name, path, title, action, disabled: () => !flashcardScreens().FlashcardsHome });
  }
  for (const [name, path] of waysToCards) routes.route({ name, path, title: "Cards", action: showCards });
  return routes;
}

function practiseWhatIsDue(): void {
  // Done for what is due, and not for a deck or chosen cards, which go to practise by other ways.
  LocalReactiveDataStore.sidebar.rightSidebarCollapsed.set(true);
  practise({});
}

function practiseDeck(subQueueId: string, way: QueuePageProps): void {
  // Counts the two ordered ways through a deck, subQueueOrdered and subQueueOrderedNoSRS. The
  // write is not awaited, so practice opens without delay.
  if (way.showInOrder) void queueSettings.numTimesUsedPracticeInOrder.set((count) => count + 1, NOT_FOR_UNDO);
  practise({ ...way, subQueueId });
}

/**
 * Counts up until the page is loaded anew. Opening the same deck twice gives equal properties but
 * for this number, say 1 and then 2, which tells the second visit from the first.
 */
let visits = 0;

function practise(props: QueuePageProps): void {
  showScreen(<QueuePage {...props} visit={++visits} />, { actions: <QueueActions /> });
}

/** To where the user was before. Going back from there does not lead into a practice that is over. */
function leavePractice(): void {
  // Matches /flashcards and whatever lies below it, such as /flashcards/deck/x and
  // /flashcards/close, but not /flashcards_home, which is a place worth going back to.
  const forgetPractice = () => router.forgetVisits(({ path }) => /^\/flashcards(\/|$)/.test(path));
  // Has to come before canGoBack is asked: otherwise the step back could land on an earlier
  // practice.
  forgetPractice();
  if (router.canGoBack) router.back();
  else router.redirect(router.pathFor("Notes"));
  // Once more after leaving, because the address just left, /flashcards/close, matches as well.
  forgetPractice();
}

/**
 * Turns the beautiful display on and then starts practice by way of /queue. Each step that changes
 * something first makes sure that the user is still at this address.
 */
async function switchToBeautifulQueue(): Promise<void> {
  const { context } = router.current();
  const isStillWanted = () => router.current().context === context;
  // The setting is written after the stored ones are there, not before.
  await UserDataStoreUtils.waitUntilLoaded({ knowledgebaseId: CURRENT_KNOWLEDGE_BASE });
  if (isStillWanted()) await queueSettings.beautifulQueueContent.set(true, NOT_FOR_UNDO);
  const { setQueueDisplayMode } = await import("#client/queue/display_mode.ts");
  // Asked a second time, since the user can also leave while the setting is written or the module
  // loads.
  if (!isStillWanted()) return;
  setQueueDisplayMode("beautiful");
  router.redirect(router.pathFor("QueueRedirect"));
}

/**
 * Belongs to the plain home address alone; the one with a section gives its properties without
 * these side effects.
 */
function prepareHome(): FlashcardsHomeProps {
  examProgress().removeExamDateFromDecksIfItHasPassed();
  void recordUsage(Trackables.OpenedFlashcardHome);
  return { tab: "HOME" };
}

/** On a tab of the flashcards home, where there is one. */
function showCards({ id }: RouteParams): void {
  if (checkRedirects()) return;
  // Starts from the default filter, so an earlier choice does not narrow the cards of this
  // document further. Without an id the filter stays as the user left it.
  if (id) FastSession.cardTableFilter.set({ ...FastSession.cardTableFilter.defaultValue, documents: [id] });
  const { FlashcardsHome } = flashcardScreens();
  showScreen(FlashcardsHome ? <FlashcardsHome tab="CARDS" navigateBackToDocumentID={id} /> : <CardTable />);
}

function learnByChoices({ id }: RouteParams, { cardIds }: RouteParams): void {
  const LearnMCQPage = flashcardScreens().LearnMCQPage!;
  // "a,,b" becomes ["a", "b"] and an empty text an empty list, while a missing cardIds stays
  // undefined.
  showScreen(<LearnMCQPage deckId={id} cardIds={cardIds?.split(",").filter(Boolean)} />, { hideLeftSidebar: true });
}

async function setUpExam({ id }: RouteParams): Promise<void> {
  const { context } = router.current();
  void recordUsage(Trackables.OpenedDocumentFlashcardPage);
  const deck = await getZibCollection(CURRENT_KNOWLEDGE_BASE).findOneAsync(id);
  // The lookup takes time. If the user has gone elsewhere meanwhile, neither the redirect nor the
  // screen below may happen.
  if (router.current().context !== context) return;
  if (!deck) {
    router.redirect(router.pathFor("Flashcards"));
    return;
  }
  const DeckExamScheduleConfig = flashcardScreens().DeckExamScheduleConfig!;
  showScreen(
    <div className="grid h-full place-items-center overflow-y-auto p-6 zq-clr-background-secondary">
      <div className="rounded-lg border zq-clr-background-elevated">
        <DeckExamScheduleConfig deck={deck} onComplete={() => void deck.zoomIntoZib()} />
      </div>
    </div>,
  );
}
