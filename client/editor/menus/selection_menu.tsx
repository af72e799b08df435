import type { ReactElement } from "react";
import { createRoot } from "react-dom/client";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { FocusPropsType } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { TrashIcon } from "#client/ui/icons/icons.ts";
import { Popup } from "#client/ui/popups/popup.tsx";

/** From now on a small bar stands beside selected lines. */
export function provideSelectionMenu(): void {
  createRoot(document.createElement("div")).render(<SelectionContextMenu />);
}

function SelectionContextMenu(): ReactElement | null {
  const selected = useReactive(selectedLines, [], "SelectionContextMenu");
  const first = selected.length > 0 && document.querySelector(".outline-line.is-selected");
  if (!first) return null;
  return (
    <Popup
      key={selected[0]}
      anchor={first}
      placement="top-end"
      dontTakeFocus
      onClose={() => {}}
      aria-label={translate("Selected lines")}
      data-test="selected-text-menu"
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the lines stay selected while its button is pressed */}
      <div className="p-1" onMouseDown={(event) => event.preventDefault()}>
        <IconButton icon={TrashIcon} label={translate("Delete")} onClick={pressDelete} />
      </div>
    </Popup>
  );
}

function selectedLines(): readonly string[] {
  const props = FocusManager.getFocusProps();
  return (props?.type === FocusPropsType.SelectedRange && props.selectedRange) || [];
}

/** What the key does. While lines are selected, their outline has the keyboard. */
function pressDelete(): void {
  document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key: "Delete", bubbles: true }));
}
