/*
 * Leads an Anki package from the chosen file to the message about what was imported. The package
 * is opened behind a spinner, then a selector takes its place in the popup and starts the import
 * with the user's choice. A shared request counter drops a package that finishes opening after its
 * popup was closed or another file was chosen. Once shown, the package stays open until the
 * selector's popup closes, since the import reads from it.
 */
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { closePopup } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { type AnkiPackage, openAnkiPackage } from "../anki/anki_package.ts";
import { type AnkiChoice, type AnkiImportResult, importAnkiPackage, isLargePackage } from "../anki/import_package.ts";
import { AnkiImportError } from "../anki/records.ts";
import { importRunsHere } from "../writing/importing_state.ts";
import { AnkiSelector } from "./anki_selector.tsx";
import { mayEndRecording } from "./end_recording.ts";
import {
  type ImportOutcome,
  type ImportRun,
  showImportFailedPopup,
  showImportOutcome,
  showImportPopup,
} from "./import_popup.tsx";

/** Counts the choices: a package that took longer to open than the next one is not wanted any more. */
let lastRequest = 0;

/** Opens the package and asks what of it is wanted. */
export async function importAnkiFile(file: File, run: ImportRun): Promise<void> {
  // Only the end of the name is looked at, in either case, so “Deck.APKG” passes.
  if (!/(apkg|colpkg)$/i.test(file.name)) {
    toast.error(
      translate("Please select an Anki deck package (.apkg or .colpkg). Text exports are not supported here."),
    );
    return;
  }
  // With two files chosen quickly, the first holds 1 and the second 2. When the first has opened,
  // 1 is no longer the last request, and it is closed unseen.
  const request = ++lastRequest;
  const title = translate("Import “{{name}}”", { name: file.name });
  // Closing the spinner also raises the counter, so a package that opens afterwards is closed
  // instead of popping up.
  showImportPopup(title, <CenteredSpinner />, { onClose: () => void lastRequest++ });
  try {
    const opened = await openAnkiPackage(file);
    if (request === lastRequest) showSelector(opened, title, run);
    else opened.close();
  } catch (error) {
    // Nobody waits for this package any more, so its failure is not told either.
    if (request !== lastRequest) return;
    // Only an AnkiImportError carries a message meant for the user. Anything else goes to the
    // popup for failed imports.
    if (!(error instanceof AnkiImportError)) return showImportFailedPopup(translate("Anki package"), error, run);
    void closePopup(true);
    void recordUsage("ImportError");
    toast.error(error.userMessage);
  }
}

function showSelector(opened: AnkiPackage, title: string, run: ImportRun): void {
  // Handed to the selector, which shows progress until this promise settles. It may run again with
  // the same package after a cancelled import.
  const start = async (choice: AnkiChoice, cards: number, practised: number, signal: AbortSignal) => {
    // Declining returns before anything has changed, and the selector stands as it was.
    if (isLargePackage(opened.summary, cards) && !(await mayEndRecording())) return;
    // From now on the package has to stay open, also while it is asked and before the first notes are written.
    importRunsHere.set(true);
    try {
      const isHistoryErased = await askEraseImportedHistory(practised);
      // isHistoryErased comes after the spread, so the answer just given overrides the false that
      // the selector puts into the choice.
      const result = await importAnkiPackage(opened, { ...choice, isHistoryErased }, currentKnowledgeBaseId(), {
        signal,
        // In percent of the chosen cards: 50 of 200 give 25. The total is not 0, because the
        // selector disables its button then.
        onProgress: (done) => TabSyncedSession.importing.importPercent.set((100 * done) / cards),
      });
      await closePopup();
      await showImportOutcome(outcomeOf(result));
    } catch (error) {
      // A cancelled import is no failure: nothing is said, and the popup keeps the choice for
      // another try.
      if (signal.aborted) return;
      if (error instanceof AnkiImportError) toast.error(error.userMessage);
      else await showImportFailedPopup(translate("Anki package"), error, run);
    } finally {
      // Reached on each way out of the try, also after a cancelled import, so the flag cannot stay
      // set.
      importRunsHere.set(false);
    }
  };
  const selector = (
    <AnkiSelector summary={opened.summary} onImport={start} onCancel={() => void closePopup(true, true)} />
  );
  // The package is closed here and not at the end of an import, so that a second start can still
  // read it.
  const onClose = () => {
    opened.close();
    run.onClose?.();
  };
  showImportPopup(title, selector, { onClose });
}

function outcomeOf(result: AnkiImportResult): ImportOutcome {
  const { addedNotes, addedCards, cardsLeftOut, knownNotes, missingMedia, ...rest } = result;
  const missing = missingMedia.length;
  // The first sentence then already says that all notes are known, so the remarks about known
  // notes are skipped.
  const isNothingNew = addedNotes + addedCards === 0;
  // Each count has one sentence for 1 and one for more, and 0 gives none. With 3 known notes and 1
  // missing sound among new notes, two remarks are left after the filter.
  const remarks = [
    !isNothingNew && knownNotes === 1 && translate("1 note was here already."),
    !isNothingNew && knownNotes > 1 && translate("{{knownNotes, number}} notes were here already.", { knownNotes }),
    cardsLeftOut === 1 &&
      translate("1 card of a further template, or without an answer, was left out; its fields are kept."),
    cardsLeftOut > 1 &&
      translate(
        "{{cardsLeftOut, number}} cards of further templates, or without an answer, were left out; their fields are kept.",
        { cardsLeftOut },
      ),
    missing === 1 && translate("1 picture or sound is missing in the package."),
    missing > 1 && translate("{{missing, number}} pictures and sounds are missing in the package.", { missing }),
  ].filter((remark) => remark !== false);
  const notes = addedNotes === 1 ? translate("1 note") : translate("{{addedNotes, number}} notes", { addedNotes });
  const cards = addedCards === 1 ? translate("1 card") : translate("{{addedCards, number}} cards", { addedCards });
  // For 12 new notes with 15 cards this reads “12 notes and 15 cards imported.”, and the remarks
  // follow in the same text.
  const first = isNothingNew
    ? translate("0 added: all of these notes are here already, and stay as they are.")
    : translate("{{notes}} and {{cards}} imported.", { notes, cards });
  return {
    text: [first, ...remarks].join(" "),
    isToBeRead: remarks.length > 0,
    documentId: rest.firstDeckDocumentId,
    isLarge: rest.isLarge,
  };
}

/** Whether cards that were practised elsewhere are to begin anew. */
async function askEraseImportedHistory(cardCount: number): Promise<boolean> {
  // Without practised cards there is no history to erase, so no question is asked.
  if (cardCount === 0) return false;
  const text =
    "{{cardCount, number}} imported cards have existing spaced repetition history. Do you want to erase this history to start fresh?";
  // Accepting means erasing, so true starts the cards afresh and false keeps their history.
  return confirmUser(translate(text, { cardCount }), {
    title: translate("Erase history on these cards?"),
    acceptButtonLabel: translate("Erase History"),
    cancelButtonLabel: translate("Keep History"),
    buttonKind: "danger",
  });
}
