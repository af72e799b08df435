import { whenFound } from "./awaited_notes.ts";
import { notePreview } from "./needs.ts";
import { openReferencedNote, placeToOpen } from "./open_note.ts";

/** Leads to the note. With Control or the middle button it opens in a new tab, with Shift beside this one. */
export function followOnClick(host: HTMLElement, zibId: () => string): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  // Otherwise the line would take the caret before it is left.
  const keepCaret = (event: MouseEvent) => {
    if (event.button > 1 || isInControl(host) || isValueToChange(host, event)) return false;
    event.preventDefault();
    event.stopPropagation();
    return true;
  };
  host.addEventListener("pointerdown", keepCaret, { signal });
  host.addEventListener("mousedown", keepCaret, { signal });
  const follow = (event: MouseEvent) => {
    if (keepCaret(event)) void followToNote(host, zibId, event);
  };
  host.addEventListener("click", follow, { signal });
  host.addEventListener("auxclick", follow, { signal });
  return () => listening.abort();
}

/** Whoever practises stays with the card, and sees the note beside it. With Control that is a look at it, also for a passage. */
export async function followToNote(element: HTMLElement, zibId: () => string, event: MouseEvent): Promise<void> {
  await whenFound(zibId());
  if (element.closest(".queue-card")) notePreview().show(element, zibId(), !event.ctrlKey && !event.metaKey);
  else await openReferencedNote(zibId(), placeToOpen(event));
}

/** A plain press on the value of a column of days opens its calendar. */
function isValueToChange(host: HTMLElement, event: MouseEvent): boolean {
  const { openInNewPane, openInNewTab } = placeToOpen(event);
  const isPlain = !openInNewPane && !openInNewTab;
  return isPlain && host.closest("[aria-readonly=false] .is-day > .outline-table-text") !== null;
}

/** A text that labels a button or a row of a list is part of that. */
export function isInControl(element: Element): boolean {
  return element.closest("button, a, [role=option], [role=menuitem], [role=tab]") !== null;
}
