import type { ComponentType, ReactElement } from "react";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import type { DocumentViewProps } from "./document_view.tsx";
import { tellOfMissingEditor } from "./missing_editor.ts";

/** All that draws and edits lines. */
interface Editor {
  provideEditor(): void;
  DocumentView: ComponentType<DocumentViewProps>;
  MultipleWindows: ComponentType<object>;
  DocumentActions: ComponentType<object>;
}

const loaded = new ReactiveVar<Editor | undefined>(undefined, undefined, "editor");

/** Called once, at start-up, with what is on its way. The list of all notes does without the editor; every other screen draws lines. */
export async function loadEditor(loading: Promise<Editor>): Promise<void> {
  const editor = await loading.catch(tellOfMissingEditor);
  if (!editor) return;
  editor.provideEditor();
  loaded.set(editor);
}

/** Shows at once when the editor is there, which a suspended component would not. */
export function DocumentView(props: DocumentViewProps): ReactElement | null {
  const editor = loaded.useHook("editor");
  return editor ? <editor.DocumentView {...props} /> : null;
}

export function MultipleWindows(): ReactElement | null {
  const editor = loaded.useHook("editor");
  return editor ? <editor.MultipleWindows /> : null;
}

export function DocumentActions(): ReactElement | null {
  const editor = loaded.useHook("editor");
  return editor ? <editor.DocumentActions /> : null;
}
