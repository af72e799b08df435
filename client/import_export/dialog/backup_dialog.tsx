/*
 * Takes a chosen backup file through a check, a choice between adding and replacing, and the
 * restore, and then says what came of it. Whether anything is here is found out before the popup
 * opens, and decides if there is a choice at all. BackupChoice holds the chosen way and the
 * running import and asks the confirmations; only then does it call the start function of
 * importBackupFile. The result is put into one text, in which the remarks decide whether it has to
 * be read.
 */
import { type ReactElement, useState } from "react";
import { checkIfBehindOnExams } from "#client/cards/exams/exam_check_call.ts";
import { folderOfFiles } from "#client/model/files/stored_files.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { knowledgeBaseLists } from "#client/storage/needs.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { RadioButton, RadioGroup } from "#client/ui/controls/radio.tsx";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { StickyFooter } from "#client/ui/popups/dialog.tsx";
import { closePopup } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { BackupImportResult } from "../backup/import_backup.ts";
import { holdsNotes } from "../backup/listed_notes.ts";
import { problemOfBackup, restoreBackup } from "../backup/restore_backup.ts";
import { mayEndRecording } from "./end_recording.ts";
import { type ImportRun, showImportFailedPopup, showImportOutcome, showImportPopup } from "./import_popup.tsx";
import { ImportProgress } from "./import_progress.tsx";

/**
 * “merge” leaves the notes that are here and adds the others; “replace” puts the backup in their
 * place.
 */
type Way = "merge" | "replace";

/**
 * A fixed id, so that the next chosen file can take away the message about the one before.
 */
const PROBLEM_TOAST = "problem-of-backup";

/** Asks whether a backup comes beside the notes that are here, or in their place. */
export async function importBackupFile(file: File, run: ImportRun): Promise<void> {
  // Checked before any popup opens, so an unusable file leads to a message and no choice.
  const problem = await problemOfBackup(file);
  if (problem) {
    toast.error(problem, { autoClose: false, id: PROBLEM_TOAST });
    return;
  }
  // It would stand beside what is said of this file.
  toast.dismiss(PROBLEM_TOAST);
  // Worked out once for this popup. It also picks the way: with nothing here, the backup is
  // restored as “replace” without asking which.
  const isEmpty = await isNothingHere();
  // Called by BackupChoice after its confirmations. Failures are handled in here, so the caller
  // only has to wait for the end.
  const start = async (way: Way, signal: AbortSignal) => {
    try {
      // The knowledge base is looked up when the import starts, not when the popup was opened.
      const result = await restoreBackup(file, way, currentKnowledgeBaseId(), signal);
      void recordUsage(Trackables.importedFromKessaro);
      // Its exams come onto the calendar.
      inBackground(checkIfBehindOnExams());
      await closePopup();
      // remapped counts new and known notes together: with 120 remapped and 100 added, 20 were
      // here already. Replacing has no known notes to tell of.
      const added =
        way === "merge"
          ? translate("{{added, number}} added, {{known, number}} were here already.", {
              added: result.added,
              known: result.remapped - result.added,
            })
          : translate("{{added, number}} notes restored.", { added: result.added });
      // Kept apart from the sentence about answers, since only remarks mark the outcome as
      // something to be read.
      const remarks = remarksOn(result);
      const text = [added, ...practisedText(result), ...remarks].join(" ");
      const isToBeRead = remarks.length > 0;
      await showImportOutcome({ text, isToBeRead, documentId: result.goToDocument, isLarge: result.isLarge });
    } catch (error) {
      // After a cancel nothing is said and the popup stays, so the user can choose again.
      if (!signal.aborted) await showImportFailedPopup(translate("Kessaro backup"), error, run);
    }
  };
  const title = translate("Import “{{name}}”", { name: file.name });
  showImportPopup(title, <BackupChoice file={file} isEmpty={isEmpty} onImport={start} />, {
    width: 480,
    onClose: run.onClose,
  });
}

/** On another computer, with the same notes. */
function practisedText({ practised = 0 }: BackupImportResult): string[] {
  // A result without this number counts as 0. The empty list then adds nothing to the joined text.
  if (practised === 0) return [];
  if (practised === 1) return [translate("1 card got answers that it lacked.")];
  return [translate("{{count, number}} cards got answers that they lacked.", { count: practised })];
}

function remarksOn({ unreadable, plugins = [], missingFiles, hasStylesOff, differing }: BackupImportResult): string[] {
  // Empty without plugins, and the filter at the end drops the remark with it.
  const names = plugins.join(", ");
  // Where there is no such folder, the remark about missing files is left out, as it could not say
  // where to copy them.
  const folder = folderOfFiles();
  // Each entry is either a finished sentence or an empty or false value, and the filter keeps the
  // sentences. Two unreadable documents give the plural sentence, none gives no sentence.
  return [
    differing !== undefined &&
      differing.count > 0 &&
      translate(
        "Notes that say something else in the backup: {{count, number}}. They stay as they are here: {{names}}.",
        { count: differing.count, names: differing.names.join(", ") },
      ),
    unreadable === 1 && translate("1 damaged note or card was left out."),
    unreadable > 1 && translate("{{count, number}} damaged notes and cards were left out.", { count: unreadable }),
    folder &&
      missingFiles > 0 &&
      translate(
        "Missing pictures and other files: {{count, number}}. They lie in the folder “files” beside the database of that computer. Copy them into “{{folder}}”.",
        { count: missingFiles, folder },
      ),
    hasStylesOff && translate("Styles of the backup are off. To use them, untick them in “Custom CSS”."),
    names && translate("Plugins of the backup are off until you allow them again: {{names}}.", { names }),
  ].filter((remark) => typeof remark === "string" && remark !== "") as string[];
}

async function isNothingHere(): Promise<boolean> {
  // Those of an account may still be on their way.
  if (SignInStore.get()) return false;
  // All knowledge bases share most settings, which a whole backup replaces.
  if (knowledgeBaseLists().local().length > 1) return false;
  // Asked last, as it has to look for notes; the checks above can answer without that.
  return !(await holdsNotes(currentKnowledgeBaseId()));
}

interface BackupChoiceProps {
  file: File;
  /** Nothing is here that could be kept or lost: the backup comes back whole, with its settings. */
  isEmpty: boolean;
  /**
   * Has to settle when the import has ended, also after a failure or a cancel, because the
   * progress is shown until then.
   */
  onImport(way: Way, signal: AbortSignal): Promise<void>;
}

/** In bytes. With fewer, there are never so many notes that windows load anew. */
const SMALL = 200_000;

function BackupChoice({ file, isEmpty, onImport }: BackupChoiceProps): ReactElement {
  // With nothing here the radio buttons are not shown, so this first value is the one that counts.
  const [way, setWay] = useState<Way>(isEmpty ? "replace" : "merge");
  const [running, setRunning] = useState<AbortController>();
  const start = async () => {
    // Only asked where there is something to lose. Declining closes the whole dialog.
    if (way === "replace" && !isEmpty && !(await mayReplace())) return void closePopup(true, true);
    // Adding a file of 150,000 bytes starts at once, one of 300,000 asks first. Replacing asks
    // whatever the size.
    const isSmall = way === "merge" && file.size <= SMALL;
    // Unlike declining to replace, a no here leaves the dialog open with its choice.
    if (!isSmall && !(await mayEndRecording())) return;
    // Created after the questions, so the footer keeps its buttons until the import really begins.
    const controller = new AbortController();
    setRunning(controller);
    // Brings the buttons back after each kind of end, which matters when the popup is still open
    // after a cancel.
    await onImport(way, controller.signal).finally(() => setRunning(undefined));
  };
  return (
    <div className="flex flex-col text-ui">
      {isEmpty ? (
        <p className="px-5 pb-4 zq-clr-content-secondary">
          {translate("All notes, cards, files and settings of the backup come back as they were.")}
        </p>
      ) : (
        <fieldset
          className={`flex flex-col gap-3 px-5 pb-4 ${running ? "opacity-50" : ""}`}
          inert={running !== undefined}
        >
          <RadioGroup.Group value={way} onChange={setWay} aria-label={translate("Import")} className="gap-3">
            <RadioButton
              value="merge"
              label={translate("Add to my notes")}
              hint={translate(
                "Notes that are here already stay as they are, also where the backup says something else.",
              )}
            />
            <RadioButton
              value="replace"
              label={translate("Replace everything")}
              hint={translate("All notes and cards that are here now are deleted, once a backup of them is made.")}
            />
          </RadioGroup.Group>
        </fieldset>
      )}
      <StickyFooter>
        {running ? (
          <ImportProgress onCancel={() => running.abort()} />
        ) : (
          <>
            <Button onClick={() => void closePopup(true, true)}>{translate("Cancel")}</Button>
            <Button kind="primary" data-test="import-start" onClick={() => void start()}>
              {translate("Import")}
            </Button>
          </>
        )}
      </StickyFooter>
    </div>
  );
}

/**
 * Resolves to the user's answer, which start waits for before it deletes or imports anything.
 */
const mayReplace = () =>
  confirmUser(translate("Delete ALL of the data in this account?"), {
    acceptButtonLabel: translate("Delete and replace"),
    buttonKind: "danger",
  });
