import {
  findExistingZibForPowerup,
  getCachedZibForPowerup,
  getZibForPowerup,
} from "#client/model/powerups/powerup_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { memoizeAsyncOnce } from "#client/runtime/waiting/memoize_async_once.ts";
import { DeviceStoredValue } from "#client/settings/device_stored_value.ts";

const { CustomCSS } = BuiltInPowerupCode;

/** For somebody who no longer finds their way through their own styles. */
const areOff = new DeviceStoredValue<boolean>({ key: "customCssIsOff", defaultValue: false });

export const hasCustomStyles = (): boolean => getCachedZibForPowerup(CustomCSS) !== undefined;
export const areCustomStylesOn = (): boolean => !areOff.get();

export function toggleCustomStyles(): void {
  areOff.set(!areOff.get());
}

/** Each line on the page "Custom CSS" is a style sheet, until it is ticked off. Few people have that page. */
export async function showCustomStyles(): Promise<void> {
  if (await findExistingZibForPowerup(CustomCSS)) await followPage();
}

export async function openCustomStyles(): Promise<void> {
  const page = await getZibForPowerup(CustomCSS);
  await followPage();
  await page?.zoomIntoZib();
}

const followPage = memoizeAsyncOnce(async () => {
  const { makeStylePlace } = await import("#client/plugins/host/plugin_styles.ts");
  const show = makeStylePlace();
  Tracker.autorun(() => show(areOff.get() ? [] : readStyles()), "customCss");
});

function readStyles(): string[] {
  const lines = getCachedZibForPowerup(CustomCSS)?.childrenZibAsyncReactive() ?? [];
  return lines.filter((line) => line.getTodoStatus() !== "Finished").map((line) => line.getKeyAsString());
}
