/*
 * A round button that floats over a locked document and unlocks it on a click. It draws nothing
 * while the document can be edited.
 */
import type { ReactElement } from "react";
import { chosenLinesOf } from "#client/editor/outline/choosing/line_choosing.ts";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { EditBoxIcon } from "#client/ui/icons/icons.ts";
import { isLocked, unlock } from "./document_read_only.ts";

interface StickyEditButtonProps {
  zibId: string;
  outline: HierarchyEditorTreeController;
}

/** The way back to writing, above a locked document. */
export function StickyEditButton({ outline, zibId }: StickyEditButtonProps): ReactElement | null {
  // It also makes way while a choice of lines is active in the outline, and returns when that ends
  // if the document is still locked.
  const isShown = useReactive(
    () => isLocked(zibId) && !chosenLinesOf(outline).isActive.get(),
    [zibId, outline],
    "stickyEditButton",
  );
  if (!isShown) return null;
  // The row has no height of its own, so the text does not move when the button comes or goes.
  return (
    <div className="sticky-edit-button sticky top-2 z-1 flex h-0 justify-end">
      <IconButton
        icon={EditBoxIcon}
        label={translate("Edit")}
        className="!size-11 rounded-full border zq-clr-background-primary"
        onClick={() => void unlock(zibId)}
      />
    </div>
  );
}
