/*
 * Drives a real Router through navigations and checks where it ends up. Tests open a window with
 * openWindow, which registers a few routes and starts at the given path. The actions note their
 * runs in `visited`; the router writes its history to `stored`, from which another window can be
 * opened as after a reload. An action runs synchronously up to its first wait, so results can be
 * read right after a call, unless a page loads or a question is open.
 */
import { beforeEach, expect, test } from "vitest";
import { makeRouteDefinitionTable } from "./route_table.ts";
import { Router } from "./router.ts";

let visited: string[];
let stored: string;

function openWindow(startPath = "/", storedHistory?: string): Router {
  const router: Router = new Router({
    startPath,
    storedHistory,
    storeHistory: (text) => {
      stored = text;
    },
  });
  const show = (name: string) => (params: object, query: object) => {
    // Name, parameter values, then the query's names and values: "/decks/x%/2" is noted as "Deck
    // x% 2".
    visited.push([name, ...Object.values(params), ...Object.entries(query).flat()].join(" "));
  };
  router.register({ name: "Root", path: "/", action: () => router.redirect("/notes") });
  router.register({ name: "Notes", path: "/notes", title: "All notes", action: show("Notes") });
  // Has to come before "Deck": the first route that fits counts, and "/decks/:id/:card?" would
  // take "new" for an id.
  router.register({ name: "New deck", path: "/decks/new", action: show("New deck") });
  router.register({ name: "Deck", path: "/decks/:id/:card?", action: show("Deck") });
  // An unknown address is redirected twice: to "/", and from there by "Root" to "/notes".
  router.setNotFound({ action: () => router.redirect("/") });
  router.start();
  return router;
}
beforeEach(() => {
  visited = [];
});

test("names and parameters make addresses, and addresses find their routes", () => {
  const router = openWindow();
  // The slash in the id is encoded as %2F, so the id stays one segment of the path and comes back
  // whole.
  router.go("Deck", { id: "a/b ä%" }, { mode: "all & more" });
  router.goToPath("/decks/new");
  router.goToPath("/decks/x%/2");
  expect(visited).toEqual(["Notes", "Deck a/b ä% mode all & more", "New deck", "Deck x% 2"]);
  expect(() => router.go("Deck")).toThrow('needs "id"');
});

test("a redirect leaves no way back to where it came from", () => {
  const router = openWindow("/nowhere/at/all");
  expect([router.current().name, router.canGoBack]).toEqual(["Notes", false]);
  router.go("Deck", { id: "1" });
  // Adds one entry, which both redirects then replace, so a single step back reaches "/decks/1".
  router.goToPath("/unknown");
  expect(router.current().name).toBe("Notes");
  router.back();
  expect(router.current().path).toBe("/decks/1");
  router.back();
  // Going on from an earlier entry drops those ahead of it, so there is no way forward any more.
  router.go("Deck", { id: "2" });
  expect([router.canGoForward, router.canGoBack]).toEqual([false, true]);
});

test("a page that was still loading does not take the place of the one that the user has gone to", async () => {
  const router = openWindow();
  let finishLoading = () => {};
  const loading = new Promise<void>((resolve) => (finishLoading = resolve));
  const action = async () => {
    await loading;
    return () => void visited.push("Tutor");
  };
  router.register({ name: "Tutor", path: "/tutor", action });
  router.go("Tutor");
  router.go("Notes");
  finishLoading();
  // The timer fires after the waiting promise callbacks, so a late "Tutor" would have been noted
  // by now.
  await new Promise((resolve) => setTimeout(resolve));
  expect(visited).toEqual(["Notes", "Notes"]);
  router.go("Tutor");
  await expect.poll(() => visited.at(-1)).toBe("Tutor");
});

test("the way back survives a reload, but not another start", () => {
  const before = openWindow();
  before.go("Deck", { id: "1" });
  const reloaded = openWindow("/decks/1", stored);
  reloaded.back();
  expect(reloaded.current().name).toBe("Notes");
  expect(openWindow("/", stored).canGoBack).toBe(false);
});

test("visits of closed tabs are forgotten", () => {
  const router = openWindow();
  router.goToPath("/decks/1", "tab1");
  router.goToPath("/decks/2", "tab2");
  router.forgetVisits(({ tabId }) => tabId === "tab1");
  router.back();
  expect([router.current().name, router.canGoBack]).toEqual(["Notes", false]);

  for (const [path, tabId] of [
    ["/decks/1", "tab2"],
    ["/decks/3", "tab3"],
    ["/decks/1", "tab2"],
  ])
    router.goToPath(path, tabId);
  // Without "/decks/3", two equal visits are neighbours. They have to count as one, or the step
  // back would stay at "/decks/1".
  router.forgetVisits(({ tabId }) => tabId === "tab3");
  router.back();
  expect(router.current().name).toBe("Notes");
});

test.each([
  ["Notes", "/notes"],
  ["/decks/1", "/decks/1"],
  ["/unknown", "/"],
  ["//evil.example/x", "/"],
  ["/\\evil.example", "/"],
])("%s is opened as %s", (stored, path) => {
  expect(openWindow().coerce(stored)).toBe(path);
});

test("of two tables that have a route, the one that takes the other in keeps its own", () => {
  const action = () => {};
  const own = makeRouteDefinitionTable().route({ name: "Notes", path: "/notes", title: "own", action });
  const other = makeRouteDefinitionTable()
    .route({ name: "Notes", path: "/notes", title: "other", action })
    .route({ name: "Cards", path: "/cards", action });
  own.merge(other);
  expect([...own.defsByName.values()].map(({ name, title }) => [name, title])).toEqual([
    ["Notes", "own"],
    ["Cards", undefined],
  ]);
});

test("the way back from a jump within a page leads to where it began, and forward again", () => {
  const router = openWindow();
  router.go("Deck", { id: "1" });
  let place = 10;
  router.places = {
    current: () => ({ place }),
    show: (shown) => {
      place = (shown as { place: number }).place;
    },
  };
  router.beginJump();
  place = 500;
  router.go("Deck", { id: "2" });
  router.back();
  expect([router.current().path, place]).toEqual(["/decks/1", 500]);
  visited = [];
  // Before a step within the page the router records the place it leaves, here 500, and then shows
  // 10, where the jump began. No action runs, so `visited` stays empty.
  router.back();
  expect([place, visited]).toEqual([10, []]);
  router.forward();
  expect([place, visited]).toEqual([500, []]);
  router.back();
  router.back();
  expect(router.current().name).toBe("Notes");
});

test("a page on which something would be lost is left only by a user who wants that", async () => {
  const router = openWindow();
  router.go("Deck", { id: "1" });
  const answers = [false, true];
  // Set only after the navigation, because arriving at an address clears the question.
  router.setLeaveQuestion(async () => answers.shift()!);
  router.back();
  await Promise.resolve();
  expect(router.current().path).toBe("/decks/1");
  router.back();
  await expect.poll(() => router.current().path).toBe("/notes");
  // The question was forgotten with its page, so this step happens at once and needs no third
  // answer.
  router.forward();
  expect([router.current().path, answers]).toEqual(["/decks/1", []]);
});
