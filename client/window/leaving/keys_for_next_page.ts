import { keepPressed, repeatInTurn } from "#client/ui/focus/held_keys.ts";
import { letterOfKey } from "#client/ui/focus/key_letter.ts";

/** Where the document of the next page looks first of all. */
const KEY = "keysForNextPage";
/** Then it has stayed after all: the browser also says that a page goes when it only begins to download something. */
const STILL_HERE_MS = 2000;
/** A busy computer takes its time to load a page anew. */
const LONGEST_RELOAD_MS = 30_000;

let isLeaving = false;

/** For a quarter of a second or more a page that is loaded anew goes on getting keys: they are meant for the one that comes. */
export function leaveKeysToNextPage({ isCertain = false } = {}): void {
  if (isLeaving) return;
  isLeaving = true;
  const pressed: KeyboardEventInit[] = [];
  const repeats: (() => void)[] = [];
  const leaving = new AbortController();
  keepPressed(leaving.signal, (again, event) => {
    if (!(event instanceof KeyboardEvent) || isReloadKey(event)) return false;
    const { altKey, code, ctrlKey, key, metaKey, shiftKey } = event;
    pressed.push({ altKey, code, ctrlKey, key, metaKey, shiftKey });
    repeats.push(again);
    sessionStorage.setItem(KEY, JSON.stringify(pressed));
    return true;
  });
  const longest = isCertain ? LONGEST_RELOAD_MS : STILL_HERE_MS;
  setTimeout(() => {
    isLeaving = false;
    leaving.abort();
    sessionStorage.removeItem(KEY);
    repeatInTurn(repeats);
  }, longest);
}

function isReloadKey(event: KeyboardEvent): boolean {
  return event.key === "F5" || ((event.ctrlKey || event.metaKey) && letterOfKey(event) === "r");
}
