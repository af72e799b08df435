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
import { calendarEventInfoOf } from "./calendar_events.ts";

const { Calendar } = BuiltInPowerupCode;
const { EndDate } = PowerupSlotCodes.Calendar;
const { PORTAL_TYPE, TYPE } = ZibFieldKeys;

/** Makes an event of its own of the days before this one, so that it can change from then on. */
export function keepEventBefore(zib: ZibObject, day: string): Promise<void> {
  return writeGuarantee(`keepEventBefore.${zib._id}`, async () => {
    const home = (await zib.parentZibAsync()) ?? (await getZibForPowerup(Calendar, zib.owner));
    const fields = fieldsOfCopy(zib);
    const past = await (home ? createChildZib(home, fields) : createZib(zib.owner, fields));
    if (past.isTaggedAsDocument()) await past.setIsDocument(false);
    await past.setPowerupPropertyAsEnum(Calendar, EndDate, toDayText(addDays(parseDayText(day)!, -1)));
    await showNotesOf(zib, past);
  });
}

/** They stay below the event that goes on: a copy would have each to-do and each flashcard once more. */
async function showNotesOf(event: ZibObject, past: ZibObject): Promise<void> {
  const notes = (await event.childrenZibAsync()).filter((line) => isLineOfItsOwn(line) && !line.isEmpty());
  const isPortal = (line: ZibObject) =>
    line.type === ZibType.PORTAL && (line[PORTAL_TYPE] ?? PortalType.PORTAL) === PortalType.PORTAL;
  // Another portal around a portal would come with each further change.
  for (const portal of notes.filter(isPortal)) await createChildZib(past, fieldsOfCopy(portal));
  const lines = notes.filter((line) => !isPortal(line));
  if (lines.length === 0) return;
  const frame = await createChildZib(past, { [TYPE]: ZibType.PORTAL, [PORTAL_TYPE]: PortalType.PORTAL });
  await frame.directlyAddZibAsTopLevelChildren(lines);
}

/** Whether an event of the past shows notes that stand below this one. */
export async function hasNotesOfPastEvent(zib: ZibObject): Promise<boolean> {
  for (const line of await zib.childrenZibAsync()) {
    for (const portal of await line.directlyIncludedPortalsInAsync()) {
      const event = await portal.parentZibAsync();
      if (event && event !== zib && calendarEventInfoOf(event)) return true;
    }
  }
  return false;
}
