import type { ReactElement } from "react";
import { createRoot } from "react-dom/client";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { FocusPropsType } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { TrashIcon } from "#client/ui/icons/icons.ts";
import { Popup } from "#client/ui/popups/popup.tsx";

const BAR_HEIGHT = 48;

/** From now on a small bar stands beside selected lines. */
export function provideSelectionMenu(): void {
  createRoot(document.createElement("div")).render(<SelectionContextMenu />);
}

function SelectionContextMenu(): ReactElement | null {
  const selected = useReactive(selectedLines, [], "SelectionContextMenu");
  const first = selected.length > 0 && document.querySelector(".outline-line.is-selected");
  if (!first) return null;
  const anchor = { getBoundingClientRect: () => visibleBoxOf(first) };
  return (
    <Popup
      key={selected[0]}
      anchor={anchor}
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

/** A selection that begins above what is in view has its bar at the upper edge of the pane. */
function visibleBoxOf(line: Element): DOMRect {
  const { left, top, width, height } = line.getBoundingClientRect();
  const paneTop = line.closest(".zq-pane__body")?.getBoundingClientRect().top ?? 0;
  return new DOMRect(left, Math.max(top, paneTop + BAR_HEIGHT), width, height);
}

function selectedLines(): readonly string[] {
  const props = FocusManager.getFocusProps();
  return (props?.type === FocusPropsType.SelectedRange && props.selectedRange) || [];
}

/** What the key does. While lines are selected, their outline has the keyboard. */
function pressDelete(): void {
  document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key: "Delete", bubbles: true }));
}
