import { whenFound } from "./awaited_notes.ts";
import { openReferencedNote, placeToOpen } from "./open_note.ts";

/** Leads to the note. With Control or the middle button it opens in a new tab, with Shift beside this one. */
export function followOnClick(host: HTMLElement, zibId: () => string): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  // Otherwise the line would take the caret before it is left.
  const keepCaret = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  host.addEventListener("pointerdown", (event) => event.button < 2 && keepCaret(event), { signal });
  host.addEventListener("mousedown", (event) => event.button < 2 && keepCaret(event), { signal });
  const follow = async (event: MouseEvent) => {
    if (event.button > 1) return;
    keepCaret(event);
    await whenFound(zibId());
    await openReferencedNote(zibId(), placeToOpen(event));
  };
  host.addEventListener("click", follow, { signal });
  host.addEventListener("auxclick", follow, { signal });
  return () => listening.abort();
}
