import { DeviceStoredValue } from "./device_stored_value.ts";

/** How the views of this device are arranged. */
export const LocalReactiveDataStore = {
  sidebar: {
    leftSidebarCollapsed: flag("sidebar.leftSidebarCollapsed"),
    rightSidebarCollapsed: flag("sidebar.rightSidebarCollapsed", true),
    rightSidebarWidth: pixels("sidebar.rightSidebarWidth", 360),
  },
  queue: {
    /** Null while the user has not chosen. */
    displayMode: new DeviceStoredValue<"beautiful" | "compact" | null>({
      key: "queue.displayMode",
      defaultValue: null,
      isValid: (value) => value === null || value === "beautiful" || value === "compact",
    }),
    /** The user who is still to see the introduction. */
    beautifulIntroPopupPendingForUser: new DeviceStoredValue<string | null>({
      key: "queue.beautifulIntroPopupPendingForUser",
      defaultValue: null,
    }),
    beautifulRecallPlaceholderVariant: new DeviceStoredValue<string>({
      key: "queue.beautifulRecallPlaceholderVariant",
      defaultValue: "current",
    }),
    /** What an earlier version stored, for the upgrade of the queue's background. */
    legacyBeautifulBackgrounds: new DeviceStoredValue<{ light: unknown; dark: unknown } | undefined>({
      key: "queue.legacyBeautifulBackgrounds",
      defaultValue: undefined,
    }),
    beautifulFastWidth: pixels("queue.beautifulFastWidth", 480),
    beautifulFastHeight: pixels("queue.beautifulFastHeight", 640),
    beautifulFastSizeManuallyResized: flag("queue.beautifulFastSizeManuallyResized"),
  },
};

function flag(key: string, defaultValue = false): DeviceStoredValue<boolean> {
  return new DeviceStoredValue({ key, defaultValue, isValid: (value) => typeof value === "boolean" });
}

function pixels(key: string, defaultValue: number): DeviceStoredValue<number> {
  return new DeviceStoredValue({ key, defaultValue, isValid: (value) => typeof value === "number" && value > 0 });
}
