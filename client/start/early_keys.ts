import { pressInTurn } from "#client/ui/focus/held_keys.ts";

declare global {
  interface Window {
    /** Of the page's document, which begins to hold keys before any script has loaded. */
    earlyKeys?: { pressed: (KeyboardEvent | DataTransfer)[]; stop(): void };
    /** Also of that document. Answers false when it has been tried often enough. */
    loadAnew?(): boolean;
  }
}

/** What was pressed and pasted before the application could answer happens now, in its order. */
export function pressEarlyKeys(): void {
  pressInTurn(letKeysThrough());
}

/** Without the application nobody waits for them. */
export function forgetEarlyKeys(): void {
  letKeysThrough();
}

function letKeysThrough(): (KeyboardEvent | DataTransfer)[] {
  const { earlyKeys } = window;
  if (!earlyKeys) return [];
  earlyKeys.stop();
  delete window.earlyKeys;
  return earlyKeys.pressed;
}
