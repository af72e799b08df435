/*
 * Builds the routes for practising flashcards and for the screens around that. Lists of names,
 * paths and flags are turned into routes by loops, while the routes with parameters of their own
 * are written out. Nearly all the work lies in a module of actions, which act imports when a route
 * runs. Building the table also provides currentRoute, through which other code learns the present
 * path and what lies behind the practice.
 */
import { currentRoute, type FlashcardsHomeProps, flashcardScreens } from "#client/queue/needs.ts";
import type { QueuePageProps } from "#client/queue/practice_screens/screen/queue_page.tsx";
import { isPractice } from "#client/window/routes/current_route.ts";
import { router } from "#client/window/routes/page_router.ts";
import {
  makeRouteDefinitionTable,
  type RouteDefinition,
  type RouteDefinitionTable,
  type RouteParams,
} from "#client/window/routes/route_table.ts";
import { provide } from "#libs/shared/service.ts";

const title = "Flashcards";

/** Ways to practise: one deck, or the cards that were chosen elsewhere. Names and flags belong together. */
const waysThroughDeck: Record<string, QueuePageProps> = {
  subQueue: {},
  subQueueFull: { subQueueAllMode: true },
  subQueueFullNoSRS: { subQueueAllMode: true, noSRS: true },
  subQueueOrdered: { subQueueAllMode: true, showInOrder: true },
  subQueueOrderedNoSRS: { subQueueAllMode: true, showInOrder: true, noSRS: true },
};
/**
 * The keys become part of both route name and path, so renaming one breaks addresses that are
 * already in use.
 */
const waysThroughChosenCards: Record<string, QueuePageProps> = {
  queueFiltered: {},
  allQueueFiltered: { subQueueAllMode: true },
  allNoSRSQueueFiltered: { subQueueAllMode: true, noSRS: true },
  queueFilteredOrdered: { subQueueAllMode: true, showInOrder: true },
  queueFilteredOrderedNoSRS: { subQueueAllMode: true, showInOrder: true, noSRS: true },
};

/** The tabs of the flashcards home, by the name and path of their routes. */
const waysHome: [string, string, (params: RouteParams) => FlashcardsHomeProps][] = [
  ["Flashcards.home", "/flashcards_home", () => ({ tab: "HOME" })],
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

/**
 * Only the type is taken here, which vanishes at run time and loads nothing.
 */
type Actions = typeof import("#client/window/screen/flashcard_actions.tsx");

/** What the routes do loads with the first of them. */
function act(
  run: (actions: Actions, params: RouteParams, query: RouteParams) => void | Promise<void>,
): RouteDefinition["action"] {
  // The module is loaded once; later routes get the same one from the import. The action hands
  // back a function, so nothing is done to the screen before the code is there, and the parameters
  // are still those of the address that asked.
  return async (params, query) => {
    const actions = await import("#client/window/screen/flashcard_actions.tsx");
    return () => run(actions, params, query);
  };
}

/** Practice, and the screens around it. */
export function flashcardRoutes(): RouteDefinitionTable {
  provide(currentRoute, {
    path: () => router.current().path,
    placeBehindPractice() {
      // Steps of the practice itself are passed over: the first path in the back list that is not
      // practice decides. With none, the answer is "other".
      const path = router.pathsAround.back.find((each) => !isPractice(each)) ?? "";
      // The name must end or go on with a slash: /cards and /flashcards_home/goals give "home",
      // /d/abc gives "document", but /cardsets gives "other".
      return /^\/(flashcards_home|cards)(\/|$)/.test(path) ? "home" : /^\/d\//.test(path) ? "document" : "other";
    },
  });
  const routes = makeRouteDefinitionTable()
    .route({ name: "Flashcards", path: "/flashcards", title, action: act((actions) => actions.practiseWhatIsDue()) })
    .route({ name: "FlashcardsClose", path: "/flashcards/close", action: act((actions) => actions.leavePractice()) })
    .route({
      name: "Flashcards.streak",
      path: "/flashcards/streak",
      title: "Streak",
      action: act((actions) => actions.showStreakHistory()),
    })
    .route({
      name: "NeedToLearnQueue",
      path: "/flashcards/learn/:documentId/:examId/:order?",
      title,
      action: act((actions, params, { cards }) => actions.learnFirst(params, cards)),
    })
    .route({
      name: "NeedToLearnSelector",
      path: "/flashcards/learn_new/:folderId",
      title,
      action: act((actions, { folderId }) => actions.chooseWhatToLearn(folderId)),
    })
    .route({
      name: "LearnMCQ",
      path: "/learn_mcq/:id",
      title,
      action: act((actions, { id }, { cardIds }) => actions.learnByChoices(id, cardIds)),
      // The registry is asked through a function, so a screen provided after the table was built
      // still counts.
      disabled: () => !flashcardScreens().LearnMCQPage,
    })
    .route({
      name: "DeckExamSchedule",
      path: "/exam_schedule/:id",
      title,
      action: act((actions, { id }) => actions.setUpExam(id)),
    });
  for (const [name, way] of Object.entries(waysThroughDeck)) {
    // One path differs from its key: subQueue is reached at /flashcards/deck/:id, whereas
    // subQueueFull has /flashcards/subQueueFull/:id. The route name keeps the key in both cases.
    const path = `/flashcards/${name === "subQueue" ? "deck" : name}/:id`;
    routes.route({
      name: `Flashcards.${name}`,
      path,
      title,
      action: act((actions, { id }) => actions.practiseDeck(id, way)),
    });
  }
  for (const [name, way] of Object.entries(waysThroughChosenCards)) {
    // The last part of the path is a knowledge base here, not a deck, and the exam comes from the
    // query. For queueFilteredOrdered the action gets subQueueAllMode and showInOrder from the
    // list, together with both ids and filtered.
    const action = act((actions, { knowledgeBaseId }, { examId }) =>
      actions.practise({ ...way, knowledgeBaseId, examId, filtered: true }),
    );
    routes.route({ name: `Flashcards.${name}`, path: `/flashcards/${name}/:knowledgeBaseId`, title, action });
  }
  for (const [name, path, prepare] of waysHome) {
    // The flag is true for the plain home alone. Flashcards.homeSection opens the same tab but
    // passes false, along with the section to scroll to.
    const action = act((actions, params) => actions.showHome(prepare(params), name === "Flashcards.home"));
    routes.route({ name, path, title, action, disabled: () => !flashcardScreens().FlashcardsHome });
  }
  for (const [name, path] of waysToCards)
    routes.route({ name, path, title: "Cards", action: act((actions, { id }) => actions.showCards(id)) });
  return routes;
}
