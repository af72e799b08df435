import { Tracker } from "#client/runtime/tracker.ts";
import { getPreviewOnHoverMode } from "#client/settings/hover_preview.ts";
import { notePreview } from "./needs.ts";

const OPEN_DELAY_MS = 500;

/** Shows the note that a reference leads to while the pointer rests on it, for users who want that. */
export function previewOnHover(host: HTMLElement, zibId: () => string): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  let timer: ReturnType<typeof setTimeout> | undefined;
  host.addEventListener(
    "pointerenter",
    () => {
      if (Tracker.nonreactive(getPreviewOnHoverMode) === "never") return;
      timer = setTimeout(() => notePreview().show(host, zibId()), OPEN_DELAY_MS);
    },
    { signal },
  );
  host.addEventListener("pointerleave", () => clearTimeout(timer), { signal });
  return () => {
    clearTimeout(timer);
    listening.abort();
  };
}
