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
  if (screens) {
    show(screens);
    return;
  }
  // What is typed until then must not end up in a note.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  void loadScreens().then(show);
}

/** Opens the search, perhaps with words that were typed elsewhere and found nothing there. */
export function searchFor(initialQuery?: string): void {
  withScreens(({ showOmnibar }) => showOmnibar({ kind: "search", initialQuery }));
}

/** For notes outside an outline. */
export function showSetTagPopup(zibIds: readonly string[]): void {
  withScreens(({ showOmnibar }) => showOmnibar({ kind: "tag", zibIds }));
}
