/*
 * Connects the questions of the model to popups, so that the model itself need not know any
 * component. After provideNoteQuestions has run, the model's calls arrive here and get a promise
 * of the user's answer. A plain yes or no goes through confirmUser, while a choice with content of
 * its own goes through ask.
 */
import type { ReactElement } from "react";
import { questions } from "#client/model/card_settings/needs.ts";
import { mergeDialogs, removalDialogs } from "#client/model/needs.ts";
import { spinner } from "#client/model/repairs/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { runWithLoadingSpinnerPopup } from "#client/ui/popups/loading_popup.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { provide } from "#libs/shared/service.ts";
import { titleOf } from "./documents.ts";

/**
 * Loaded on demand, so the choices are no part of the script that registers the questions. Both
 * components share this one module, which the browser evaluates once.
 */
const choices = () => import("./note_choices.tsx");
const MergeContentChoice = lazyComponent(async () => (await choices()).MergeContentChoice);
const DeletePortalRecurseConfirmPopup = lazyComponent(async () => (await choices()).DeletePortalRecurseConfirmPopup);

/** What the model asks the user before it removes or merges notes. */
export function provideNoteQuestions(): void {
  provide(questions, { confirm: confirmUser });
  provide(removalDialogs, { confirmLargeRemoval, chooseAbandoned });
  provide(spinner, { during: runWithLoadingSpinnerPopup });
  provide(mergeDialogs, { chooseValue });
}

function confirmLargeRemoval(zibs: readonly ZibObject[], count: number): Promise<boolean> {
  // The count leaves out the notes that were passed in. Three notes with 12 lines below them ask
  // about 15 lines; a single note is named by its title, with its 12 lines beside it. The list
  // must not be empty, because its first note is read.
  const question =
    zibs.length > 1
      ? translate("Delete {{count, number}} lines?", { count: zibs.length + count })
      : translate("Delete “{{title}}” and {{count, number}} lines below it?", { title: titleOf(zibs[0]!), count });
  return confirmUser(question, { acceptButtonLabel: translate("Delete"), buttonKind: "danger" });
}

function chooseAbandoned(
  knowledgeBaseId: string,
  zibIds: ReadonlySet<string>,
): Promise<ReadonlySet<string> | undefined> {
  // Only the wording depends on the size; the ids themselves go on to the popup, and its choice
  // comes back as a set.
  const title =
    zibIds.size === 1
      ? translate("Also delete the note that was shown only there?")
      : translate("Also delete {{count, number}} notes that were shown only there?", { count: zibIds.size });
  return ask(title, (onChoose) => <DeletePortalRecurseConfirmPopup {...{ knowledgeBaseId, zibIds, onChoose }} />);
}

function chooseValue(zibs: readonly ZibObject[]): Promise<ZibObject | undefined> {
  return ask(translate("Which text stays?"), (onChoose) => <MergeContentChoice zibs={zibs} onChoose={onChoose} />);
}

/** Nothing when the user closes the question. */
function ask<Choice>(
  title: string,
  content: (choose: (choice: Choice) => void) => ReactElement,
): Promise<Choice | undefined> {
  return new Promise((resolve) => {
    const choose = (choice: Choice) => {
      // Resolves before it closes. A promise keeps its first result, so an undefined from onClose
      // can no longer replace the choice.
      resolve(choice);
      void closePopup(true);
    };
    setPopupContent(content(choose), { title, size: "sm", onClose: () => resolve(undefined) });
  });
}
