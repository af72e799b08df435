import { addCommands } from "#client/editor/commands/feature_commands.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";

/** For screens that lead to an exam. Without a deck the user chooses one. `addsExam`: another one on some documents of it. */
export const openExamSetup = async (deck?: ZibObject, options?: { addsExam?: boolean }): Promise<void> =>
  (await import("./setup/open_exam_setup.tsx")).openExamSchedulerForDeck(deck, options);

export const openSemesterPriorities = async (folders: readonly ZibObject[]): Promise<void> =>
  (await import("./semester/semester_popup.tsx")).openSemesterPrioritiesPopup(folders);

export function provideExams(): void {
  addCommands({
    newExam: {
      row: {
        name: "New Exam",
        category: "Document",
        quickCode: "",
        when: "cards",
        keywords: "create test schedule date plan",
        isOmnibarOnly: true,
      },
      action: { opens: true, run: () => openExamSetup() },
    },
    examDate: {
      action: {
        opens: true,
        async run(lookup) {
          await lookup.settle();
          const [zib] = lookup.zibs;
          if (zib) await openExamSetup(documentAround(zib));
        },
      },
    },
  });
}

/** Nobody has an exam in a single line. */
function documentAround(zib: ZibObject): ZibObject {
  if (zib.isTaggedAsDocument()) return zib;
  return zib.firstAncestorMatchingPredicate((ancestor) => ancestor.isTaggedAsDocument()) ?? zib;
}
