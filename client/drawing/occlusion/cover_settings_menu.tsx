/*
 * Offers switches for how the selected covers are asked, and draws a dashed frame around the area
 * that holds their settings. The menu reads the present values through settingsAround and writes
 * through changeCoverSettings, which adds, updates or removes an area in the store. Button and
 * frame both ask areaOfCovers, so the button is active in just the cases where the frame has an
 * area to show.
 */
import type { ReactElement } from "react";
import { settingsAround } from "#client/model/payloads/cover_areas.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { CoverSettings } from "#client/records/drawing_item.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { SettingsIcon } from "#client/ui/icons/icons.ts";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import type { DrawingItem } from "../items/drawing_item.ts";
import { coverPractice } from "../needs.ts";
import { coversIn } from "../store/item_operations.ts";
import { areaOfCovers, changeCoverSettings } from "./cover_settings.ts";

interface CoverSettingsProps {
  controller: DrawingCanvasController;
  zib: ZibObject;
  /**
   * Each needs an occlusionCard, as the menu reads its cId without a check.
   */
  selected: readonly DrawingItem[];
}

/** How the cards of some covers are asked, where that is not as for the rest of the note. */
export function CoverSettingsMenu({ controller, zib, selected }: CoverSettingsProps): ReactElement {
  const { store, undoRedo } = controller;
  const isTyped = useAsync(() => coverPractice().isTyped(zib), [zib], false);
  const hidesAll = useReactive(() => !!(zib.reactOnUpdates() ?? zib).hide_all_test_one, [zib], "hidesAllCovers");
  // What counts where no area says anything. changeCoverSettings gets the same values, to tell
  // when an area has become needless. Zoom is not read from the note and falls back to false.
  const usual = { typeInLabelsInQueue: isTyped, autoZoomInQueue: false, hideAllTestOne: hidesAll };

  const options = (): MenuEntry[] => {
    const items = store.getItemsArray();
    const settings = selected.map(({ occlusionCard }) => settingsAround(items, occlusionCard!.cId));
    const option = (name: keyof CoverSettings, label: string): MenuEntry => {
      // On only if it holds for every selected cover. With zoom true for one and unset for
      // another, the second falls back to false, so the switch is off and a press turns zoom on
      // for both. An explicit false is kept, as ?? passes over nothing but null and undefined.
      const isSelected = settings.every((each) => each[name] ?? usual[name]);
      const action = () => {
        // Closed before and after, so that one switch is one step for undo and joins neither
        // earlier nor later changes.
        undoRedo.closeStep();
        changeCoverSettings(store, selected, { [name]: !isSelected }, usual);
        undoRedo.closeStep();
      };
      return { label, isSelected, isSwitch: true, action };
    };
    const area = areaOfCovers(store, selected);
    // The area may hold more covers than are selected, and a change reaches them too. With 2
    // selected of 5 in the area, the heading says 5; with all 5 selected it is left out.
    const count = area ? coversIn(area, items, store).length : 0;
    return [
      ...(count > selected.length
        ? [{ heading: translate("For all {{count, number}} covers in the frame", { count }) }]
        : []),
      option("typeInLabelsInQueue", translate("Type the labels")),
      option("autoZoomInQueue", translate("Zoom to what is asked")),
      option("hideAllTestOne", translate("Cover all, ask one")),
    ];
  };
  return (
    <Menu options={options} dontCloseOnClick>
      <IconButton
        icon={SettingsIcon}
        label={translate("Settings for these covers…")}
        isActive={!!areaOfCovers(store, selected)}
        tooltipPlacement="top"
      />
    </Menu>
  );
}

/** Shows which covers have the settings of the selected ones. */
export function CoverSettingsFrame({ controller, selected }: Omit<CoverSettingsProps, "zib">): ReactElement | null {
  const { store, zoomModule } = controller;
  const area = areaOfCovers(store, selected);
  if (!area) return null;
  // The area is kept in workspace units: its corner is converted, and its size is multiplied by
  // the zoom. A width of 120 at zoom 1.5 becomes 180 pixels.
  const { canvasX: left, canvasY: top } = zoomModule.workspaceToCanvasPoint(area);
  const { zoomLevel } = zoomModule;
  return (
    <div
      data-test="Cover Settings Frame"
      className="absolute rounded-md border-[1.5px] border-(--border-accent) border-dashed"
      style={{ left, top, width: area.width * zoomLevel, height: area.height * zoomLevel }}
    />
  );
}
