/*
 * Pins down how a key press becomes combinations, which presses count as the browser's own, and
 * how a combination is spelled for the operating system. Presses are plain objects made by one
 * helper, so keyboards of several countries can be played through without a real event. The
 * platform is passed to the combination functions as a flag, which keeps those results the same on
 * every machine.
 */
import { expect, test } from "vitest";
import { isBrowserKey } from "../commands/browser_keys.ts";
import { combinationByPlace, combinationsOf, type KeyPress, normalizeCombination } from "./key_combinations.ts";
import { toAccelerator } from "./system_shortcuts.ts";

/** "Control+Shift", "&", "Digit7": what the browser tells of a key press. */
function press(held: string, key: string, code: string): KeyPress {
  // Modifiers are found as substrings, so "AltGraph" alone would also set `altKey`.
  return {
    key,
    code,
    ctrlKey: held.includes("Control"),
    shiftKey: held.includes("Shift"),
    altKey: held.includes("Alt"),
    metaKey: held.includes("Meta"),
    // Lets a row hold AltGraph, for which `combinationsOf` answers an empty list.
    getModifierState: (name) => held.includes(name),
  };
}

// A press may count as several combinations, hence `toContain`: the German Shift+Digit7 gives both
// "mod+shift+7" and "mod+/", the latter without shift because "/" is a sign.
test.each([
  ["Ctrl+Shift+7 on an American keyboard", press("Control Shift", "&", "Digit7"), "mod+shift+7"],
  ["Ctrl+1 on a French one, which types &", press("Control", "&", "Digit1"), "mod+1"],
  ["Ctrl+Z on a German one", press("Control", "z", "KeyY"), "mod+z"],
  ["Ctrl+/ on a German one, where / needs Shift", press("Control Shift", "/", "Digit7"), "mod+/"],
  ["Ctrl+B on a Russian one", press("Control", "и", "KeyB"), "mod+b"],
  ["Ctrl+, on a French one, where M would be", press("Control", ",", "KeyM"), "mod+,"],
  ["an arrow", press("Alt Shift", "ArrowUp", "ArrowUp"), "opt+shift+arrowup"],
  ["Ctrl+Tab", press("Control", "Tab", "Tab"), "ctrl+tab"],
  ["the plus key", press("Control", "+", "NumpadAdd"), "mod++"],
  ["other names of the modifiers", press("Control Alt", "a", "KeyA"), "alt+cmd+a"],
])("%s", (_, event, combination) => {
  expect(combinationsOf(event, false)).toContain(normalizeCombination(combination, false));
});

// Without the AltGraph check, the second row would read as "mod+opt+q", since Control and Alt are
// held too.
test.each([
  ["more keys than the combination has", press("Control Shift", "b", "KeyB"), "mod+b"],
  ["a character typed with AltGr", press("Control Alt AltGraph", "q", "KeyQ"), "mod+opt+q"],
  ["the Windows key", press("Meta", "b", "KeyB"), "mod+b"],
  ["the comma of a Dvorak keyboard, where W would be", press("Control", ",", "KeyW"), "mod+w"],
])("%s do not match", (_, event, combination) => {
  expect(combinationsOf(event, false)).not.toContain(normalizeCombination(combination, false));
});

test("on Apple's keyboards, Command is mod and Option types signs", () => {
  expect(combinationsOf(press("Meta Alt", "ç", "KeyC"), true)).toContain("mod+opt+c");
  // Option has turned the key into "≥", so the sign comes from the code Period.
  expect(combinationsOf(press("Meta Alt", "≥", "Period"), true)).toContain("mod+opt+.");
  // `toEqual` also proves that Control does not count as mod here.
  expect(combinationsOf(press("Control", "Tab", "Tab"), true)).toEqual(["ctrl+tab"]);
});

// The code is left empty, so these rows are decided by key and modifiers.
test.each([
  ["w", "Control", true],
  ["s", "Control", true],
  ["F1", "", true],
  ["C", "Control Shift", true],
  ["r", "Control", true],
  ["c", "Control", false],
  ["z", "Control Shift", false],
  ["=", "Control", false],
  ["ArrowLeft", "Control", false],
  ["w", "", false],
])("%s with %s is taken from the browser: %s", (key, held, isTaken) => {
  expect(isBrowserKey(press(held, key, ""))).toBe(isTaken);
});

test.each([
  [press("Control Alt Shift", "~", "Backquote"), "CommandOrControl+Alt+Shift+`"],
  [press("Meta", " ", "Space"), "Super+Space"],
  [press("Alt Shift", "ArrowUp", "ArrowUp"), "Alt+Shift+Up"],
])("the operating system hears of a key by its place, and of Shift with it (%#)", (event, accelerator) => {
  // The place Backquote gives "mod+opt+shift+`". It is not normalized, which would drop shift
  // before a sign.
  expect(toAccelerator(combinationByPlace(event, false))).toBe(accelerator);
});
