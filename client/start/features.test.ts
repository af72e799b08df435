/*
 * Registers all features once and then checks the resulting commands and shortcuts for collisions
 * that no single feature could notice.
 */
import { expect, test, vi } from "vitest";
import { commandIds, rowOfCommand } from "#client/editor/commands/slash_command_controller.ts";
import { defaultKeysOf, placeOfAction, shortcutActionIds } from "#client/editor/keys/default_keys.ts";
import { normalizeCombination } from "#client/editor/keys/key_combinations.ts";
import { provideFeatures } from "./features.ts";

// With all commands, those of AI too.
vi.mock("#libs/shared/env.ts", async (original) => ({ ...(await original()), backendBaseUrl: "http://backend" }));
// Must come before the test bodies, which read the filled registries.
provideFeatures();

/**
 * Keeps repeats after the first: "a", "b", "a" gives "a". Missing and empty values do not count.
 */
const doubles = (values: (string | undefined)[]) => values.filter((value, i) => value && values.indexOf(value) !== i);

test.each(["name", "quickCode", "keycode"] as const)("no two commands have the same %s", (field) => {
  expect(doubles(commandIds().map((id) => rowOfCommand(id)[field]))).toEqual([]);
});

test.each(["page", "queue", "canvas"])("no key means two things on the %s", (place) => {
  const actions = shortcutActionIds().filter((action) => placeOfAction(action) === place);
  // Combinations are normalized first, so that two spellings of one shortcut count as the same.
  expect(doubles(actions.map((action) => normalizeCombination(defaultKeysOf(action))))).toEqual([]);
});
