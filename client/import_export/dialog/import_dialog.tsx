import { type ReactElement, useRef } from "react";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { AnkiPackage } from "../anki/anki_package.ts";
import type { AnkiChoice, AnkiImportResult } from "../anki/import_package.ts";
import { AnkiImportError } from "../anki/records.ts";
import { AnkiSelector, ImportCancelled } from "./anki_selector.tsx";

export interface ImportPopupOptions {
  onClose?(): void;
  /** Before the popup says so. */
  onFail?(): void;
}

/** Asks for a file, and then what of it is wanted. */
export function openImportPopupImpl(options: ImportPopupOptions = {}): void {
  setPopupContent(<FileChoice onChoose={(files) => void importFiles(files, options)} />, {
    title: translate("Import"),
    size: "md",
    allowClickOutsideToCancel: true,
    allowCloseButtonToCancel: true,
    onClose: ({ closedWithCancel }) => closedWithCancel && options.onClose?.(),
  });
}

const kinds = [{ name: "Anki package", endings: ".apkg, .colpkg", accept: ".apkg,.colpkg" }] as const;

function FileChoice({ onChoose }: { onChoose(files: File[]): void }): ReactElement {
  const input = useRef<HTMLInputElement>(null);
  return (
    <div className="flex flex-col gap-1 text-ui">
      <input
        ref={input}
        type="file"
        hidden
        data-test="import-file"
        onChange={({ target }) => onChoose([...(target.files ?? [])])}
      />
      {kinds.map(({ name, endings, accept }) => (
        <button
          key={name}
          type="button"
          className="flex h-11 items-center justify-between rounded-sm border zq-clr-border px-3 text-start hover:zq-clr-background-secondary"
          onClick={() => {
            input.current!.accept = accept;
            input.current!.click();
          }}
        >
          <span className="font-medium">{translate(name)}</span>
          <span className="zq-clr-content-tertiary">{endings}</span>
        </button>
      ))}
    </div>
  );
}

/** Each kind of file has its own way in. */
export async function importFiles([file]: File[], options: ImportPopupOptions = {}): Promise<void> {
  if (!file) return;
  if (TabSyncedSession.importing.importing.getNonReactive()) {
    toast.warning(translate("Another import is still running."));
    return;
  }
  await chooseFromPackage(file, options);
}

/** Counts the choices: a package that took longer to open than the next one is not wanted any more. */
let lastRequest = 0;

async function chooseFromPackage(file: File, options: ImportPopupOptions): Promise<void> {
  if (!/\.?(apkg|colpkg)$/i.test(file.name)) {
    toast.error(
      translate("Please select an Anki deck package (.apkg or .colpkg). Text exports are not supported here."),
    );
    return;
  }
  const request = ++lastRequest;
  showPopup(translate("Import “{{name}}”", { name: file.name }), <CenteredSpinner />, () => void lastRequest++);
  const { openAnkiPackage } = await import("../anki/anki_package.ts");
  try {
    const opened = await openAnkiPackage(file);
    if (request === lastRequest) showSelector(opened, options);
    else opened.close();
  } catch (error) {
    if (request !== lastRequest) return;
    void closePopup(true);
    if (!(error instanceof AnkiImportError)) return showImportFailedPopup(translate("Anki package"), error, options);
    void recordUsage("ImportError");
    toast.error(error.userMessage);
  }
}

function showSelector(opened: AnkiPackage, options: ImportPopupOptions): void {
  const run = async (choice: AnkiChoice, cards: number, practised: number, signal: AbortSignal) => {
    try {
      const isHistoryErased = await askEraseImportedHistory(practised);
      const { importAnkiPackage } = await import("../anki/import_package.ts");
      const result = await importAnkiPackage(opened, { ...choice, isHistoryErased }, currentKnowledgeBaseId(), {
        signal,
        onProgress: (done) => TabSyncedSession.importing.importPercent.set((100 * done) / cards),
      });
      await closePopup();
      await showResult(result);
    } catch (error) {
      if (error instanceof ImportCancelled || signal.aborted) return;
      if (error instanceof AnkiImportError) toast.error(error.userMessage);
      else await showImportFailedPopup(translate("Anki package"), error, options);
    }
  };
  const cancel = () => void closePopup(true, true);
  showPopup(
    translate("Import “{{name}}”", { name: opened.name }),
    <AnkiSelector summary={opened.summary} onImport={run} onCancel={cancel} />,
    () => {
      opened.close();
      options.onClose?.();
    },
  );
}

function showPopup(title: string, content: ReactElement, onClose: () => void): void {
  setPopupContent(content, {
    title,
    size: "content",
    width: 720,
    contentClassName: "pt-1 flex flex-col",
    forcePopup: true,
    allowClickOutsideToCancel: true,
    allowCloseButtonToCancel: false,
    mayCancel: () => !TabSyncedSession.importing.importing.getNonReactive(),
    onClose,
  });
}

async function showResult(result: AnkiImportResult): Promise<void> {
  const { addedNotes, addedCards, cardsLeftOut, missingMedia, firstDeckDocumentId } = result;
  const parts = [
    addedNotes + addedCards === 0
      ? translate("0 added: all of these notes are here already.")
      : translate("{{addedNotes, number}} notes and {{addedCards, number}} cards imported.", {
          addedNotes,
          addedCards,
        }),
    cardsLeftOut > 0 &&
      translate("{{cardsLeftOut, number}} cards of further templates were left out; their fields are kept.", {
        cardsLeftOut,
      }),
    missingMedia.length > 0 &&
      translate("{{count, number}} pictures and sounds are missing in the package.", { count: missingMedia.length }),
  ].filter((part) => part !== false);
  toast.success(parts.join(" "), { autoClose: parts.length > 1 ? false : undefined });
  const document = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(firstDeckDocumentId);
  await document?.goToZib();
}

/** Whether cards that were practised elsewhere are to begin anew. */
export async function askEraseImportedHistory(cardCount: number): Promise<boolean> {
  if (cardCount === 0) return false;
  return confirmUser(
    translate(
      "{{cardCount, number}} imported cards have existing spaced repetition history. Do you want to erase this history to start fresh?",
      { cardCount },
    ),
    {
      title: translate("Erase history on these cards?"),
      acceptButtonLabel: translate("Erase History"),
      cancelButtonLabel: translate("Keep History"),
      buttonKind: "danger",
    },
  );
}

/** Leads back to where the file was chosen. */
export async function showImportFailedPopup(
  backupType: string,
  error: unknown,
  options: ImportPopupOptions = {},
): Promise<void> {
  console.error("Import failed", error);
  void recordUsage("ImportError");
  options.onFail?.();
  await closePopup();
  await confirmUser(
    translate("Importing failed. Is your import a properly formatted {{backupType}} file?", { backupType }),
    {
      title: translate("Import"),
      hint: error instanceof Error ? error.message : String(error),
      hasCancelButton: false,
    },
  );
  openImportPopupImpl(options);
}
