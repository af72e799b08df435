import { DeviceStoredValue } from "#client/settings/device_stored_value.ts";

/** In pixels. The page's first script reads the same value, to keep the place while the application loads. */
export const leftSidebarWidth = new DeviceStoredValue<number>({
  key: "leftSidebarWidth",
  defaultValue: 248,
  isValid: Number.isFinite,
});

export function clampSidebarWidth(width: number): number {
  return Math.max(180, Math.min(500, width));
}
