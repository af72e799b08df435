import type { ReactElement } from "react";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { refusalIn } from "#client/storage/sqlite/refused_writes.ts";
import { WorkerGoneError } from "#client/storage/worker/link/shared_worker_client_linker.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { waitForWorkerWrites } from "#client/storage/worker/wait_for_worker_writes.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { ImportStoppedError } from "../writing/import_documents.ts";
import { importRunsHere } from "../writing/importing_state.ts";

export interface ImportRun {
  onClose?(): void;
  /** Before the popup says so. */
  onFail?(): void;
  /** Back to where the file was chosen. */
  chooseAgain(): void;
}

/** Nothing closes it while an import runs. */
export function showImportPopup(title: string, content: ReactElement, { width = 720, onClose = () => {} } = {}): void {
  setPopupContent(content, {
    title,
    size: "content",
    width,
    contentClassName: "pt-1 flex flex-col",
    forcePopup: true,
    allowClickOutsideToCancel: true,
    allowCloseButtonToCancel: false,
    mayCancel: () => !TabSyncedSession.importing.importing.getNonReactive() && !importRunsHere.getNonReactive(),
    onClose,
  });
}

export async function showImportFailedPopup(backupType: string, error: unknown, run: ImportRun): Promise<void> {
  console.error("Import failed", error);
  // Another one may be chosen now.
  importRunsHere.set(false);
  if (error instanceof ImportStoppedError) {
    await closePopup();
    toast.info(translate("The import was stopped, and nothing of it was added."));
    return;
  }
  void recordUsage("ImportError");
  run.onFail?.();
  await closePopup();
  const text = "Importing failed. Is your import a properly formatted {{backupType}} file?";
  const reason = reasonBesideFile(error);
  await confirmUser(reason ?? translate(text, { backupType }), {
    title: translate("Import"),
    hint: reason ? undefined : messageOf(error),
    hasCancelButton: false,
  });
  run.chooseAgain();
}

/** Nothing, where the file itself may be wrong. */
function reasonBesideFile(error: unknown): string | undefined {
  const message = messageOf(error);
  if (refusalIn(message) === "full" || (error as Error).name === "QuotaExceededError") {
    return translate("There is no room on your disk for this import. Please make some, and try again.");
  }
  // Whatever writes the notes has ended. Nobody may know how far it came.
  if (error instanceof WorkerGoneError || /^\[SQL\] Transaction \S+ is not open|SQLite server was lost/.test(message)) {
    return translate("The import was interrupted. Please try again: what is here already is not added twice.");
  }
  return undefined;
}

export interface ImportOutcome {
  text: string;
  /** What the person has to know stays longer. It may lie over what they go on with. */
  isToBeRead?: boolean;
  documentId?: string;
  /** The windows load anew: the next page says it. */
  isLarge?: boolean;
}

const TIME_TO_READ_MS = 30_000;
/** Whoever has waited for an import may be looking elsewhere when it ends. */
const TIME_TO_NOTICE_MS = 10_000;

/** `provide_import_export.ts` looks for it. */
const STORED = "importOutcome";

export async function showImportOutcome(outcome: ImportOutcome): Promise<void> {
  if (outcome.isLarge) {
    sessionStorage.setItem(STORED, JSON.stringify({ ...outcome, isLarge: false }));
    return;
  }
  const pressed = nextKeyOrPress();
  // Else the document opens as an empty one.
  await waitForWorkerWrites();
  let action: { label: string; run(): void } | undefined;
  try {
    const document = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(outcome.documentId);
    // Whoever writes on since the dialog has closed would do so in the document that opens.
    if (document && pressed.aborted) action = { label: translate("Show"), run: () => void document.goToZib() };
    else await document?.goToZib();
  } finally {
    // While a large document opens, nothing is drawn, and the time of the message would run out unseen.
    toast.success(outcome.text, { autoClose: outcome.isToBeRead ? TIME_TO_READ_MS : TIME_TO_NOTICE_MS, action });
  }
}

/** Aborted by it. */
function nextKeyOrPress(): AbortSignal {
  const controller = new AbortController();
  const { signal } = controller;
  for (const event of ["keydown", "pointerdown"])
    window.addEventListener(event, () => controller.abort(), { capture: true, signal });
  return signal;
}

/** After a large import has loaded the windows anew. */
export async function showStoredOutcome(): Promise<void> {
  const outcome = JSON.parse(sessionStorage.getItem(STORED) ?? "null") as ImportOutcome | null;
  sessionStorage.removeItem(STORED);
  if (outcome) await showImportOutcome(outcome);
}
