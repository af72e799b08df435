/*
 * Builds the practice menu of one document from the counts of its cards. The two main entries pass
 * the document to practiseDocument, while the submenu offers four more ways, recorded or not and
 * ordered or not. Those four share one path: they ask the practice gate, note the usage and then
 * begin.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import type { CardCounts } from "./card_counts.ts";
import { priorityMenu } from "./deck_priority.ts";
import { practiceGate, practiseDocument } from "./document_practice.ts";

/** The ways to practise the cards of a document. */
export function practiceMenu(zib: ZibObject, { all, due }: CardCounts): MenuEntry[] {
  // With nothing due the first entry stays visible but disabled. The second has a text of its own
  // for exactly one card, so 1 never appears with the plural.
  return [
    {
      label: translate("Practice {{dueCards, number}} due with spaced repetition", { dueCards: due }),
      dataTest: "practice-due-flashcards",
      disabled: due === 0,
      action: () => void practiseDocument(zib, "due"),
    },
    {
      label:
        all === 1
          ? translate("Practice its 1 flashcard")
          : translate("Practice all {{totalCards, number}} flashcards", { totalCards: all }),
      dataTest: "practice-all-flashcards",
      action: () => void practiseDocument(zib, "all"),
    },
    {
      label: translate("Practice all in another way"),
      options: [...practiceAllMenuOptions(zib), ...practiceAllMenuOptions(zib, { inOrder: true })],
    },
    { label: translate("Show its cards"), dataTest: "show-flashcards", action: () => zib.openFlashcardPage() },
    priorityMenu(zib),
    {
      label: translate("When its cards come back…"),
      // The scheduler's module is loaded when the entry is chosen, so opening the menu doesn't
      // wait for it.
      action: async () => (await import("./mending/document_scheduler.tsx")).openDocumentScheduler(zib),
    },
  ];
}

/** Whether answers change when the cards come back. */
function practiceAllMenuOptions(zib: ZibObject, { inOrder = false } = {}): MenuEntry[] {
  // The gate has to answer before anything else happens. If it refuses, no usage is recorded and
  // no practice starts. The recording isn't awaited, so it can't delay the cards.
  const start = async (begin: (paused: boolean) => void) => {
    const { allow, paused } = await practiceGate(zib);
    if (!allow) return;
    void recordUsage(Trackables.documentSubQueuePractice);
    begin(paused);
  };
  return [
    { heading: inOrder ? translate("In the order of the document") : translate("Practice All Flashcards") },
    {
      label: translate("Record answer choices"),
      description: translate("They decide when you see the cards again. You can safely practice multiple times."),
      // The gate's paused value goes to the unordered calls; the ordered ones take no argument.
      action: () => void start((paused) => (inOrder ? zib.practiceAllInOrder() : zib.practiceAll(paused))),
    },
    {
      label: translate("Don't record answer choices"),
      description: translate("History and dates of the cards stay as they are."),
      action: () =>
        void start((paused) => (inOrder ? zib.practiceAllInOrderWithoutSRS() : zib.practiceAllWithoutSRS(paused))),
    },
  ];
}
