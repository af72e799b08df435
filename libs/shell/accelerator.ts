/** A key combination as text: modifiers and one key, joined with "+", as in "CommandOrControl+Alt+Shift+R". */
export interface Accelerator {
  control: boolean;
  alt: boolean;
  shift: boolean;
  /** The Command key on macOS, the Windows key elsewhere. */
  meta: boolean;
  /** As `KeyboardEvent.key` names it without Shift, in small letters: "t", "`", "arrowleft". */
  key: string;
  /** Where the key lies, as `KeyboardEvent.code` names it on a US keyboard; empty for keys found by name only. */
  code: string;
}

/** Fails for a text that is no accelerator. */
export function parseAccelerator(text: string, isMac = process.platform === "darwin"): Accelerator {
  const complain = () => new Error(`"${text}" is no accelerator`);
  // The last "+" may be the key itself: "Control++".
  const names = text.endsWith("++") ? [...text.slice(0, -2).split("+"), "plus"] : text.split("+");
  const keyName = names.pop()!.trim().toLowerCase();
  const accelerator = { control: false, alt: false, shift: false, meta: false, ...findKey(keyName, complain) };
  for (const name of names) {
    const modifier = modifiers.get(name.trim().toLowerCase());
    if (!modifier) throw complain();
    accelerator[modifier === "command or control" ? (isMac ? "meta" : "control") : modifier] = true;
  }
  return accelerator;
}

const modifiers = new Map<string, "control" | "alt" | "shift" | "meta" | "command or control">([
  ["control", "control"],
  ["ctrl", "control"],
  ["alt", "alt"],
  ["option", "alt"],
  ["shift", "shift"],
  ["super", "meta"],
  ["meta", "meta"],
  ["command", "meta"],
  ["cmd", "meta"],
  ["commandorcontrol", "command or control"],
  ["cmdorctrl", "command or control"],
]);

function findKey(name: string, complain: () => Error): { key: string; code: string } {
  if (/^[a-z]$/.test(name)) return { key: name, code: `Key${name.toUpperCase()}` };
  if (/^[0-9]$/.test(name)) return { key: name, code: `Digit${name}` };
  if (/^f([1-9]|1[0-9]|2[0-4])$/.test(name)) return { key: name, code: name.toUpperCase() };
  const found = namedKeys.get(name);
  if (!found) throw complain();
  const [key, code] = found;
  return { key, code };
}

const namedKeys = new Map<string, [key: string, code: string]>([
  ["`", ["`", "Backquote"]],
  ["-", ["-", "Minus"]],
  ["=", ["=", "Equal"]],
  ["plus", ["+", "Equal"]],
  ["[", ["[", "BracketLeft"]],
  ["]", ["]", "BracketRight"]],
  ["\\", ["\\", "Backslash"]],
  [";", [";", "Semicolon"]],
  ["'", ["'", "Quote"]],
  [",", [",", "Comma"]],
  [".", [".", "Period"]],
  ["/", ["/", "Slash"]],
  ["space", [" ", "Space"]],
  ["tab", ["tab", "Tab"]],
  ["enter", ["enter", "Enter"]],
  ["return", ["enter", "Enter"]],
  ["escape", ["escape", "Escape"]],
  ["esc", ["escape", "Escape"]],
  ["backspace", ["backspace", "Backspace"]],
  ["delete", ["delete", "Delete"]],
  ["insert", ["insert", "Insert"]],
  ["home", ["home", "Home"]],
  ["end", ["end", "End"]],
  ["pageup", ["pageup", "PageUp"]],
  ["pagedown", ["pagedown", "PageDown"]],
  ["up", ["arrowup", "ArrowUp"]],
  ["down", ["arrowdown", "ArrowDown"]],
  ["left", ["arrowleft", "ArrowLeft"]],
  ["right", ["arrowright", "ArrowRight"]],
]);
