/*
 * Shows a line of help in a document without visible lines, and opens the first line when it is
 * pressed. Whether it shows follows the note reactively, while the press goes straight to the
 * controller of the outline.
 */
import type { ReactElement } from "react";
import type { MountedOutline } from "#client/editor/outline/mount_outline.ts";
import { translate } from "#client/runtime/translate.ts";
import { KeyHint } from "#client/ui/controls/key_hint.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { findZib } from "./documents.ts";

/** Stands where the first line will be. */
export function EmptyDocumentHint({ zibId, outline }: { zibId: string; outline: MountedOutline }): ReactElement | null {
  // Compared with false on purpose: for a note that is not found the result is undefined, and then
  // no hint shows.
  const isEmpty = useReactive(() => findZib(zibId)?.anyChildrenThatAreVisibleInEditor() === false, [zibId], "isEmpty");
  if (!isEmpty) return null;
  return (
    <button
      type="button"
      tabIndex={-1}
      // A new line is on screen before it is in the notes.
      className="[.outline:has(.outline-line)+&]:hidden flex h-7 w-full cursor-text items-center gap-1.5 pl-6 zq-clr-content-tertiary"
      onPointerDown={(event) => {
        event.preventDefault();
        outline.controller.edits.openLineAtEdge("last");
      }}
    >
      {translate("Press <key>Enter</key> and write", { key: (name: string) => <KeyHint keys={name} /> })}
    </button>
  );
}
