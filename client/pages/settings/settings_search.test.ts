/*
 * Runs findOptions over six one-row groups and compares the titles it returns, in group order,
 * with the list expected for each query.
 */
import { expect, test } from "vitest";
import type { SettingsGroup } from "#client/ui/registries/settings_rows.ts";
import { findOptions } from "./settings_search.ts";

const groups = [
  "Text to Speech",
  "Show to-dos",
  "Daily goal",
  "AI features",
  "Spaced repetition",
  "Log to Downloads",
].map((title) => ({
  options: [{ title }],
})) as unknown as SettingsGroup[];

// "to do" also finds "Log to Downloads", where both words begin one. "-" leaves no word to seek,
// so every row passes.
test.each([
  ["to-do", "Show to-dos"],
  ["to do", "Show to-dos, Log to Downloads"],
  ["text-to-sp", "Text to Speech"],
  ["speech text", "Text to Speech"],
  ["ai", "AI features"],
  ["spaced-repetition", "Spaced repetition"],
  ["-", "Text to Speech, Show to-dos, Daily goal, AI features, Spaced repetition, Log to Downloads"],
])("“%s” finds %s", (query, titles) => {
  const found = findOptions(groups, query).flatMap(({ options }) => options.map(({ title }) => title));
  expect(found.join(", ")).toBe(titles);
});
