/*
 * Draws one to-do as a row: a checkbox that toggles its status, a title that opens it, and marks
 * for priority, recurrence and date. The values are read reactively from the zib itself, so a row
 * follows changes without its list passing anything new. The list only hears of a tick through
 * onToggled, just before the status changes.
 */
import type { ReactElement } from "react";
import { TaskPriorityMark } from "#client/calendar/task_priority.tsx";
import { today } from "#client/model/daily/daily_documents.ts";
import { formatWallTime, parseDayText } from "#client/model/todos/calendar_days.ts";
import { todoEntryOf } from "#client/model/todos/todo_views.ts";
import { titleOrUntitledAsyncReactive } from "#client/model/zib/title_with_references.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { dayNear } from "#client/ui/display/time_words.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useToday } from "#client/ui/hooks/use_today.ts";
import { RefreshIcon } from "#client/ui/icons/icons.ts";

/** Of one whose text fits into a line, in pixels. */
export const TODO_ROW_HEIGHT = 36;

interface TodoRowProps {
  zib: ZibObject;
  onToggled?(zibId: string): void;
}

/** Its text leads to the line. */
export function TodoRow({ zib, onToggled }: TodoRowProps): ReactElement {
  const now = useReactive(today, [], "today");
  // Dates with a time are named relative to this day, those without one relative to now. The !
  // needs useToday to give a text that parseDayText can read.
  const calendarDay = parseDayText(useToday())!;
  // In another time zone its day has another midnight, and today is told anew.
  const { task, isCompleted } = useReactive(() => todoEntryOf(zib), [zib, now], "TodoRow");
  const title = useReactive(() => titleOrUntitledAsyncReactive(zib.reactOnUpdates() ?? zib), [zib], "titleOfTodo");
  // The due date wins: a to-do that starts on Monday and is due on Friday shows Friday.
  const when = task.dueDate ?? task.startDate;
  // A start date that has passed makes nothing late, and neither does a due date equal to now.
  const isLate = !isCompleted && !!task.dueDate && task.dueDate.date < now;
  return (
    <div className="flex min-h-9 items-center gap-2.5 rounded-sm px-2 py-1 text-ui hover:zq-clr-background-secondary">
      <Checkbox
        aria-label={title}
        checked={isCompleted}
        onChange={() => {
          // This has to come before the toggle: the list can then still keep the entry as it was,
          // and the row doesn't vanish under the pointer.
          onToggled?.(zib._id);
          // In this moment others that repeat may get their next days, which is no step for undo.
          void writeGuarantee("tickTodo", { isUserEdit: true }, () => zib.toggleTodoStatus());
        }}
      />
      <button
        type="button"
        data-row
        className={`line-clamp-2 min-w-0 flex-1 text-start text-base [overflow-wrap:anywhere] focus-visible:-outline-offset-2 ${isCompleted ? "line-through zq-clr-content-tertiary" : ""}`}
        onClick={({ ctrlKey, metaKey, shiftKey }) =>
          void zib.goToZib({ openInNewTab: ctrlKey || metaKey, openInNewPane: shiftKey })
        }
      >
        {title}
      </button>
      {task.priority && !isCompleted && <TaskPriorityMark priority={task.priority} />}
      {task.recurrence !== "None" && <RefreshIcon size={14} className="zq-clr-content-tertiary" />}
      {when && (
        <span className={`shrink-0 text-sm ${isLate ? "zq-clr-content-danger" : "zq-clr-content-tertiary"}`}>
          {dayNear(when.date, when.time ? calendarDay : now)}
          {when.time && `, ${formatWallTime(when.time)}`}
        </span>
      )}
    </div>
  );
}
