/*
 * Builds the menu entries that say where the toolbar and the notes beside a source stand. Which
 * entries appear depends on two separate questions: whether this pane shows the outline or another
 * view, and whether the document is a drawing or a learning source. Picking an option writes a
 * setting, and for the notes it also moves or opens their pane at once.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import {
  drawingToolbarPosition,
  floatingToolbarPosition,
  ToolbarPosition,
} from "#client/settings/toolbar_positions.ts";
import { PanelLeftIcon, PanelRightIcon, SettingsIcon } from "#client/ui/icons/icons.ts";
import type { MenuEntry, MenuOption } from "#client/ui/popups/menu.tsx";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { Env } from "#libs/shared/env.ts";
import { findZib } from "../looks/note_look.ts";
import { getPaneToggleAction, openEditorForSourcesOnSide, runPaneToggleAction } from "../panes/notes_pane.ts";
import { panes } from "../tabs/window_tabs.ts";

/** Where the parts around an open document stand. The prefix is that of its pane. */
export function positionEntries(zib: ZibObject, prefix: string | undefined): MenuEntry[] {
  const isOutline = !sourceViews.viewOf(zib, prefix);
  // A phone has a toolbar of its own.
  if (isOutline && Env.mobile.mode.isPhone) return [];
  // Asked of the document, not of the view: a source opened as an outline gets both the
  // configuration and the editor entry.
  const isSource = zib.isDrawing() || zib.isLearningSourceFile();
  const configuration: MenuOption = {
    label: translate("Configure Toolbar"),
    artwork: SettingsIcon,
    action: async () => (await import("../toolbar/toolbar_configuration.tsx")).openToolbarConfiguration(),
  };
  return [
    toolbarPositionEntry(!isOutline && zib.isDrawing() ? drawingToolbarPosition : floatingToolbarPosition),
    ...(isOutline ? [configuration] : []),
    ...(isSource ? [editorPositionEntry(zib)] : []),
  ];
}

function toolbarPositionEntry(setting: typeof floatingToolbarPosition): MenuOption {
  // Read once, so the selected mark is that of the moment when the entries were built.
  const current = setting.getNonReactive();
  const names = [
    [ToolbarPosition.Top, translate("Top")],
    [ToolbarPosition.Bottom, translate("Bottom")],
    [ToolbarPosition.Left, translate("Left")],
    [ToolbarPosition.Right, translate("Right")],
  ] as const;
  return {
    label: translate("Toolbar Position"),
    artwork: PanelLeftIcon,
    options: names.map(([position, label]) => ({
      label,
      isSelected: position === current,
      action: () => void setting.set(position),
    })),
  };
}

/** Of the notes beside a source. Where there are none yet, they open on that side. */
function editorPositionEntry(zib: ZibObject): MenuOption {
  // While nothing was chosen, left counts as selected, though it is not stored until somebody
  // picks it.
  const current = openEditorForSourcesOnSide.getNonReactive() ?? "left";
  const put = async (side: "left" | "right") => {
    await openEditorForSourcesOnSide.set(side);
    const paneId = panes.findShowing(zib._id, "editor");
    // The move goes to the opposite side, whichever that is. With the notes on the left already,
    // picking "left" would push them to the right without this comparison.
    if (paneId && panes.side(paneId) !== side) panes.moveToOtherSide(paneId);
    const action = paneId ? undefined : getPaneToggleAction(panes, findZib);
    // A toggle can stand for something else than opening the notes of a source. Any other kind is
    // dropped, and then only the setting has changed.
    if (action?.kind === "openEditorForSource") await runPaneToggleAction(panes, action);
  };
  return {
    label: translate("Editor Position"),
    artwork: current === "left" ? PanelLeftIcon : PanelRightIcon,
    options: [
      {
        label: translate("Left"),
        artwork: PanelLeftIcon,
        isSelected: current === "left",
        action: () => void put("left"),
      },
      {
        label: translate("Right"),
        artwork: PanelRightIcon,
        isSelected: current === "right",
        action: () => void put("right"),
      },
    ],
  };
}
