import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { openStorage } from "#client/storage/documents/test_storage.ts";
import type { SettingsOption } from "#client/ui/registries/settings_rows.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(() => server.stop());

/** The rows of all features, as a window has them. */
async function openRows() {
  const storage = await openStorage(server);
  const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  setCurrentKnowledgeBaseId("userA");
  await storage.storesLoadState.waitUntilLoaded();
  // The rows lead to other places of the window, but none is gone to here.
  vi.doMock("#client/window/routes/page_router.ts", () => ({ router: { current: () => ({}) } }));
  // The theme marks the root element as soon as something asks for it.
  vi.stubGlobal("document", { dir: "ltr", documentElement: { classList: { toggle() {} } } });
  // vi.doMock is not hoisted and reaches only imports that run after it, so the features are
  // imported here and not at the top.
  const { provideFeatures } = await import("./features.ts");
  const { provideQueue } = await import("#client/queue/provide_queue.ts");
  provideFeatures();
  provideQueue();
  const { allSettingsSources } = await import("#client/pages/settings/settings_panes.ts");
  // Sources load side by side, yet Promise.all keeps their order, so the groups come out in the
  // order of the sources.
  const groups = (await Promise.all(allSettingsSources().map((source) => source.load()))).flat();
  return {
    groups,
    ...(await import("#client/pages/settings/option_values.ts")),
    ...(await import("#client/pages/settings/settings_search.ts")),
  };
}

/**
 * A number row is tried at its two bounds only: min 1 and max 9 give [1, 9], and nothing between
 * them.
 */
const valuesOffered = (option: SettingsOption): unknown[] =>
  option.kind === "switch"
    ? [true, false]
    : option.kind === "choice"
      ? option.values.map(({ value }) => value)
      : option.kind === "number"
        ? [option.min, option.max]
        : [];

test("each row takes every value that it offers, and a reset brings back what was there at first", async () => {
  const { changeOption, findOptions, groups, readOption, resetOptions, settingsOf } = await openRows();
  const options = groups.flatMap((group) => group.options);
  const rows = options.flatMap((option): readonly SettingsOption[] =>
    option.kind === "boxes" ? option.options : [option],
  );
  // A stored null is as good as no choice.
  const allValues = () => options.flatMap(settingsOf).map(({ setting }) => setting.getNonReactive() ?? undefined);
  const atFirst = allValues();
  // Without a lower bound, an empty list of rows would let the loops and the comparison after the
  // reset pass unnoticed.
  expect(atFirst.length).toBeGreaterThan(35);
  for (const row of rows) {
    if (row.kind !== "switch" && row.kind !== "choice" && row.kind !== "number") continue;
    for (const value of valuesOffered(row)) {
      await changeOption(row, value);
      // The title stands on both sides so that a failure names its row.
      expect([row.title, readOption(row)]).toEqual([row.title, value]);
    }
  }
  await resetOptions(groups);
  expect(allValues()).toEqual(atFirst);

  // By the words that people use, and by no others.
  const found = (query: string) =>
    findOptions(groups, query).flatMap((group) => group.options.map(({ title }) => title));
  // The title lacks the searched word, so the match has to come from something else that the row
  // carries.
  expect(found("leech")).toEqual(["A card struggles after"]);
  expect(found("dark mode")).toEqual(["Theme"]);
  expect(found("[[ cloze")).toEqual(["[[ makes a cloze"]);
  expect(found("qqq")).toEqual([]);
});
