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
      onProgress: (done) => importPercent.set(100 * done),
    });
    await closePopup();
    const { addedFiles: added, knownFiles: known, leftOut } = result;
    if (added + known === 0) {
      toast.warning(translate("No Markdown or text files were found there."));
      return;
    }
    const text = known
      ? translate("{{added, number}} added, {{known, number}} were here already.", { added, known })
      : added === 1
        ? translate("1 file added.")
        : translate("{{added, number}} files added.", { added });
    const remark =
      leftOut === 1
        ? translate("1 other file was left out, since no text shows it.")
        : leftOut > 1 &&
          translate("{{leftOut, number}} other files were left out, since no text shows them.", { leftOut });
    await showImportOutcome({
      text: remark ? `${text} ${remark}` : text,
      isToBeRead: leftOut > 0,
      documentId: result.firstDocumentId,
    });
  } catch (error) {
    if (controller.signal.aborted) await closePopup();
    else await showImportFailedPopup("Markdown", error, run);
  } finally {
    importRunsHere.set(false);
  }
}

const Progress = ({ onCancel }: { onCancel(): void }): ReactElement => (
  <div className="px-5 pb-5 text-ui">
    <ImportProgress onCancel={onCancel} />
  </div>
);
