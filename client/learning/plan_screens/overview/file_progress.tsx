/*
 * Shows one file's learning progress as a short reason, a count of learned sections or the
 * caller's own content. The reasons are tested first, and a total of zero is the sign that there
 * is nothing to count.
 */
import type { ReactNode } from "react";
import { getLearningContentReactive } from "#client/model/payloads/learning_content.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { readPdfLessonState, summarizeSectionLearning } from "../../lessons/sections/lesson_states.ts";
import { getLearnPdfSectionsInDocumentOrder, mergeLearnPdfState } from "../../plan/state/source_state.ts";
import { SectionProgressRow } from "./learning_overview.tsx";

/** How many sections of a file are learned, or why nobody learns it. `children` where it has no study plan. */
export function FileProgress({ children, file }: { file: ZibObject; children: ReactNode }): ReactNode {
  const { finished, reason, total } = useReactive(
    () => {
      const stored = file.reactOnUpdates() ?? file;
      const state = mergeLearnPdfState(file._id, stored);
      // The shared starting point of every result. Returned as it is, its total of 0 makes the
      // component show the children.
      const nothing = { finished: 0, total: 0, reason: undefined };
      // This test stands before the one for skipping, so a file that is both known and skipped
      // reads "Known".
      if (state?.contentFamiliarity === "know_well") return { ...nothing, reason: translate("Known") };
      if (stored[ZibFieldKeys.LEARN_PDF_SKIP_LEARNING]) return { ...nothing, reason: translate("Skipped") };
      if (!state?.sectionOrder.length) return nothing;
      const { sections } = getLearningContentReactive(file);
      // Unwanted sections leave both numbers: with five sections, one of them unwanted and three
      // learned, the row says 3 of 4. If none is wanted, the total is 0 and the children show.
      const wanted = getLearnPdfSectionsInDocumentOrder(state, sections).filter((each) => !each.dontWantToLearn);
      const learning = summarizeSectionLearning(wanted, readPdfLessonState(file.childrenZibAsyncReactive()));
      const learned = learning.kind === "partly_learned" ? learning.learned.length : 0;
      return { ...nothing, finished: learning.kind === "learned" ? wanted.length : learned, total: wanted.length };
    },
    [file],
    "FileProgress",
  );
  if (reason) return <span className="text-sm zq-clr-content-tertiary">{reason}</span>;
  return total > 0 ? <SectionProgressRow finished={finished} total={total} /> : children;
}
