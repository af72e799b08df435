import { dequal } from "dequal";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { addTaskFromTodoQuickEntry, findTodoQuickEntry } from "#client/model/todos/quick_entry.ts";
import type { TaskFields } from "#client/model/todos/tasks.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { findZib } from "../notes/zib_notes.ts";
import type { OutlineOnScreen } from "../outlines_on_screen.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import { CaretBadge } from "./caret_badge.ts";
import { describeTaskDates } from "./task_dates.ts";

const REST_MS = 500;

interface FoundDates {
  fields: TaskFields;
  /** They are only offered: in older words, "tomorrow" was another day. */
  isOlder: boolean;
}

/** What the end of a to-do's text says about when it is to be done. The to-do takes that over as the caret leaves, or by a click. */
export class TodoDates extends CaretBadge<FoundDates> {
  /** The text of the line as the caret came, or as undo has left it. */
  private older: RichText = [];

  constructor(outline: OutlineOnScreen) {
    super(outline, REST_MS);
    this.element.classList.add("outline-todo-dates");
    this.element.title = translate("Set as the date of this to-do");
  }

  override follow(node: EditorTreeNode | undefined, found?: RichText): void {
    const { controller } = this.outline;
    const { node: before } = this;
    if (!node && this.isInFindBar) return;
    const isElsewhere = node?.zibId !== before?.zibId;
    if (isElsewhere && before) void this.takeFrom(before, this.older);
    if (isElsewhere || controller.isTravelling)
      this.older = found ?? (node ? controller.texts.textOf(node.zibId).key : []);
    super.follow(node);
  }

  private async takeFrom(node: EditorTreeNode, older: RichText): Promise<void> {
    const { controller } = this.outline;
    const isNew = () => !controller.isTravelling && this.read(node, older)?.isOlder === false;
    if (isNew()) return takeTodoDates(controller, node);
    if (controller.isTravelling || controller.writes.isIdle) return;
    // The command that makes it a to-do may still be on its way.
    await controller.writes.last;
    // Who has come back meanwhile may still write on.
    if (node.zibId !== this.node?.zibId && isNew()) await takeTodoDates(controller, node);
  }

  /** Who looks something up in the middle of a sentence goes on with it. */
  private get isInFindBar(): boolean {
    const { controller, signal } = this.outline;
    return !signal.aborted && controller.focus.isInOutline && controller.focus.focusedZibId === undefined;
  }

  protected read({ depth, portalId, zibId }: EditorTreeNode, older = this.older): FoundDates | undefined {
    const { notes, texts } = this.outline.controller;
    if (!UserDataStore.enableTodoPage.getNonReactive() || depth === 0 || !notes.exists(zibId)) return undefined;
    if (notes.look(zibId, portalId).todo !== "open") return undefined;
    const { key, value } = texts.textOf(zibId);
    const fields = value ? undefined : findTodoQuickEntry(key)?.fields;
    if (!fields) return undefined;
    // Enter within a line, too, brings older words to its end.
    const isCutOff = richTextToString(older).startsWith(richTextToString(key));
    return { fields, isOlder: isCutOff || dequal(findTodoQuickEntry(older)?.fields, fields) };
  }

  protected draw({ fields, isOlder }: FoundDates): void {
    const dates = describeTaskDates(fields);
    this.element.textContent = isOlder ? translate("Set {{dates}}", { dates }) : dates;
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
