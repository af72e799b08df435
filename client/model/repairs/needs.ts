import { service } from "#libs/shared/service.ts";

/** Tells the user what is going on, and keeps the page out of reach, until the work is done. */
// Filled in client/window/documents/note_questions.ts
export const spinner = service<{ during<T>(title: string, work: () => Promise<T>): Promise<T> }>("spinner", {
  during: (_title, work) => work(),
});
