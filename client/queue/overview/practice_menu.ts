/*
 * Builds the menu of what can be done with a document's cards: ways to practise them, then showing
 * them, the exam, the priority and the schedule. The caller passes the counts in, so the labels
 * and the disabled state are those of the moment the menu was built. The first two entries leave
 * everything to practiseDocument, whereas the submenu asks practiceGate itself before it starts
 * the document's own methods.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import type { CardCounts } from "../card_counts.ts";
import { priorityMenu } from "../deck_priority.ts";
import { practiceGate, practiseDocument } from "../document_practice.ts";
import { flashcardScreens } from "../needs.ts";
import { practiceAllMenuOptions, practiceKindDescription } from "../practice_kinds.tsx";

/** The ways to practise the cards of a document. */
export function practiceMenu(zib: ZibObject, { all, due }: CardCounts): MenuEntry[] {
  return [
    {
      label: translate("Practice {{dueCards, number}} due with spaced repetition", { dueCards: due }),
      dataTest: "practice-due-flashcards",
      disabled: due === 0,
      tooltip: practiceKindDescription("practiceWithSRS"),
      action: () => void practiseDocument(zib, "due"),
    },
    {
      label:
        all === 1
          ? translate("Practice its 1 flashcard")
          : translate("Practice all {{totalCards, number}} flashcards", { totalCards: all }),
      dataTest: "practice-all-flashcards",
      tooltip: practiceKindDescription("practiceAll"),
      action: () => void practiseDocument(zib, "all"),
    },
    {
      label: translate("Practice all in another way"),
      options: [...practiceAllOf(zib, false), ...practiceAllOf(zib, true)],
    },
    { label: translate("Show its cards"), dataTest: "show-flashcards", action: () => zib.openFlashcardPage() },
    ...examEntry(zib),
    priorityMenu(zib),
    {
      label: translate("When its cards come back…"),
      // The scheduler's module is loaded on the click, so building the menu does not pull it in.
      action: async () => (await import("../schedules/document_scheduler.tsx")).openDocumentScheduler(zib),
    },
  ];
}

/** Its date and its plan. */
function examEntry(zib: ZibObject): MenuEntry[] {
  const { openExamSetup } = flashcardScreens();
  const label = zib.getExamDate() ? translate("Change the exam…") : translate("Exam…");
  // Without a setup screen the list is empty, and spreading it into the menu leaves no entry
  // behind.
  return openExamSetup ? [{ label, action: () => openExamSetup(zib) }] : [];
}

/** All cards of a document. */
function practiceAllOf(zib: ZibObject, inOrder: boolean): MenuEntry[] {
  // The gate comes first: a refusal ends here, before any use is recorded or practice begins.
  const start = async (isRecorded: boolean) => {
    const { allow, paused } = await practiceGate(zib);
    if (!allow) return;
    void recordUsage(Trackables.documentSubQueuePractice);
    // Two choices give four methods. Only the unordered ones take paused from the gate: unrecorded
    // and not in order, for instance, calls practiceAllWithoutSRS(paused).
    if (isRecorded) inOrder ? zib.practiceAllInOrder() : zib.practiceAll(paused);
    else inOrder ? zib.practiceAllInOrderWithoutSRS() : zib.practiceAllWithoutSRS(paused);
  };
  return practiceAllMenuOptions({ inOrder, start: ({ isRecorded }) => void start(isRecorded) });
}
