import { memoizeAsyncOnce } from "#client/runtime/waiting/memoize_async_once.ts";
import { coreUserSettings } from "../core_user_settings.ts";

/**
 * Names this device in what it writes beside other devices. Two windows may both make one at the very first start: each
 * keeps its own until it loads again, the later one stays.
 */
export const getDeviceId = memoizeAsyncOnce(async () => {
  const { deviceId } = coreUserSettings;
  const stored = await deviceId.getFromDb();
  if (stored) return stored;
  const made = String(Math.random()).slice("0.".length);
  await deviceId.set(made);
  return made;
});
