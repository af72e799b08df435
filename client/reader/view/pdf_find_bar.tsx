/*
 * Finds words in an open PDF and marks them on its pages. The find key raises a request count that
 * mounts the bar; the typed query goes, after a pause, into a page-by-page search whose places
 * grow in state. From these the bar picks a current one, scrolls to it, lifts a guided-reading
 * veil from its page and draws marks in the canvas's underlay. A place is one match: a list of
 * rectangles in workspace coordinates, as a match can run over several lines.
 */
import { type ReactElement, type KeyboardEvent as ReactKeyboardEvent, useEffect, useRef, useState } from "react";
import { matchesShortcutAction } from "#client/editor/keys/key_bindings.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { ChevronDownIcon, ChevronUpIcon, CloseIcon } from "#client/ui/icons/icons.ts";
import type { PdfReadingTools } from "../highlights/reading_tools.ts";
import { type Rect, unionOf } from "../text/text_layout.ts";

/** After a key, for the next one. */
const PAUSE_MS = 150;
/**
 * Bounds the matches that are marked, not those that are found: the count and the steps still
 * cover them all.
 */
const MOST_SHOWN = 1000;

/** Opens by the key that finds text in a document, unless somebody is in one. */
export function PdfFindBar({ tools }: { tools: PdfReadingTools }): ReactElement | null {
  /** Each request gives the field the caret. Nothing while it is closed. */
  const [request, setRequest] = useState(0);
  const { element } = tools.pdf.canvas;
  useEffect(() => {
    const open = (event: KeyboardEvent) => {
      const { activeElement } = document;
      // Focus inside the canvas's parent counts as here, even in a field that the selector below
      // would call elsewhere.
      const isHere = element.parentElement?.contains(activeElement);
      const isElsewhere = activeElement?.closest(
        "input, textarea, [contenteditable], .outline, .drawing-canvas, [role=dialog]",
      );
      if (!matchesShortcutAction(event, "Find") || (isElsewhere && !isHere)) return;
      // Keeps the browser's own find, and other listeners for the key, from answering as well.
      event.preventDefault();
      event.stopImmediatePropagation();
      setRequest((last) => last + 1);
    };
    // In the capture phase, before handlers further down the page can take the key.
    addEventListener("keydown", open, { capture: true });
    return () => removeEventListener("keydown", open, { capture: true });
  }, [element]);
  const close = () => {
    // Unmounts the open bar, which drops its query and, by the effect's cleanup, its marks.
    setRequest(0);
    element.focus({ preventScroll: true });
  };
  return request ? <OpenFindBar tools={tools} request={request} onClose={close} /> : null;
}

interface OpenFindBarProps {
  tools: PdfReadingTools;
  request: number;
  onClose(): void;
}

function OpenFindBar({ tools, request, onClose }: OpenFindBarProps): ReactElement {
  const field = useRef<HTMLInputElement>(null);
  const [query, setQuery] = useState("");
  const { places, isSearching } = useFoundPlaces(tools, query.trim());
  // Held by identity, not by index. Later pages append to the list and keep the earlier arrays, so
  // the choice is still found in it.
  const [chosen, setChosen] = useState<readonly Rect[]>();
  const { canvas } = tools.pdf;

  // biome-ignore lint/correctness/useExhaustiveDependencies: each request asks for the caret
  useEffect(() => field.current?.select(), [request]);

  // The first one from the page in view on, until another is chosen.
  const top = useRef(0);
  // A line counts when it ends below the remembered top: with that at 900, one from 890 to 910
  // does, one from 400 to 420 does not.
  const next = places.findIndex(([line]) => line!.top + line!.height > top.current);
  // While later pages are still read, those above are not gone to.
  const first = next < 0 && !isSearching ? 0 : next;
  // At -1 there is nothing to go to yet, and current is undefined.
  const index = chosen ? places.indexOf(chosen) : first;
  const current = places[index];
  // Runs when the current place changes, so matches found on later pages don't pull the view back
  // from where the reader has scrolled.
  useEffect(() => current && showPlace(tools, current), [tools, current]);
  useEffect(() => {
    const marks = document.createElement("div");
    marks.className = "pdf-found-words";
    // About 500 on each side of the current one: at index 1200, those from 700 to 1699.
    const near = places.slice(Math.max(0, index - MOST_SHOWN / 2), index + MOST_SHOWN / 2);
    for (const place of near) for (const rect of place) marks.append(markAt(rect, place === current));
    canvas.underlay.append(marks);
    return () => marks.remove();
  }, [canvas, places, current, index]);

  // Wraps at both ends. With 5 places, 4 + 1 gives 0, and 0 - 1 gives -1, which at() takes as the
  // last.
  const step = (by: number) => setChosen(places.at((index + by) % places.length));
  const onKeyDown = (event: ReactKeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Escape") onClose();
    else if (event.key === "Enter" && places.length > 0) step(event.shiftKey ? -1 : 1);
    else return;
    event.preventDefault();
    event.stopPropagation();
  };
  const count = { index: index + 1, count: places.length };
  return (
    // biome-ignore lint/a11y/useSemanticElements: there is no form to send
    <div
      role="search"
      aria-label={translate("Find in this document")}
      onKeyDown={onKeyDown}
      className="pdf-floating absolute top-3 right-4 z-20 flex w-[340px] max-w-[calc(100%-32px)] animate-appear items-center gap-1 rounded-md border p-2 shadow-10 zq-clr-background-elevated"
    >
      <TextField
        ref={field}
        className="min-w-0 flex-1"
        aria-label={translate("Find")}
        placeholder={translate("Find")}
        value={query}
        onChange={(typed) => {
          // Fixed at the moment of typing. If it followed the view, the first match could change
          // with each scroll.
          top.current = canvas.zoomModule.getVisibleWorkspaceRect().y;
          setChosen(undefined);
          setQuery(typed);
        }}
        endContent={
          query.trim() && (
            <span className="shrink-0 text-sm tabular-nums zq-clr-content-tertiary">
              {places.length > 0
                ? translate("{{index, number}} of {{count, number}}", count)
                : isSearching
                  ? "…"
                  : translate("No results")}
            </span>
          )
        }
      />
      <IconButton
        size="small"
        icon={ChevronUpIcon}
        label={translate("Previous match")}
        shortcut="Shift+Enter"
        disabled={places.length === 0}
        onClick={() => step(-1)}
      />
      <IconButton
        size="small"
        icon={ChevronDownIcon}
        label={translate("Next match")}
        shortcut="Enter"
        disabled={places.length === 0}
        onClick={() => step(1)}
      />
      <IconButton size="small" icon={CloseIcon} label={translate("Done")} shortcut="Escape" onClick={onClose} />
    </div>
  );
}

type Places = readonly (readonly Rect[])[];
const NOTHING: { places: Places; isSearching: boolean } = { places: [], isSearching: false };

/** Page by page: those of the first pages are there while the others are still read. */
function useFoundPlaces(tools: PdfReadingTools, query: string): typeof NOTHING {
  const [found, setFound] = useState(NOTHING);
  useEffect(() => {
    // The old places go at once, and searching is already on during the pause, so that "No
    // results" doesn't show before anything was read.
    setFound({ places: [], isSearching: query !== "" });
    if (query === "") return;
    // Signs with a meaning in patterns are taken literally, and a gap matches any run of white
    // space, line breaks included: "1.5 kg" becomes 1\.5\s+kg.
    const words = new RegExp(query.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&").replace(/\s+/g, "\\s+"), "giu");
    // Set by the cleanup and asked again after each wait, so that the search for an older query
    // can't add to the places of a newer one.
    let isGone = false;
    const search = async () => {
      // Before, it has no pages that could be read.
      await tools.pdf.renderer.initializedFlag.waitUntilTrue();
      for (let page = 1; page <= tools.getPagesCount() && !isGone; page++) {
        // A page that can't be read counts as one without matches and doesn't end the search.
        const onPage = await tools.text.findWords(page, words).catch(() => []);
        if (onPage.length > 0 && !isGone)
          setFound(({ places }) => ({ places: [...places, ...onPage], isSearching: true }));
      }
      if (!isGone) setFound(({ places }) => ({ places, isSearching: false }));
    };
    // A further key within the pause clears the timer before the search has begun.
    const timer = setTimeout(search, PAUSE_MS);
    return () => {
      isGone = true;
      clearTimeout(timer);
    };
  }, [tools, query]);
  return found;
}

function showPlace({ guidedReading, pdf }: PdfReadingTools, place: readonly Rect[]): void {
  const { zoomModule } = pdf.canvas;
  const { left, top, width, height } = place.reduce(unionOf);
  // Lifts the veil from the page on which the match begins; a page's lower edge no longer belongs
  // to it.
  for (const [pageNumber, page] of pdf.renderer.getPDFPageNumberToWorkspaceRect()) {
    if (top >= page.y && top < page.y + page.height) guidedReading.reveal(pageNumber);
  }
  const seen = zoomModule.getVisibleWorkspaceRect();
  if (top >= seen.y && top + height <= seen.y + seen.height && left >= seen.x && left + width <= seen.x + seen.width)
    return;
  // Moves up or down first and keeps the middle of the view, so that stepping through a zoomed
  // page doesn't jump sideways without need.
  zoomModule.alignCenterOfCanvasToWorkspacePoint({ x: seen.x + seen.width / 2, y: top + height / 2 });
  const { x, width: seenWidth } = zoomModule.getVisibleWorkspaceRect();
  // Measured again after that move: the view goes sideways where the match still sticks out.
  if (left < x || left + width > x + seenWidth) {
    zoomModule.alignCenterOfCanvasToWorkspacePoint({ x: left + width / 2, y: top + height / 2 });
  }
}

function markAt({ left, top, width, height }: Rect, isCurrent: boolean): HTMLElement {
  const mark = document.createElement("div");
  mark.className = isCurrent ? "is-current" : "";
  mark.style.cssText = `left:${left}px;top:${top}px;width:${width}px;height:${height}px`;
  return mark;
}
