import { letterOfKey } from "#client/ui/focus/key_letter.ts";
import { Env } from "#libs/shared/env.ts";

/**
 * Key combinations are written as "mod+shift+7", "opt+arrowup" or "delete". "mod" is Command on Apple's keyboards and Control
 * elsewhere, "opt" is the Alt key. They are kept in the user's settings.
 */
const modifiers = ["mod", "ctrl", "opt", "shift", "meta"] as const;

/** What is read of a key press. */
export type KeyPress = Pick<KeyboardEvent, "key" | "code" | "altKey" | "ctrlKey" | "metaKey" | "shiftKey"> &
  Partial<Pick<KeyboardEvent, "getModifierState">>;

/** The same text for every way to write a combination. */
export function normalizeCombination(combination: string, isMac = Env.os.isLikeMac): string {
  const [, prefix, key] = /^((?:\w+\+)*)(.+)$/s.exec(combination.toLowerCase()) ?? ["", "", ""];
  const synonyms: Partial<Record<string, string>> = { cmd: "mod", alt: "opt", ctrl: isMac ? "ctrl" : "mod" };
  const names = new Set(prefix.split("+").map((name) => synonyms[name] ?? name));
  // Which signs need Shift differs between keyboards.
  if (isSign(key)) names.delete("shift");
  return [...modifiers.filter((name) => names.has(name)), key].join("+");
}

/** The combinations as which a key press counts, in normal form. Digits are found by their place: French ones need Shift. */
export function combinationsOf(event: KeyPress, isMac = Env.os.isLikeMac): string[] {
  // It types a character.
  if (event.getModifierState?.("AltGraph")) return [];
  const held = modifiersOf(event, isMac);
  // There, Option makes another sign of every key.
  const keys = isMac && event.altKey && signsByCode[event.code] ? [signsByCode[event.code]!] : keysNamedBy(event);
  return keys.map((key) => normalizeCombination([...held, key].join("+"), isMac));
}

/** Answers a test of key presses. No key at all matches the empty combination. */
export function matchesKeyCombination(combination: string): (event: KeyPress) => boolean {
  const wanted = normalizeCombination(combination);
  return (event) => wanted !== "" && combinationsOf(event).includes(wanted);
}

/** For the operating system, which knows a key by its place and Shift as a key of its own. */
export function combinationByPlace(event: KeyPress, isMac = Env.os.isLikeMac): string {
  return [...modifiersOf(event, isMac), signsByCode[event.code] ?? keysNamedBy(event)[0]].join("+");
}

/** For readers with other names for keys. Keys without such a name get a capital letter. */
export function spellCombination(combination: string, names: Readonly<Record<string, string>>): string {
  // The key itself may be "+".
  const keys = combination.split(/\+(?!$)/);
  return keys.map((key) => names[key] ?? key.charAt(0).toUpperCase() + key.slice(1)).join("+");
}

/** Other keys write text or move the caret. */
export function isCommandKey({ key, ctrlKey, metaKey, altKey }: Omit<KeyPress, "getModifierState">): boolean {
  return ctrlKey || metaKey || altKey || key === "Tab" || /^F\d+$/.test(key);
}

/** As on an American keyboard. */
const signsByCode: Readonly<Partial<Record<string, string>>> = {
  Backquote: "`",
  Minus: "-",
  Equal: "=",
  BracketLeft: "[",
  BracketRight: "]",
  Backslash: "\\",
  Semicolon: ";",
  Quote: "'",
  Comma: ",",
  Period: ".",
  Slash: "/",
};

function modifiersOf({ altKey, ctrlKey, metaKey, shiftKey }: KeyPress, isMac: boolean): string[] {
  return [
    (isMac ? metaKey : ctrlKey) && "mod",
    isMac && ctrlKey && "ctrl",
    altKey && "opt",
    shiftKey && "shift",
    !isMac && metaKey && "meta",
  ].filter((name) => name !== false);
}

function keysNamedBy(event: KeyPress): string[] {
  const name = letterOfKey(event);
  const digit = /^Digit(\d)$/.exec(event.code)?.[1];
  return digit && !/^[a-z\d]$/.test(name) ? [digit, name] : [name];
}

function isSign(key: string): boolean {
  return key.length === 1 && !/[\p{L}\d\s]/u.test(key);
}
