import {
  BuiltInPowerupCode,
  builtInPowerupNames,
  builtInPowerupOptions,
  PowerupSlotCodes,
} from "#client/records/builtin_powerups.ts";
import { startOfLearningDay } from "#client/records/learning_days.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { getDateFormatFromDb } from "#client/settings/date_format.ts";
import { getNextDayStartsAtHour } from "#client/settings/learning_day_settings.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { getZibForPowerup } from "../powerups/powerup_zibs.ts";
import { type PowerupDefinition, powerupSlotStoreKey } from "../powerups/registry.ts";
import { equals } from "../rich_text/tidying.ts";
import { parseDayText, toDayText } from "../todos/calendar_days.ts";
import { singletonKey } from "../zib/derived_fields.ts";
import { createChildZib } from "../zib/new_zib.ts";
import { findZibsBySingletonKey } from "../zib/zib_by_key.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { reactOnNewDay } from "./day_clock.ts";

/**
 * The page of a calendar day. All of them stand below the Zib of their powerup, the newest first. Two windows or devices
 * may each make one for a day: whoever asks for that day next keeps the older one and merges the other into it.
 */

const { DailyDocument } = BuiltInPowerupCode;
const { Date: DATE } = PowerupSlotCodes.DailyDocument;
const { APPLIED_POWERUPS, KEY, POWERUP_SLOTS, SINGLETON_KEY } = ZibFieldKeys;

export function getTodaysDocument(knowledgeBaseId = currentKnowledgeBaseId()): Promise<ZibObject | undefined> {
  return getOrCreateDailyDocument(today(), knowledgeBaseId);
}

export function isTodaysDocument(zib: ZibObject): boolean {
  return dayOfDailyDocument(zib) === toDayText(today());
}

/** As a local midnight. It lasts until the hour at which the user's days begin. Who shows it is told then. */
export function today(knowledgeBaseId = currentKnowledgeBaseId()): Date {
  reactOnNewDay();
  const hour = Tracker.nonreactive(() => getNextDayStartsAtHour(knowledgeBaseId));
  return startOfLearningDay(currentTimeMs(), hour);
}

/** Nothing only when the log tells why. */
export async function getOrCreateDailyDocument(
  date: Date,
  owner = currentKnowledgeBaseId(),
): Promise<ZibObject | undefined> {
  const day = toDayText(date);
  const { dayTitle } = await import("./day_title.ts");
  const title = dayTitle(date, await getDateFormatFromDb());
  return withLock(`dailyDocument:${owner}:${day}`, async () => {
    const [oldest, ...others] = await findZibsBySingletonKey(owner, singletonKey(DailyDocument, day));
    const isRenamed = ({ key }: ZibObject) => !equals(key, [title]);
    const renamed = others.find(isRenamed);
    // Nobody has done this, so nobody takes it back.
    const merge = async () => {
      if (renamed && !isRenamed(oldest!)) await oldest!.update({ [KEY]: renamed.key });
      await oldest!.mergeAll(others, { askAboutValues: false });
    };
    if (others.length > 0) await writeGuarantee("mergeDailyDocuments", { pauseUndoRedo: true }, merge);
    return oldest ?? createDailyDocument(day, title, owner);
  });
}

/** The day of a daily document, such as "2026-03-09". */
export function dayOfDailyDocument(zib: ZibObject): string | undefined {
  return zib.getPowerupProperty(DailyDocument, DATE);
}

/** To be registered with the other powerups: sorting puts daily documents in order of their days, the newest first. */
export const dailyDocumentPowerup = (): PowerupDefinition => ({
  ...builtInPowerupOptions.get(DailyDocument),
  POWERUP_CODE: DailyDocument,
  POWERUP_NAME: translate(builtInPowerupNames.get(DailyDocument)!),
  POWERUP_SLOTS: {},
  overrideSortingKey: (zib: ZibObject) => -(parseDayText(dayOfDailyDocument(zib))?.getTime() ?? 0),
});

async function createDailyDocument(day: string, title: string, owner: string): Promise<ZibObject | undefined> {
  const parent = await getZibForPowerup(DailyDocument, owner);
  if (!parent) return undefined;
  const position = await placeForDay(parent, day);
  // The user has only opened a day: there is nothing to take back.
  return writeGuarantee("createDailyDocument", { pauseUndoRedo: true }, async () => {
    // Found by its day from its first moment on, so that no second one is made.
    const document = await createChildZib(
      parent,
      {
        [KEY]: [title],
        [SINGLETON_KEY]: singletonKey(DailyDocument, day),
        [APPLIED_POWERUPS]: { [DailyDocument]: { v: true } },
        [POWERUP_SLOTS]: { [powerupSlotStoreKey(DailyDocument, DATE)]: { v: { v: [day], s: day } } },
      },
      position,
    );
    await document.setIsDocument(true, { preventSettingTemporaryForceMakeZibEditable: true });
    return document;
  });
}

/** Before the first older day. */
async function placeForDay(parent: ZibObject, day: string): Promise<number> {
  const isOlder = (zib: ZibObject | undefined) => !!zib && (dayOfDailyDocument(zib) ?? day) < day;
  const [first] = parent.childrenZibNumberIds();
  if (isOlder(await getZibCollection(parent.owner).findOneFromNumberIdAsync(first))) return 0;
  const index = (await parent.childrenZibAsync()).findIndex(isOlder);
  return index < 0 ? Number.POSITIVE_INFINITY : index;
}
