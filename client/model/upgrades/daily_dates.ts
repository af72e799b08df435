import { dayOfTitle } from "#client/model/daily/day_title.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { getDateFormatFromDb } from "#client/settings/date_format.ts";
import { getZibForPowerup } from "../powerups/powerup_zibs.ts";
import { toDayText } from "../todos/calendar_days.ts";
import { recomputeDerivedFieldsOfZib } from "../zib/derived_fields.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { forEachZibWithPowerup } from "./stored_documents.ts";
import type { UpgradeAction } from "./upgrade_step.ts";

const { DailyDocument } = BuiltInPowerupCode;
const { Date: DATE, Timestamp } = PowerupSlotCodes.DailyDocument;

/** Daily documents were once known by their titles, and later by a moment of their day. */
export const dailyDocTimestamp: UpgradeAction = async (context) => {
  const format = await getDateFormatFromDb();
  await forEachZibWithPowerup(context, "dailyDocTimestamp", DailyDocument, async (zib) => {
    if (zib.getPowerupProperty(DailyDocument, DATE)) return;
    const day = dayOfTitle(zib.getKeyAsString().trim(), format) ?? dayOfTimestamp(zib);
    // Two documents of one day become one. So the last resort is the day on which this one was made, never today.
    await zib.setPowerupPropertyAsEnum(
      DailyDocument,
      DATE,
      toDayText(day ?? new Date(zib.createdAt ?? currentTimeMs())),
    );
  });
};

/** By these keys the document of a day is found. */
export const ensureDatePowerupInstancesHaveSingletonKeys: UpgradeAction = async (context) => {
  await getZibForPowerup(DailyDocument, context.knowledgeBaseId);
  const step = "ensureDatePowerupInstancesHaveSingletonKeys";
  await forEachZibWithPowerup(context, step, DailyDocument, recomputeDerivedFieldsOfZib);
};

/** Whole seconds. */
function dayOfTimestamp(zib: ZibObject): Date | undefined {
  const seconds = Number.parseInt(zib.getPowerupProperty(DailyDocument, Timestamp) ?? "", 10);
  return Number.isNaN(seconds) ? undefined : new Date(seconds * 1000);
}
