import { expect, test } from "vitest";
import type { SettingsGroup } from "#client/ui/registries/settings_rows.ts";
import { findOptions } from "./settings_search.ts";

const groups = ["Text to Speech", "Show to-dos", "Daily goal", "AI features", "Spaced repetition"].map((title) => ({
  options: [{ title }],
})) as unknown as SettingsGroup[];

test.each([
  ["to-do", "Show to-dos"],
  ["speech text", "Text to Speech"],
  ["ai", "AI features"],
  ["spaced-repetition", "Spaced repetition"],
  ["-", "Text to Speech, Show to-dos, Daily goal, AI features, Spaced repetition"],
])("“%s” finds %s", (query, titles) => {
  const found = findOptions(groups, query).flatMap(({ options }) => options.map(({ title }) => title));
  expect(found.join(", ")).toBe(titles);
});
