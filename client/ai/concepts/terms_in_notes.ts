/*
 * Keeps explanations attached to an outline for as long as the setting asks for them. The autorun
 * follows the setting, and `noteAt` finds the note and line under an element when asked.
 */
import type { OutlineAddition } from "#client/editor/outline/needs.ts";
import type { OutlineOnScreen } from "#client/editor/outline/outlines_on_screen.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { type ExplainedText, textExplanations } from "#client/ui/needs.ts";

/** Underlines known terms in the lines of an outline, for people who want that. A press places the caret, as everywhere there. */
export function underlineTermsInNotes({ controller, view }: OutlineOnScreen): OutlineAddition {
  // Does nothing at first, so the first run can call it like any later one.
  let detach = () => {};
  const noteAt: ExplainedText["noteAt"] = (element) => {
    const node = view.nodeAt(element);
    const line = node && view.lineOf(node)?.text;
    const zib = node && getZibCollection(controller.notes.knowledgeBaseId).findOne(node.zibId, { reactive: false });
    return zib && line && { zib, line };
  };
  const following = Tracker.autorun(() => {
    // Runs before the new attachment, so there is never more than one.
    detach();
    const isOn = UserDataStore.showConceptUnderlinesInEditor.get();
    detach = isOn
      ? textExplanations().attach(view.element, () => ({ surface: "editor", zib: undefined, noteAt }))
      : () => {};
  }, "underlineTermsInNotes");
  return {
    dispose() {
      // Stopped first, so that no later run can attach again after the last detach.
      following.stop();
      detach();
    },
  };
}
