import { addTaskFromTodoQuickEntry, findTodoQuickEntry } from "#client/model/todos/quick_entry.ts";
import type { TaskFields } from "#client/model/todos/tasks.ts";
import { translate } from "#client/runtime/translate.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { findZib } from "../../commands/command_lookup.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import type { OutlineView } from "../view/outline_view.ts";
import { describeTaskDates } from "./task_dates.ts";

const REST_MS = 500;

/** At a to-do with the caret, what the end of its text says about when it is to be done. A click has the to-do take that over. */
export class TodoDates {
  private readonly element = document.createElement("span");
  private node: EditorTreeNode | undefined;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly view: OutlineView,
    private readonly outline: HierarchyEditorTreeController,
  ) {
    this.element.className = "outline-todo-dates";
    this.element.title = translate("Set as the date of this to-do");
  }

  /** The caret has come into this line, or its text has changed. */
  follow(node: EditorTreeNode | undefined): void {
    clearTimeout(this.timer);
    if (node !== this.node) this.element.remove();
    this.node = node;
    if (node && node.depth > 0) this.timer = setTimeout(() => this.update(node), REST_MS);
  }

  private update(node: EditorTreeNode): void {
    const fields = this.findIn(node);
    if (fields) {
      this.element.textContent = describeTaskDates(fields);
      this.view.lineOf(node)?.row.append(this.element);
    } else this.element.remove();
  }

  private findIn(node: EditorTreeNode): TaskFields | undefined {
    const { notes, texts } = this.outline;
    if (!UserDataStore.enableTodoPage.getNonReactive() || !notes.exists(node.zibId)) return undefined;
    if (notes.look(node.zibId, node.portalId).todo !== "open") return undefined;
    const { key, value } = texts.textOf(node.zibId);
    return value ? undefined : findTodoQuickEntry(key)?.fields;
  }
}

/** Out of the text of the line, into what the to-do holds. */
export async function takeTodoDates(
  { texts, writes }: HierarchyEditorTreeController,
  { zibId }: EditorTreeNode,
  badge: HTMLElement,
): Promise<void> {
  badge.remove();
  texts.endTyping();
  await writes.add("addTaskFromTodoQuickEntry", async () => {
    const zib = findZib(zibId);
    if (zib) await addTaskFromTodoQuickEntry(zib);
  });
}
