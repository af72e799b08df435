/*
 * Renders HitList to a string and checks that the notice about notes not yet found appears for a
 * list of notes alone, and there only while the search is loading.
 */
import { createElement } from "react";
import { renderToString } from "react-dom/server";
import { afterEach, expect, test } from "vitest";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { HitList } from "./hit_list.tsx";

// The loading state is static and outlives a test, so it is put back.
afterEach(() => TabSyncedSession.searchLoading.receive(false));

const textOf = (isOfNotes: boolean) => {
  const list = { label: "Notes", suggestions: [], activeIndex: 0, onActivate() {}, onChoose() {} };
  return renderToString(createElement(HitList, { ...list, isOfNotes }));
};

test("a list of notes says that some can't be found yet, for as long as that is so", () => {
  // React escapes the apostrophe of "can't" in its HTML, so the text is compared from behind it.
  expect(textOf(true)).not.toContain("be found yet");
  TabSyncedSession.searchLoading.receive(true);
  expect(textOf(true)).toContain("be found yet");
  expect(textOf(false)).not.toContain("be found yet");
});
