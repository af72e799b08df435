import { holdingKeys } from "#client/ui/focus/held_keys.ts";

type Screens = typeof import("./finder_screens.tsx");
let screens: Screens | undefined;

/** Right after the first screen, so that a field has the caret when the next key comes. */
export function loadFinderAtIdle(): void {
  requestIdleCallback(() => void loadScreens(), { timeout: 1000 });
}

async function loadScreens(): Promise<Screens> {
  screens ??= await import("./finder_screens.tsx");
  return screens;
}

export function withScreens(show: (screens: Screens) => void): void {
  // What is typed until they are there is meant for them.
  if (screens) show(screens);
  else void holdingKeys(async () => show(await loadScreens()));
}

/** Opens the search, perhaps with words that were typed elsewhere and found nothing there. */
export function searchFor(initialQuery?: string): void {
  withScreens(({ showOmnibar }) => showOmnibar({ kind: "search", initialQuery }));
}

/** For notes outside an outline. */
export function showSetTagPopup(zibIds: readonly string[]): void {
  withScreens(({ showOmnibar }) => showOmnibar({ kind: "tag", zibIds }));
}
