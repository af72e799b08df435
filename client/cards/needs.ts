import type { SchedulerConfig } from "#client/records/scheduler_fields.ts";
import { service } from "#libs/shared/service.ts";
import type { NextDate, ScheduleRequest } from "./scheduling/schedule_request.ts";

/** Schedulers that plugins bring. Nothing when the plugin is not there: then the built-in one stands in. */
export const pluginSchedulers = service<{
  getNextSpacingInfo(
    request: ScheduleRequest & { scheduler: SchedulerConfig; cardId: string; zibId: string },
  ): Promise<NextDate | undefined>;
}>("pluginSchedulers", { getNextSpacingInfo: async () => undefined });

/** The sidebar's count of due cards, which changes with each card and is counted anew now and then. */
export const queueCount = service<{ changeBy(delta: number): void }>("queueCount", { changeBy() {} });
