import { isConcealedZib } from "#client/editor/note_views/note_texts.ts";
import { doesEventRemind } from "#client/model/daily/event_reminders.ts";
import { loadReferencedZibs } from "#client/model/rich_text/plain_text.ts";
import { idsWithReminders, momentsToRemind } from "#client/model/todos/todo_reminders.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { ONE_HOUR_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

/** Dates may change at any time, and a computer that slept has missed its timers. */
const LOOKS_EVERY_MS = 20_000;

/** One window does it for all that show the same notes. When that closes, the next one goes on. */
export function remindOfTodos(): void {
  const owner = currentKnowledgeBaseId();
  void navigator.locks.request(`todoReminders.${owner}`, async () => {
    for (;;) {
      await remind(owner).catch((error) => console.error("Nobody was reminded of a to-do", error));
      await sleep(LOOKS_EVERY_MS);
    }
  });
}

/** What fell due while nothing ran comes now. */
async function remind(owner: string): Promise<void> {
  const key = `todosRemindedUntil.${owner}`;
  const now = currentTimeMs();
  const last = Number(readLocalStorage(key) ?? now);
  const zibs = await getZibCollection(owner).findManyAsync(await idsWithReminders());
  for (const zib of zibs) {
    if (momentsToRemind(zib).some((moment) => moment > last && moment <= now)) await show(zib, translate("To-do"));
  }
  const eventIds = await (await getTinyGraphAsync(owner)).getZibIdsTaggedWithPowerupAsync(BuiltInPowerupCode.Calendar);
  // Nobody can go to what was held yesterday.
  const since = Math.max(last, now - ONE_HOUR_MS);
  for (const event of await getZibCollection(owner).findManyAsync(eventIds)) {
    if (doesEventRemind(event, since, now)) await show(event, translate("Event"));
  }
  localStorageIfAny()?.setItem(key, String(now));
}

async function show(zib: ZibObject, kind: string): Promise<void> {
  // It names notes that nobody may have looked at yet.
  await loadReferencedZibs(zib.key, zib.owner);
  // Others may see the screen, and the system keeps what it has shown.
  const text = isConcealedZib(zib) ? "" : zib.getKeyAsString().trim();
  const notification = new Notification(text || kind, { body: kind, tag: zib._id });
  notification.onclick = () => {
    window.focus();
    void zib.goToZib();
  };
}
