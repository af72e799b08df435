import { askForText } from "#client/editor/line/text_question.tsx";
import { getTodaysDocument } from "#client/model/daily/daily_documents.ts";
import { addTaskFromTodoQuickEntry } from "#client/model/todos/quick_entry.ts";
import { createTodoZib } from "#client/model/todos/tasks.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { SquareCheckIcon } from "#client/ui/icons/icons.ts";

/** It stands on the page of the day, like all that is written in passing. "Call Anna tomorrow" gets its date. */
export async function askForNewTodo(anchor: DOMRect): Promise<void> {
  const title = await askForText({ anchor, label: translate("What needs to be done?"), icon: SquareCheckIcon });
  if (!title) return;
  await writeGuarantee("newTodo", async () => {
    const parent = await getTodaysDocument();
    await addTaskFromTodoQuickEntry(await createTodoZib(title, { parent }));
  });
}
