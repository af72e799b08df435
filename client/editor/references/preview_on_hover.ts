import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { getPreviewOnHoverMode } from "#client/settings/hover_preview.ts";
import { isInControl } from "./follow_reference.ts";
import { notePreview } from "./needs.ts";
import { findReferencedZib } from "./open_note.ts";

const OPEN_DELAY_MS = 500;

/** Shows the note that a reference leads to while the pointer rests on it, for users who want that. */
export function previewOnHover(host: HTMLElement, zibId: () => string): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const begin = ({ buttons }: PointerEvent) => {
    if (buttons !== 0 || !Tracker.nonreactive(() => hasPreview(zibId())) || isInControl(host)) return;
    timer = setTimeout(() => notePreview().show(host, zibId()), OPEN_DELAY_MS);
  };
  // Lines that somebody writes also move under a pointer that was left there.
  host.addEventListener("pointerenter", () => host.addEventListener("pointermove", begin, { once: true, signal }), {
    signal,
  });
  for (const type of ["pointerleave", "pointerdown"])
    host.addEventListener(type, () => clearTimeout(timer), { signal });
  return () => {
    clearTimeout(timer);
    listening.abort();
  };
}

/** Of a file or a page there is something to see only once notes stand below it. */
function hasPreview(zibId: string): boolean {
  const zib = getPreviewOnHoverMode() === "never" ? undefined : findReferencedZib(zibId);
  if (!zib) return false;
  const { Link, UploadedFile } = BuiltInPowerupCode;
  return !(zib.hasPowerup(UploadedFile) || zib.hasPowerup(Link)) || zib.anyChildrenThatAreVisibleInEditor();
}
