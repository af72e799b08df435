import type { ReactElement } from "react";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";

const loaded = new ReactiveVar<typeof import("./notes_page.tsx") | undefined>(undefined, Object.is, "notesPage");

/** Called once, at start-up. A window that opens with a document doesn't wait for it. */
export async function loadNotesPage(): Promise<typeof import("./notes_page.tsx")> {
  const page = await import("./notes_page.tsx");
  loaded.set(page);
  return page;
}

/** Shows at once when its code is there, which a suspended component would not. */
export function NotesPage(): ReactElement | null {
  const page = loaded.useHook("notesPage");
  return page ? <page.NotesPage /> : null;
}

export function NotesActions(): ReactElement | null {
  const page = loaded.useHook("notesPage");
  return page ? <page.NotesActions /> : null;
}
