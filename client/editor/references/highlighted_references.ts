import { KeyedDependencies } from "#client/runtime/signals/keyed_dependencies.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import type { LineEditor } from "../line/line_editor.ts";
import type { LineEditorPlugin } from "../line/line_inputs.ts";

/** By note, so that a move of the caret wakes the references to two notes and no others. */
const highlights = new KeyedDependencies<string>();

/** Whether the references to this note stand out. Reactive. */
export function isHighlightedZib(zibId: string): boolean {
  highlights.depend(zibId);
  return FastSession.highlightedZib.getNonReactive() === zibId;
}

export function highlightReferencesTo(zibId: string | undefined): void {
  const before = FastSession.highlightedZib.getNonReactive();
  if (before === zibId) return;
  FastSession.highlightedZib.set(zibId);
  for (const id of [before, zibId]) if (id) highlights.changed(id);
}

/** Does nothing if another note has taken over. */
export function endHighlightOf(zibId: string | undefined): void {
  if (FastSession.highlightedZib.getNonReactive() === zibId) highlightReferencesTo(undefined);
}

/** While the caret is in a line, what refers to it stands out. */
export function highlightingReferences({ inputs: { contextZibId } }: LineEditor): LineEditorPlugin {
  return {
    onSelectionChange: () => highlightReferencesTo(contextZibId),
    onBlur: () => endHighlightOf(contextZibId),
  };
}
