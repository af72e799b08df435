import { type ReactElement, useState } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { MeasuredRows } from "#client/ui/display/measured_rows.tsx";
import { moveBetweenRows } from "#client/ui/focus/row_keys.ts";
import { PinButton } from "./pin_button.tsx";
import { type ListedTodo, useTodos } from "./todo_lists.ts";
import { TODO_ROW_HEIGHT, TodoRow } from "./todo_row.tsx";

/** What is still to be done in the document, for those who want it above the lines. */
export function PinnedDocumentTodos({ document }: { document: ZibObject }): ReactElement | null {
  // One that repeats is open again a second later. If it went meanwhile, the others would move up and down below the pointer.
  const [staying, setStaying] = useState<ReadonlySet<string>>(new Set());
  const isShown = ({ isCompleted, zib }: ListedTodo) => !isCompleted || staying.has(zib._id);
  const entries = useTodos()?.filter((todo) => todo.document === document && isShown(todo)) ?? [];
  if (entries.length === 0) return null;
  return (
    <section
      aria-label={translate("To-dos")}
      className="group/heading max-w-[802px] rounded-md border px-2 py-1.5"
      onKeyDown={moveBetweenRows}
    >
      <div className="flex items-center justify-between px-2 font-semibold text-sm zq-clr-content-tertiary">
        {translate("To-dos")}
        <PinButton document={document} />
      </div>
      <div className="max-h-60 overflow-y-auto">
        <MeasuredRows
          count={entries.length}
          usualHeight={TODO_ROW_HEIGHT}
          renderRow={(index) => {
            const { task, zib } = entries[index];
            const stay = (zibId: string) => setStaying((ids) => new Set(ids).add(zibId));
            return <TodoRow key={zib._id} zib={zib} onToggled={task.recurrence === "None" ? undefined : stay} />;
          }}
        />
      </div>
    </section>
  );
}
