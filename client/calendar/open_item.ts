import { pages } from "#client/model/decks/needs.ts";
import type { CalendarItem } from "./calendar_items.ts";
import { openEventEditor } from "./event_editor.tsx";

export function openItem(item: CalendarItem): void {
  // An exam may be on a whole folder. Its page says more of it than the notes there.
  if (item.kind === "exam" || item.kind === "learn") pages().open("LearningExamPage", { examId: item.zib._id });
  else openEventEditor(item);
}
