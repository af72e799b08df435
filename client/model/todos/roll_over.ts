import { startOfLearningDay } from "#client/records/learning_days.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { getNextDayStartsAtHour } from "#client/settings/learning_day_settings.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { addDays, daysBetween } from "./calendar_days.ts";
import { monthDayOf, nextOccurrence } from "./recurrence.ts";
import { setTaskDueDate, setTaskRecurrence, setTaskStartDate, taskOfZib } from "./tasks.ts";

/** Opens a finished to-do again on its next days. The last time it stays finished. */
export function rollOverRecurringTodo(knowledgeBaseId: string, zibId: string): Promise<void> {
  return withLock(`rollOverRecurringTodo:${knowledgeBaseId}:${zibId}`, async () => {
    const zib = getZibCollection(knowledgeBaseId).findOne(zibId, { reactive: false });
    if (zib?.getTodoStatus() !== "Finished") return;
    const { dueDate, startDate, recurrence, recurrenceRule: rule } = taskOfZib(zib);
    const base = dueDate?.date ?? startDate?.date;
    if (!base || !rule || rule.count === 1) return;
    // After midnight it is still the evening before: who finishes the day's to-do then must not miss the next one.
    const today = startOfLearningDay(currentTimeMs(), Tracker.nonreactive(getNextDayStartsAtHour));
    const isOverdue = base < today;
    const next = nextOccurrence(rule, base, isOverdue ? today : base);
    if (!next) return;

    const shift = daysBetween(base, next);
    const monthDay = monthDayOf(rule, base);
    const isCutShort = monthDay !== undefined && next.getDate() < monthDay;
    await writeGuarantee(`rollOverRecurringTodo.${zibId}`, async () => {
      if (dueDate) await setTaskDueDate(zib, { ...dueDate, date: addDays(dueDate.date, shift) });
      if (startDate) await setTaskStartDate(zib, { ...startDate, date: addDays(startDate.date, shift) });
      if (rule.count || isCutShort) {
        const count = rule.count && rule.count - 1;
        await setTaskRecurrence(zib, recurrence, { ...rule, count, ...(isCutShort && { monthDay }) });
      }
      await zib.setTodoStatus("Unfinished");
    });
  });
}
