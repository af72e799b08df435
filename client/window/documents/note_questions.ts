/*
 * Connects the model's questions to the popups of the window, so that the model can ask without
 * importing any user interface. The function that provides them has to run before the model asks
 * its first question. Dialogs with content of their own are imported when they are needed, while
 * the plain confirmations are there from the start.
 */
import { questions } from "#client/model/card_settings/needs.ts";
import { mergeDialogs, removalDialogs } from "#client/model/needs.ts";
import { spinner } from "#client/model/repairs/needs.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { runWithLoadingSpinnerPopup } from "#client/ui/popups/loading_popup.tsx";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";

/**
 * The module is loaded by the first question that needs it, and later calls get the same one.
 */
const choices = () => import("./note_choices.tsx");

/** What the model asks the user before it removes or merges notes. */
export function provideNoteQuestions(): void {
  provide(questions, { confirm: confirmUser });
  provide(removalDialogs, {
    confirmLargeRemoval,
    chooseAbandoned: async (...removal) => (await choices()).chooseAbandoned(...removal),
    // Without a backend address the answer is undefined, and the sharing code is not loaded.
    unsharingQuestion: async (...notes) =>
      backendBaseUrl
        ? (await import("#client/community/sharing/unsharing_question.ts")).unsharingQuestion(...notes)
        : undefined,
  });
  provide(spinner, { during: runWithLoadingSpinnerPopup });
  provide(mergeDialogs, { chooseValue: async (zibs) => (await choices()).chooseValue(zibs) });
}

/**
 * The list must hold at least one note, because the title is read from the first. The count comes
 * on top of the list: 3 notes with a count of 4 ask about 7 lines.
 */
function confirmLargeRemoval(zibs: readonly ZibObject[], count: number): Promise<boolean> {
  const title = titleOrUntitled(zibs[0]!);
  const alone =
    count > 1
      ? translate("Delete “{{title}}” and {{count, number}} lines below it?", { title, count })
      : translate("Delete “{{title}}”?", { title });
  const question =
    zibs.length > 1 ? translate("Delete {{count, number}} lines?", { count: zibs.length + count }) : alone;
  return confirmUser(question, { acceptButtonLabel: translate("Delete"), buttonKind: "danger" });
}
