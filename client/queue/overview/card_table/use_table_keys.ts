/*
 * Ties the keyboard to the card table for as long as it is mounted. One listener first rules out
 * events that belong to a field or an open layer, then runs the matching callback and swallows the
 * event. The callbacks are read through a ref at the key press, so new ones take effect without
 * attaching the listener again.
 */
import { type RefObject, useEffect } from "react";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";

interface TableKeys {
  hasSelection: boolean;
  selectAll(): void;
  clearSelection(): void;
}

const FIELDS = "input:not([type=checkbox]), textarea, select, [contenteditable=true]";
const LAYERS = "[role=dialog], [role=menu], [role=listbox], aside";

/** Escape, Ctrl+A and Ctrl+F, unless somebody is writing or has something open above the table. */
export function useTableKeys(searchField: RefObject<HTMLInputElement | null>, keys: TableKeys): void {
  const latest = useLatestRef(keys);
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const target = event.target as Element;
      if (event.defaultPrevented || event.shiftKey || event.altKey || target.closest(`${FIELDS}, ${LAYERS}`)) return;
      if (document.querySelector("[aria-modal=true], [role=menu]")) return;
      const isCommand = event.ctrlKey || event.metaKey;
      const key = event.key.toLowerCase();
      if (key === "escape" && latest.current.hasSelection) latest.current.clearSelection();
      else if (key === "a" && isCommand) latest.current.selectAll();
      else if (key === "f" && isCommand) searchField.current?.focus();
      else return;
      // Reached only by a key that was handled. Escape without a selection has already returned
      // and goes on to whoever else listens.
      event.preventDefault();
      event.stopPropagation();
    };
    // Before the keys of the whole window.
    window.addEventListener("keydown", onKeyDown, true);
    return () => window.removeEventListener("keydown", onKeyDown, true);
  }, [searchField, latest]);
}
