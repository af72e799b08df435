import type { Tab } from "#client/window/tabs/tab_store.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

/** What is being opened at the start. A window that stands still with it never takes it away. */
const OPENING = "openingAtStart";
/** Who ends the application right after its start finds the document again. */
const STUCK_AFTER_MS = 5000;

const forget = () => localStorageIfAny()?.removeItem(OPENING);

/** Whether the last start has never come past this path. Each start would open it again, and lock people out of all their notes. */
export function stoodStillWith(path: string): boolean {
  const noted = readLocalStorage(OPENING) ?? "";
  forget();
  return noted.endsWith(` ${path}`) && Date.now() - Number.parseInt(noted, 10) > STUCK_AFTER_MS;
}

/** Before the tab is opened. */
export function noteOpening(path: string, tab: Tab): void {
  localStorageIfAny()?.setItem(OPENING, `${Date.now()} ${path}`);
  addEventListener("pagehide", forget, { once: true });
  void import("./documents_at_start.ts").then(({ untilShown }) => untilShown(tab)).then(forget);
}

export const tellOfSkipped = async (tab: Tab): Promise<void> =>
  (await import("./documents_at_start.ts")).tellOfSkipped(tab);
