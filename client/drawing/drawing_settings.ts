/*
 * Defines three yes-or-no settings of the drawing canvas, each with the sync type `Sync`, and
 * builds the group of rows that offers them to the user. Only the undo gesture gets a row there;
 * the other two are exported without one.
 */
import { translate } from "#client/runtime/translate.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import type { SettingsGroup } from "#client/ui/registries/settings_rows.ts";

/**
 * One value governs both gestures: the row below binds it to a single switch, so undo and redo
 * cannot be turned off separately.
 */
export const enableDrawingUndoRedoWithTwoOrThreeFingers = createSetting<boolean>({
  key: "enableDrawingUndoRedoWithTwoOrThreeFingers",
  syncType: SettingSyncType.Sync,
  defaultValue: true,
});

/** Covers of cards, while one draws. */
export const showBoxesInEditorAsOutline = createSetting<boolean>({
  key: "showBoxesInEditorAsOutline",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

/** On any canvas of the account. Set by the first press of a pen. */
export const hasEverConnectedStylusToDrawingCanvas = createSetting<boolean>({
  key: "hasEverConnectedStylusToDrawingCanvas",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

/**
 * A function and not a constant, so that `translate` runs at each call and not once when the
 * module loads.
 */
export const drawingSettings = (): SettingsGroup[] => [
  {
    key: "drawing",
    title: translate("Drawing"),
    options: [
      {
        kind: "switch",
        title: translate("Undo with two fingers"),
        description: translate("Two quick taps with two fingers undo in a drawing, with three they redo."),
        keywords: translate("touch gesture redo tablet handwriting"),
        setting: enableDrawingUndoRedoWithTwoOrThreeFingers,
      },
    ],
  },
];
