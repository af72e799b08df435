import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { PortalType, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { fieldsOfCopy } from "../moves/duplication.ts";
import { getZibForPowerup } from "../powerups/powerup_zibs.ts";
import { isLineOfItsOwn } from "../removal/abandoned_zibs.ts";
import { addDays, parseDayText, toDayText } from "../todos/calendar_days.ts";
import { createChildZib, createZib } from "../zib/new_zib.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import {
  type CalendarEventInfo,
  calendarEventInfoOf,
  hasEventBegunBefore,
  nextDayOfEvent,
  setCalendarEventDay,
} from "./calendar_events.ts";

const { Calendar } = BuiltInPowerupCode;
const { EndDate, ExcludedDates, Recurrence, RecurrenceRule } = PowerupSlotCodes.Calendar;
const { PORTAL_TYPE, TYPE } = ZibFieldKeys;

/** Makes an event of its own of the days before this one, so that it can change from then on. */
export function keepEventBefore(zib: ZibObject, day: string): Promise<void> {
  return writeGuarantee(`keepEventBefore.${zib._id}`, async () => {
    const past = await copyEvent(zib);
    await past.setPowerupPropertyAsEnum(Calendar, EndDate, toDayText(addDays(parseDayText(day)!, -1)));
  });
}

/** Makes an event of its own of one day of a repeated one, and answers it. The other days stay. */
export function moveOneOfEvent(
  zib: ZibObject,
  day: string,
  movedTo: string,
  times: Partial<CalendarEventInfo>,
): Promise<ZibObject> {
  return writeGuarantee(`moveOneOfEvent.${zib._id}`, async () => {
    const moved = await copyEvent(zib);
    for (const slot of [Recurrence, RecurrenceRule, EndDate, ExcludedDates])
      await moved.setPowerupPropertyAsEnum(Calendar, slot, undefined);
    await setCalendarEventDay(moved, movedTo, times);
    await leaveOutDay(zib, day);
    return moved;
  });
}

export async function leaveOutDay(zib: ZibObject, day: string): Promise<void> {
  const leftOut = (zib.getPowerupProperty(Calendar, ExcludedDates) ?? "").split(",").filter(Boolean);
  await zib.setPowerupPropertyAsEnum(Calendar, ExcludedDates, [...leftOut, day].join(","));
}

/** Whether it stays without this day: it happens on others, too, or one that was part of it shows its notes. */
export async function isMoreThanDay(zib: ZibObject, day: string): Promise<boolean> {
  const dayAfter = toDayText(addDays(parseDayText(day)!, 1));
  return hasEventBegunBefore(zib, day) || nextDayOfEvent(zib, dayAfter)! > day || hasNotesOfPastEvent(zib);
}

async function copyEvent(zib: ZibObject): Promise<ZibObject> {
  const home = (await zib.parentZibAsync()) ?? (await getZibForPowerup(Calendar, zib.owner));
  const fields = fieldsOfCopy(zib);
  const copy = await (home ? createChildZib(home, fields) : createZib(zib.owner, fields));
  if (copy.isTaggedAsDocument()) await copy.setIsDocument(false);
  await showNotesOf(zib, copy);
  return copy;
}

/** They stay below the event that goes on: a copy would have each to-do and each flashcard once more. */
async function showNotesOf(event: ZibObject, copy: ZibObject): Promise<void> {
  const notes = (await event.childrenZibAsync()).filter((line) => isLineOfItsOwn(line) && !line.isEmpty());
  const isPortal = (line: ZibObject) =>
    line.type === ZibType.PORTAL && (line[PORTAL_TYPE] ?? PortalType.PORTAL) === PortalType.PORTAL;
  // Another portal around a portal would come with each further change.
  for (const portal of notes.filter(isPortal)) await createChildZib(copy, fieldsOfCopy(portal));
  const lines = notes.filter((line) => !isPortal(line));
  if (lines.length === 0) return;
  const frame = await createChildZib(copy, { [TYPE]: ZibType.PORTAL, [PORTAL_TYPE]: PortalType.PORTAL });
  await frame.directlyAddZibAsTopLevelChildren(lines);
}

/** Whether an event that was part of this one shows notes that stand below it. */
export async function hasNotesOfPastEvent(zib: ZibObject): Promise<boolean> {
  for (const line of await zib.childrenZibAsync()) {
    for (const portal of await line.directlyIncludedPortalsInAsync()) {
      const event = await portal.parentZibAsync();
      if (event && event !== zib && calendarEventInfoOf(event)) return true;
    }
  }
  return false;
}
