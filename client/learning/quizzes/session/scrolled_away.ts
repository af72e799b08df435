const SCROLLING_KEYS = new Set(["ArrowUp", "ArrowDown", "PageUp", "PageDown", "Home", "End", " "]);

/** Whether somebody has scrolled by themselves since this was called. `stop` ends the watch. */
export function watchScrolling(container: Element): { hasScrolled(): boolean; stop(): void } {
  const watch = new AbortController();
  const options = { passive: true, signal: watch.signal };
  let from: number | undefined;
  let hasScrolled = false;
  const remember = (event: Event) => {
    // What is pressed within it is no scroll bar, and what is typed moves nothing.
    if (event.type === "pointerdown" && event.target !== container) return;
    if (event instanceof KeyboardEvent && !SCROLLING_KEYS.has(event.key)) return;
    from = container.scrollTop;
  };
  for (const type of ["wheel", "touchmove", "pointerdown", "keydown"])
    container.addEventListener(type, remember, options);
  container.addEventListener(
    "scroll",
    () => (hasScrolled ||= from !== undefined && container.scrollTop !== from),
    options,
  );
  return { hasScrolled: () => hasScrolled, stop: () => watch.abort() };
}
