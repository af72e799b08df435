import { Env } from "#libs/shared/env.ts";
import { settingsTable } from "./settings_table.ts";

/** Whether the pointer over a reference shows what it leads to. Touch screens have no such pointer. Reactive. */
export function getPreviewOnHoverMode(): "never" | "queue-and-editor" {
  return Env.mobile.isPhoneOrTablet ? "never" : settingsTable.previewZibOnHover.get();
}
