/*
 * Stores a readable name for the current device under its id, and turns stored ids back into
 * labels. The name is saved untranslated; only the two fallback labels go through translation.
 */
import { translate } from "#client/runtime/translate.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { getDeviceId } from "#client/settings/account/device_id.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { Env } from "#libs/shared/env.ts";

/** Counts are kept by device. Lists of them show under which name the user knows it. */
export async function recordDeviceNameForGoals(): Promise<void> {
  const deviceId = await getDeviceId();
  const name = deviceName();
  const now = currentTimeMs();
  // An unchanged name seen less than a day ago keeps its entry as it is, so `lastSeen` can lag by
  // almost a day. A new name replaces it at once.
  await coreUserSettings.deviceInfoNested.setNested(
    deviceId,
    (known) => (known?.name === name && now - known.lastSeen < ONE_DAY_MS ? known : { name, lastSeen: now }),
    NOT_FOR_UNDO,
  );
}

/** Reactive. Counts from before there were devices stand under "legacy". */
export function getDeviceLabel(deviceId: string): string {
  if (deviceId === "legacy") return translate("All devices");
  return coreUserSettings.deviceInfoNested.getNested(deviceId)?.name ?? translate("Unknown device");
}

/**
 * The first matching system decides, and whatever matches none becomes "Web Browser".
 */
function deviceName(): string {
  const { mobile, os } = Env;
  if (os.isIos) return `${mobile.isIpad ? "iPad" : "iPhone"} Browser`;
  if (os.isAndroid) return "Android Browser";
  if (os.isMac) return "Mac App";
  if (os.isWindows) return "Windows App";
  return os.isLinux ? "Linux App" : "Web Browser";
}
