/*
 * Checks how the device's stored language is read, and whether the device or the account wins.
 */
import { expect, test } from "vitest";
import { parseDeviceLanguage, reconcile } from "./language_choice.ts";

// The last row is valid JSON but lacks the time, so its whole text is taken for a code.
test.each([
  [null, "en", 0],
  ['{"languageCode":"fr","lastChangedAt":5}', "fr", 5],
  ["fr", "fr", 0],
  ['{"languageCode":"fr"}', '{"languageCode":"fr"}', 0],
])("the device's stored language %s", (stored, languageCode, lastChangedAt) => {
  expect(parseDeviceLanguage(stored)).toEqual({ languageCode, lastChangedAt });
});

// Equal times leave the device's choice standing, and the same language needs no restart even when
// the account's is later.
test.each<[device: [string, number], account: [string, number], chosen: string, needsRestart: boolean]>([
  [["fr", 5], ["de", 9], "de", true],
  [["fr", 9], ["de", 5], "fr", false],
  [["fr", 5], ["de", 5], "fr", false],
  [["fr", 5], ["fr", 9], "fr", false],
])("of %j on the device and %j in the account, %s counts", (device, account, chosen, needsRestart) => {
  const [one, other] = [device, account].map(([languageCode, lastChangedAt]) => ({ languageCode, lastChangedAt }));
  expect(reconcile(one, other)).toMatchObject({ chosen: { languageCode: chosen }, needsRestart });
});
