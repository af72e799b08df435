/*
 * Drives a real `Router` and `RequiredPages` by flags and compares the screens drawn in answer to
 * each change. `openWindow` builds a fresh window for every test, and its `set` changes one flag
 * and waits until the redirects have run.
 */
import { expect, test } from "vitest";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { Router } from "#client/window/routes/router.ts";
import { RequiredPages } from "./required_pages.ts";

function openWindow() {
  const flag = () => new ReactiveVar<boolean>(false);
  const state = { migration: flag(), download: flag(), search: flag(), signIn: flag(), consent: flag() };
  const screens: string[] = [];
  const router = new Router({ startPath: "/notes" });
  const pages = new RequiredPages(router, [
    { isRequired: () => state.migration.get(), show: () => void screens.push("migration") },
    {
      isRequired: (isShown) => state.download.get() || (isShown && !state.search.get()),
      show: () => void screens.push("download"),
    },
    { isRequired: () => state.signIn.get(), route: "SignIn" },
    { isRequired: () => state.consent.get(), route: "NotInThisBuild" },
  ]);
  // Notes asks `check` first, as real routes do, and draws itself only when no required page has
  // the window.
  router.register({ name: "Notes", path: "/notes", action: () => void (pages.check() || screens.push("notes")) });
  router.register({ name: "SignIn", path: "/sign-in", action: () => void screens.push("signIn") });
  pages.watch();
  router.start();
  /** Answers the screens that were shown because of it. */
  const set = async (name: keyof typeof state, value: boolean) => {
    // Emptied in place, because the routes and pages keep adding to this same array.
    screens.length = 0;
    state[name].set(value);
    // Flushing runs the tracker, which only schedules the check with a timeout; the sleep lets
    // that fire.
    Tracker.flush();
    await sleep(1);
    return screens;
  };
  return { pages, router, screens, set };
}

// Migration has no address, so the window stays at the sign-in page below it. When that is shown
// again, the wanted path remains "/notes", as the window was already at a required page.
test("the more urgent page comes first, and after the last the window is where it was, with no way back to them", async () => {
  const { router, set } = openWindow();
  expect(await set("signIn", true)).toEqual(["signIn"]);
  expect(await set("migration", true)).toEqual(["migration"]);
  expect(await set("migration", false)).toEqual(["signIn"]);
  expect(await set("signIn", false)).toEqual(["notes"]);
  expect([router.current().path, router.canGoBack]).toEqual(["/notes", false]);
});

// The download page stays after its flag falls, because while shown it also waits for `search`.
// Once gone, a missing `search` alone does not bring it back.
test("a page may outlast what brought it", async () => {
  const { set } = openWindow();
  expect(await set("download", true)).toEqual(["download"]);
  expect(await set("download", false)).toEqual([]);
  expect(await set("search", true)).toEqual(["notes"]);
  expect(await set("search", false)).toEqual([]);
});

test("who draws the window once a page is required draws that page", async () => {
  const { pages, screens, set } = openWindow();
  const shown = pages.waitUntilOneIsRequired().then(() => [...screens]);
  await set("migration", true);
  expect(await shown).toEqual(["migration"]);
});

// The page is left out for want of its route, so the single "notes" comes from the reload.
test("a page without a registered route holds nobody up", async () => {
  const { router, set } = openWindow();
  const screens = await set("consent", true);
  router.reload();
  expect(screens).toEqual(["notes"]);
});
