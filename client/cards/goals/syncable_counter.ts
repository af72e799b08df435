import { getDeviceId } from "#client/settings/account/device_id.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { type NestedSettingDefinition, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { getDateBucket } from "../learning_days.ts";
import { makeNestedCounterKey } from "./day_keys.ts";

/** A daily counter that several devices may raise at once: each has its own entry, and a day is the sum of them. */
export class SyncableCounter {
  constructor(
    private readonly setting: NestedSettingDefinition<number>,
    private readonly owner?: string,
  ) {}

  /** Resolves when the count is written. */
  async increment(delta: number): Promise<void> {
    if (delta === 0) return;
    const key = makeNestedCounterKey(getDateBucket(undefined, this.owner), await getDeviceId());
    const options = { owner: this.owner, ...NOT_FOR_UNDO };
    await this.setting.setNested(key, (count) => (count ?? 0) + delta, options);
  }

  /** Reactive, like `getForBucket`. */
  getForToday(): number {
    return this.getForBucket(getDateBucket(undefined, this.owner));
  }

  getForBucket(dateBucket: string): number {
    return this.getByDevice(dateBucket).reduce((sum, [, count]) => sum + count, 0);
  }

  getByDevice(dateBucket: string): [deviceId: string, count: number][] {
    const prefix = makeNestedCounterKey(dateBucket, "");
    return Object.entries(this.setting.getNestedDictFrom(prefix, { owner: this.owner }) ?? {})
      .filter(([, entry]) => entry.v)
      .map(([key, entry]) => [key.slice(prefix.length), entry.v]);
  }
}

/** The points that the signed-in user has earned by learning, in all knowledge bases. */
export const getUserPracticeCounter = () => new SyncableCounter(coreUserSettings.learningXPByDevice);
