/*
 * Imports text files from start to end without asking anything: it shows the progress, hands the
 * files to the Markdown importer and turns the result into one message. The cancel button aborts a
 * signal that the importer gets, and the same signal later tells a cancel from a failure. The
 * running flag is set before the first file is read and cleared on every way out, since it blocks
 * other imports and keeps the popup open.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { closePopup } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { importMarkdownFiles } from "../markdown/import_markdown.ts";
import { importRunsHere } from "../writing/importing_state.ts";
import { type ImportRun, showImportFailedPopup, showImportOutcome, showImportPopup } from "./import_popup.tsx";
import { ImportProgress } from "./import_progress.tsx";

const NAMED_FILES = 3;

/** Begins at once: there is nothing to choose. */
export async function importTextFiles(files: File[], run: ImportRun): Promise<void> {
  const controller = new AbortController();
  const { importPercent, importStage } = TabSyncedSession.importing;
  showImportPopup(translate("Import"), <Progress onCancel={() => controller.abort()} />, { width: 480 });
  // Files are read before the first notes are written.
  importRunsHere.set(true);
  importStage.set("Importing notes");
  try {
    const result = await importMarkdownFiles(files, currentKnowledgeBaseId(), {
      signal: controller.signal,
      // The importer reports a fraction, the shared state holds percent: 0.5 becomes 50.
      onProgress: (done) => importPercent.set(100 * done),
    });
    // The progress popup has to go first, because the outcome may open the first imported
    // document.
    await closePopup();
    const { addedFiles: added, knownFiles: known, leftOut, missing } = result;
    // Files that were here already count as found. Only when there are neither new nor known ones
    // does the warning replace the outcome, even if other files were left out.
    if (added + known === 0) {
      toast.warning(translate("No Markdown or text files were found there."));
      return;
    }
    const text = known
      ? translate("{{added, number}} added, {{known, number}} were here already.", { added, known })
      : added === 1
        ? translate("1 file added.")
        : translate("{{added, number}} files added.", { added });
    const names = namesOf(leftOut);
    // A condition that does not hold leaves false in the list, which the filter removes. Any
    // remark that remains makes the message stay longer.
    const remarks = [
      leftOut.length === 1 && translate("1 other file was left out, since no text shows it: {{names}}.", { names }),
      leftOut.length > 1 &&
        translate("{{leftOut, number}} other files were left out, since no text shows them: {{names}}.", {
          leftOut: leftOut.length,
          names,
        }),
      missing.length > 0 &&
        translate("Shown by texts, but not among these files: {{names}}.", { names: namesOf(missing) }),
    ].filter((remark) => remark !== false);
    await showImportOutcome({
      text: [text, ...remarks].join(" "),
      isToBeRead: remarks.length > 0,
      documentId: result.firstDocumentId,
    });
  } catch (error) {
    // After a cancel, whatever error arrives is taken as its result and closes the popup quietly.
    // Otherwise the failure popup explains it and leads back to the choice of files.
    if (controller.signal.aborted) await closePopup();
    else await showImportFailedPopup("Markdown", error, run);
  } finally {
    // The failure popup has cleared this already, before a new file could be chosen. Success and
    // cancel rely on this line.
    importRunsHere.set(false);
  }
}

/**
 * Five names give the first three and "and 2 more". With three or fewer the count is not above
 * zero, and nothing is added.
 */
function namesOf(files: readonly string[]): string {
  const count = files.length - NAMED_FILES;
  const more = count > 0 ? ` ${translate("and {{count, number}} more", { count })}` : "";
  return files.slice(0, NAMED_FILES).join(", ") + more;
}

const Progress = ({ onCancel }: { onCancel(): void }): ReactElement => (
  <div className="px-5 pb-5 text-ui">
    <ImportProgress onCancel={onCancel} />
  </div>
);
