/*
 * Wraps what the page asks of the device: which keyboard is in use, which buttons lie above it,
 * the push token and vibration.
 */
import { useEffect } from "react";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { studyReminders } from "#client/settings/study_reminders.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { phoneShell } from "./shell.ts";

export type AndroidKeyboardType = "gboard" | "samsung" | "swift";

/**
 * The first match wins, so the order counts for an id that fits several patterns.
 */
const keyboards: readonly [AndroidKeyboardType, RegExp][] = [
  ["samsung", /samsung|com\.sec\.android\.inputmethod/],
  ["gboard", /com\.google\.android\.inputmethod\.latin/],
  ["swift", /com\.touchtype\.swiftkey/],
];

/** Keyboards tell the page of what is typed in different ways. */
export async function getKeyboardType(): Promise<AndroidKeyboardType | undefined> {
  const id = await phoneShell().getKeyboardPackageId();
  return id ? keyboards.find(([, pattern]) => pattern.test(id))?.[0] : undefined;
}

/** Null hides the phone's own buttons, none at all brings the usual ones back. */
export function useNativeToolbarItems(items: readonly string[] | null, onAction?: (item: string) => void): void {
  // The items are compared by reference, so a caller should keep the same array between renders. A
  // new one resets the toolbar and sets it again.
  useEffect(() => {
    const { toolbar } = phoneShell();
    if (!items) toolbar.hideAllItems();
    else if (items.length === 0) toolbar.reset();
    else toolbar.setItems(items);
    return () => toolbar.reset();
  }, [items]);
  // An effect of its own, so that a new handler doesn't reset the buttons.
  useEffect(() => (onAction ? phoneShell().toolbar.listenToAction(onAction) : undefined), [onAction]);
}

const DEVICE_TOKEN_KEY = "notifications:device_token";

/** From now on the account's reminders don't reach this phone. */
export async function forgetDevicePushToken(): Promise<void> {
  const { preferences } = phoneShell();
  const token = await preferences.get(DEVICE_TOKEN_KEY);
  if (!token) return;
  await preferences.remove(DEVICE_TOKEN_KEY);
  // The lists are filtered only once they have loaded, as the token has to be taken out of the
  // account's real values.
  await UserDataStoreUtils.waitUntilLoaded();
  for (const tokens of Object.values(studyReminders.pushTokens))
    await tokens.set((known) => known.filter((each) => each !== token), NOT_FOR_UNDO);
}

export const vibrateLight = (): void => vibrate(10);
/**
 * In milliseconds: 15 on, 30 off, 15 on.
 */
export const vibrateSuccess = (): void => vibrate([15, 30, 15]);

function vibrate(pattern: VibratePattern): void {
  try {
    navigator.vibrate?.(pattern);
  } catch {
    // Nobody misses it.
  }
}
