/*
 * Declares where two toolbars stand, as separate settings with the same four choices but different
 * keys and defaults.
 */
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { createSetting } from "./setting_definition.ts";

export const ToolbarPosition = { Top: "top", Bottom: "bottom", Left: "left", Right: "right" } as const;
/**
 * The union of the constant's values, so a member added there is accepted by both settings.
 */
export type ToolbarPosition = (typeof ToolbarPosition)[keyof typeof ToolbarPosition];

/** Of the one over an outline or a PDF. */
export const floatingToolbarPosition = createSetting<ToolbarPosition>({
  key: "floatingToolbarPosition",
  syncType: SettingSyncType.Sync,
  defaultValue: ToolbarPosition.Bottom,
});

export const drawingToolbarPosition = createSetting<ToolbarPosition>({
  key: "drawingToolbarPosition",
  syncType: SettingSyncType.Sync,
  defaultValue: ToolbarPosition.Left,
});
