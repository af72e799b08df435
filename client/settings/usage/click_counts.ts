import { Tracker } from "#client/runtime/signals/tracker.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { Env } from "#libs/shared/env.ts";
import { getDeviceId } from "../account/device_id.ts";
import { createNestedSetting, NOT_FOR_UNDO } from "../setting_definition.ts";

/** By the name of the control. */
type ClickCounts = Record<string, number>;

/** Each has an entry for each day and device. */
export const actionsClickedNested = clickSetting("actionsClickedNested");
const actionsClickedNestedMobile = clickSetting("actionsClickedNestedMobile");

const KEPT_MS = 30 * ONE_DAY_MS;

/** With the value "true", clicks on an element and on all that is in it are not counted. */
const CLICK_HEATMAP_IGNORE_ATTRIBUTE = "data-ignore-actions-click-heatmap";

/** A handler that counts the click on the named control and then does what the given one does. */
export function trackClick<Args extends unknown[], Result>(
  category: string,
  componentName: string,
  label: string,
  handler: (...args: Args) => Result,
): (...args: Args) => Result {
  return (...args) => {
    const clicked = (args[0] as { target?: Partial<Element> } | undefined)?.target;
    if (!clicked?.closest?.(`[${CLICK_HEATMAP_IGNORE_ATTRIBUTE}="true"]`)) {
      countClick([category, componentName, label].join("|")).catch((error) =>
        console.error("Failed to count a click", error),
      );
    }
    return handler(...args);
  };
}

async function countClick(control: string): Promise<void> {
  const setting = Env.mobile.isPhoneOrTablet ? actionsClickedNestedMobile : actionsClickedNested;
  const dayOf = (time: number) => new Date(time).toISOString().slice(0, 10);
  const now = currentTimeMs();
  const countOne = (counts?: ClickCounts) => inNormalForm([...Object.entries(counts ?? {}), [control, 1]]);
  // With each click all of them are written.
  const options = { ...NOT_FOR_UNDO, emptyBefore: dayOf(now - KEPT_MS) };
  await setting.setNested(`${dayOf(now)}~${await getDeviceId()}`, countOne, options);
}

/** Earlier versions put the character 0 between the parts of a name, and a backend stores no key that has it. */
export async function repairNestedActionCounters(): Promise<void> {
  await actionsClickedNested.getCollection().waitUntilReactiveStoreLoaded();
  for (const setting of [actionsClickedNested, actionsClickedNestedMobile]) {
    for (const [subKey, { v }] of Object.entries(Tracker.nonreactive(() => setting.getNestedDict()) ?? {})) {
      if (!Object.keys(v ?? {}).some((key) => key.includes("\0"))) continue;
      await setting.setNested(subKey, (counts) => inNormalForm(Object.entries(counts ?? {})), NOT_FOR_UNDO);
    }
  }
}

function inNormalForm(counts: [control: string, count: number][]): ClickCounts {
  const sums = new Map<string, number>();
  for (const [control, count] of counts) {
    const key = control.replaceAll("\0", "|");
    sums.set(key, (sums.get(key) ?? 0) + count);
  }
  return Object.fromEntries(sums);
}

function clickSetting(key: string) {
  return createNestedSetting<ClickCounts>({ key, syncType: SettingSyncType.Sync });
}
