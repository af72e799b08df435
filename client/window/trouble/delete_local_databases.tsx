/*
 * Lets the user put the local database aside and start again without it, behind questions that
 * guard against doing so by accident. The button leads to a confirmation, unless an error has
 * brought the user here, then to a check for unsent changes, and then to a popup in which the name
 * of the knowledge base must be typed. Only a matching name sets the work going.
 */
import { type FormEvent, type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { runWithLoadingSpinnerPopup } from "#client/ui/popups/loading_popup.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { knownKnowledgeBases } from "../open_knowledge_base.ts";
import { mayHaveUnsentChanges, putDatabaseAside, restartWithoutDatabase, showFailure } from "./repair.ts";

export interface DeleteLocalDatabasesButtonProps {
  disable?: boolean;
  /** Told while it is at work. */
  setDisable?(isBusy: boolean): void;
  /** Without an error that has led here, it first asks whether gentler ways were tried. */
  dueToError?: boolean;
}

/** For knowledge bases that the backend has too: begins anew with an empty database, which is then filled from there. */
export function DeleteLocalDatabasesButton(props: DeleteLocalDatabasesButtonProps): ReactElement {
  return (
    <Button disabled={props.disable} onClick={() => askToDeleteLocalDatabases(props)}>
      {translate("Delete local databases")}
    </Button>
  );
}

/**
 * Called without options it counts as not due to an error, so it asks first. Busy covers just the
 * check for unsent changes; it is lifted before the popup opens, and the form sets it again once
 * the name is right.
 */
export async function askToDeleteLocalDatabases(options: DeleteLocalDatabasesButtonProps = {}): Promise<void> {
  const { setDisable, dueToError } = options;
  if (!dueToError && !(await isSure())) return;
  setDisable?.(true);
  const hasUnsent = await mayHaveUnsentChanges();
  setDisable?.(false);
  // This is the very name the user must type: "Guest" when the current knowledge base is not among
  // the known ones.
  const kbName = knownKnowledgeBases().find(({ _id }) => _id === currentKnowledgeBaseId())?.name ?? "Guest";
  setPopupContent(<NameQuestion kbName={kbName} hasUnsent={hasUnsent} setBusy={setDisable} />, {
    title: translate("Delete local databases"),
    size: "sm",
  });
}

function isSure(): Promise<boolean> {
  const question = translate("Are you sure you want to delete local databases? Please try other options first.");
  return confirmUser(question, { buttonKind: "danger" });
}

interface NameQuestionProps {
  kbName: string;
  /**
   * Only changes the warning in the form; it does not stop the deletion.
   */
  hasUnsent: boolean;
  setBusy?(isBusy: boolean): void;
}

function NameQuestion({ kbName, hasUnsent, setBusy }: NameQuestionProps): ReactElement {
  const [name, setName] = useState("");
  const answer = async (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // Closes before the name is compared, so after a wrong one the user has to start over from the
    // button.
    closePopup();
    // Capitals and spaces at the ends do not count: " my notes " passes for "My Notes".
    if (name.trim().toLowerCase() !== kbName.trim().toLowerCase()) {
      toast.error(translate("The name you entered didn't match - please try again."));
      return;
    }
    setBusy?.(true);
    // The restart waits until the database has been put aside. If either step fails, showFailure
    // takes the error and the restart does not go ahead on a failed first step; the line after
    // then lifts the busy state.
    await runWithLoadingSpinnerPopup(translate("Deleting local databases"), putDatabaseAside, 0)
      .then(restartWithoutDatabase)
      .catch(showFailure);
    setBusy?.(false);
  };
  return (
    <form onSubmit={answer} className="flex flex-col gap-4">
      <p className="text-ui">
        {hasUnsent
          ? translate("Your latest changes may be on this computer only. They would be missing afterwards.")
          : translate("Your notes are fetched again afterwards.")}
      </p>
      <TextField label={translate("Please type {{kbName}}", { kbName })} value={name} onChange={setName} autoFocus />
      <Button type="submit" kind="danger" className="self-end">
        {translate("Delete local databases")}
      </Button>
    </form>
  );
}
