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
  const names = new Set(prefix.split("+").map((name) => (name === "ctrl" && !isMac ? "mod" : name)));
  // Which signs need Shift differs between keyboards.
  if (isSign(key)) names.delete("shift");
  return [...modifiers.filter((name) => names.has(name)), key].join("+");
}

/** The combinations as which a key press counts, in normal form. Digits are found by their place: French ones need Shift. */
export function combinationsOf(event: KeyPress, isMac = Env.os.isLikeMac): string[] {
  // It types a character.
  if (event.getModifierState?.("AltGraph")) return [];
  const { altKey, ctrlKey, metaKey, shiftKey } = event;
  const held = [
    (isMac ? metaKey : ctrlKey) && "mod",
    isMac && ctrlKey && "ctrl",
    altKey && "opt",
    shiftKey && "shift",
    !isMac && metaKey && "meta",
  ].filter(Boolean);
  return keysNamedBy(event).map((key) => normalizeCombination([...held, key].join("+"), isMac));
}

function keysNamedBy({ key, code }: KeyPress): string[] {
  const name = key.toLowerCase();
  const placed = /^(?:Digit(\d)|Key([A-Z]))$/.exec(code);
  if (/^[a-z0-9]$/.test(name) || name.length > 1) return [name];
  // Letters of other alphabets, and what Option makes of a letter.
  if (placed?.[2]) return [placed[2].toLowerCase()];
  return placed ? [placed[1], name] : [name];
}

function isSign(key: string): boolean {
  return key.length === 1 && !/[\p{L}\d\s]/u.test(key);
}
