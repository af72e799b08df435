import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { startOfLearningDay } from "#client/records/learning_days.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { getNextDayStartsAtHour } from "#client/settings/learning_day_settings.ts";
import { undoHistory } from "../undo/undo_history.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { addDays, daysBetween } from "./calendar_days.ts";
import { monthDayOf, nextOccurrence } from "./recurrence.ts";
import { setTaskDueDate, setTaskRecurrence, setTaskStartDate, taskOfZib } from "./tasks.ts";
import type { Tick } from "./todo_status.ts";

const { Todo } = BuiltInPowerupCode;
const { DueDate, Recurrence, RecurrenceRule, StartDate } = PowerupSlotCodes.Todo;
const slots = [DueDate, StartDate, Recurrence, RecurrenceRule];

const inTurn = (knowledgeBaseId: string, zibId: string, run: () => Promise<void>) =>
  withLock(`rollOverRecurringTodo:${knowledgeBaseId}:${zibId}`, run);

/**
 * Opens a finished to-do again on its next days. The last time it stays finished. Nobody has done this, so it is no step for undo, nor
 * a part of one that is made in the same moment.
 */
export function rollOverRecurringTodo(knowledgeBaseId: string, zibId: string, tick?: Tick): Promise<void> {
  return inTurn(knowledgeBaseId, zibId, async () => {
    const zib = getZibCollection(knowledgeBaseId).findOne(zibId, { reactive: false });
    if (zib?.getTodoStatus() !== "Finished") return;
    const { dueDate, startDate, recurrence, recurrenceRule: rule } = taskOfZib(zib);
    const base = dueDate?.date ?? startDate?.date;
    if (!base || !rule || rule.count === 1) return;
    // After midnight it is still the evening before: who finishes the day's to-do then must not miss the next one.
    const today = startOfLearningDay(
      currentTimeMs(),
      Tracker.nonreactive(() => getNextDayStartsAtHour(knowledgeBaseId)),
    );
    const isOverdue = base < today;
    const next = nextOccurrence(rule, base, isOverdue ? today : base);
    if (!next) return;

    const shift = daysBetween(base, next);
    const monthDay = monthDayOf(rule, base);
    const isCutShort = monthDay !== undefined && next.getDate() < monthDay;
    const before = slots.map((slot) => zib.getPowerupProperty(Todo, slot));
    await undoHistory.apart(`rollOverRecurringTodo.${zibId}`, async () => {
      // It waited for such a step, which may have opened the to-do.
      if (zib.getTodoStatus() !== "Finished") return;
      if (dueDate) await setTaskDueDate(zib, { ...dueDate, date: addDays(dueDate.date, shift) });
      if (startDate) await setTaskStartDate(zib, { ...startDate, date: addDays(startDate.date, shift) });
      if (rule.count || isCutShort) {
        const count = rule.count && rule.count - 1;
        await setTaskRecurrence(zib, recurrence, { ...rule, count, ...(isCutShort && { monthDay }) });
      }
      await zib.setTodoStatus("Unfinished");
    });
    if (!tick) return;
    const changes = slots.map((slot, i) => [slot, { from: before[i], to: zib.getPowerupProperty(Todo, slot) }]);
    tick.moved = Object.fromEntries(changes);
  });
}

/** The tick was taken back. Days that somebody has chosen since then stay. */
export function takeBackRollOver(knowledgeBaseId: string, zibId: string, tick: Tick): Promise<void> {
  return inTurn(knowledgeBaseId, zibId, async () => {
    const zib = getZibCollection(knowledgeBaseId).findOne(zibId, { reactive: false });
    const moved = Object.entries(tick.moved ?? {});
    tick.moved = undefined;
    if (!zib) return;
    await undoHistory.apart(`takeBackRollOver.${zibId}`, async () => {
      for (const [slot, { from, to }] of moved) {
        if (from !== to && zib.getPowerupProperty(Todo, slot) === to)
          await zib.setPowerupPropertyAsEnum(Todo, slot, from);
      }
    });
  });
}
