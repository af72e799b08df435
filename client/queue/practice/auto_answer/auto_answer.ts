import { getStartOfDay } from "#client/cards/learning_days.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { queueSettings } from "../../queue_settings.ts";

const APRIL = 3;

/** By learning days: who practises past midnight is not surprised too early. */
export function isDayOfRabbit(now = currentTimeMs()): boolean {
  const day = getStartOfDay(now);
  return day.getMonth() === APRIL && day.getDate() === 1;
}

/** The bot types the answers. Reactive. */
export const isAutoAnswering = (): boolean => queueSettings.aprilFoolsAutoTypeAnswer.get() && isDayOfRabbit();
