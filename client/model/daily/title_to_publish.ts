import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { parseDayText } from "../todos/calendar_days.ts";
import { nameToPublish } from "../zib/shared_text.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { calendarEventInfoOf } from "./calendar_events.ts";

const { Lecture } = BuiltInPowerupCode;

/**
 * What others see a document called. The lectures of a weekly class often have its name alone, and a class takes each name once:
 * their day tells them apart.
 */
export async function titleToPublish(document: ZibObject): Promise<string> {
  const title = nameToPublish(document).trim() || translate("Untitled document");
  const day = document.hasPowerup(Lecture) ? parseDayText(calendarEventInfoOf(document)?.startDate) : undefined;
  if (!day) return title;
  const beside = (await (await document.parentZibAsync())?.childrenZibAsync()) ?? [];
  const isCalledSo = (other: ZibObject) =>
    other !== document && other.hasPowerup(Lecture) && other.getKeyAsString() === document.getKeyAsString();
  if (!beside.some(isCalledSo)) return title;
  return `${title}, ${day.toLocaleDateString(getInterfaceLocale(), { month: "short", day: "numeric" })}`;
}
