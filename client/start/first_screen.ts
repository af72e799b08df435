import { loadNotesPage } from "#client/pages/notes/lazy_notes_page.tsx";
import { noteSummaries } from "#client/pages/notes/note_summaries.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { askGraph } from "#client/window/documents/use_graph_answer.ts";
import { paneControllers } from "#client/window/panes/pane_focus.ts";
import { router } from "#client/window/routes/page_router.ts";
import { documentSections } from "#client/window/sidebar/document_sections.ts";
import { hadTodos } from "#client/window/sidebar/has_todos.ts";
import { areListsRead, waitUntilNoPageIsRequired, waitUntilPageIsRequired } from "./routes/required/check_redirects.ts";

/*
 * What fills a moment after the first screen looks like a fault, so the loader stays for it. In a large collection that takes
 * too long: then the screen comes without.
 */
const LONGEST_WAIT_MS = { forAllNotes: 3000, forListBesideDocument: 200, forLines: 1000 };

/** Before the first screen is drawn. The editor is needed everywhere but on the page of all notes. */
export async function firstScreenIsReady(editor: Promise<void>): Promise<void> {
  const notesPage = loadNotesPage();
  const isOnNotes = router.current().name === "Notes";
  const sidebar = Promise.all([askGraph(documentSections), askGraph(hadTodos)]);
  const read: Promise<unknown> = isOnNotes
    ? Promise.all([notesPage, askGraph(noteSummaries), sidebar]).then(([page, notes, [{ documentIds }]]) =>
        page.readFirstTitles(notes, documentIds),
      )
    : sidebar;
  const lists = read.finally(() => areListsRead.set(true)).then(waitUntilNoPageIsRequired);
  if (isOnNotes) {
    // What takes long says so, and how far it has come.
    const isWorthWaiting = Promise.race([lists, waitUntilPageIsRequired()]);
    await Promise.all([notesPage, orAfter(LONGEST_WAIT_MS.forAllNotes, isWorthWaiting)]);
  } else await Promise.all([editor, orAfter(LONGEST_WAIT_MS.forListBesideDocument, lists)]);
}

/** Once it is drawn, behind the loader. */
export async function firstLinesAreThere(): Promise<void> {
  const opened = paneControllers.entries().map(([, outline]) => outline.display?.placed);
  await orAfter(LONGEST_WAIT_MS.forLines, Promise.all(opened));
}
