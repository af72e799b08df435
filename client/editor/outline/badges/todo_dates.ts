import { addTaskFromTodoQuickEntry, findTodoQuickEntry } from "#client/model/todos/quick_entry.ts";
import type { TaskFields } from "#client/model/todos/tasks.ts";
import { translate } from "#client/runtime/translate.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { findZib } from "../notes/zib_notes.ts";
import type { OutlineOnScreen } from "../outlines_on_screen.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import { CaretBadge } from "./caret_badge.ts";
import { describeTaskDates } from "./task_dates.ts";

const REST_MS = 500;

/** What the end of a to-do's text says about when it is to be done. A click has the to-do take that over. */
export class TodoDates extends CaretBadge<TaskFields> {
  constructor(outline: OutlineOnScreen) {
    super(outline, REST_MS);
    this.element.classList.add("outline-todo-dates");
    this.element.title = translate("Set as the date of this to-do");
  }

  protected read({ portalId, zibId }: EditorTreeNode): TaskFields | undefined {
    const { notes, texts } = this.outline.controller;
    if (!UserDataStore.enableTodoPage.getNonReactive() || !notes.exists(zibId)) return undefined;
    if (notes.look(zibId, portalId).todo !== "open") return undefined;
    const { key, value } = texts.textOf(zibId);
    return value ? undefined : findTodoQuickEntry(key)?.fields;
  }

  protected draw(fields: TaskFields): void {
    this.element.textContent = describeTaskDates(fields);
  }
}

/** Out of the text of the line, into what the to-do holds. */
export async function takeTodoDates(
  outline: HierarchyEditorTreeController,
  { zibId }: EditorTreeNode,
  badge?: HTMLElement,
): Promise<void> {
  const { texts, writes } = outline;
  badge?.remove();
  texts.endTyping();
  await writes.add("addTaskFromTodoQuickEntry", async () => {
    const zib = findZib(outline, zibId);
    if (zib) await addTaskFromTodoQuickEntry(zib);
  });
}
