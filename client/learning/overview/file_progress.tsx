/*
 * Counts the learned sections of a file and shows them as a progress row, or the children when
 * there is nothing to count. The count is reactive.
 */
import type { ReactNode } from "react";
import { getLearningContentReactive } from "#client/model/payloads/learning_content.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { getLearnPdfSectionsInDocumentOrder, mergeLearnPdfState } from "../state/source_state.ts";
import { SectionProgressRow } from "./learning_overview.tsx";
import { readPdfLessonState, summarizeSectionLearning } from "./lesson_states.ts";

/** How many sections of a file are learned. `children` where it has no study plan. */
export function FileProgress({ children, file }: { file: ZibObject; children: ReactNode }): ReactNode {
  const { finished, total } = useReactive(
    () => {
      const state = mergeLearnPdfState(file._id, file.reactOnUpdates() ?? file);
      if (!state?.sectionOrder.length) return { finished: 0, total: 0 };
      const { sections } = getLearningContentReactive(file);
      // Unwanted sections leave both numbers: of 10 with 2 unwanted, the total is 8. When none is
      // wanted the total is 0, and the children appear.
      const wanted = getLearnPdfSectionsInDocumentOrder(state, sections).filter((each) => !each.dontWantToLearn);
      const learning = summarizeSectionLearning(wanted, readPdfLessonState(file.childrenZibAsyncReactive()));
      // Just the partly learned kind is read for its list. A fully learned file takes the number
      // of wanted sections below, and other kinds give 0.
      const learned = learning.kind === "partly_learned" ? learning.learned.length : 0;
      return { finished: learning.kind === "learned" ? wanted.length : learned, total: wanted.length };
    },
    [file],
    "FileProgress",
  );
  return total > 0 ? <SectionProgressRow finished={finished} total={total} /> : children;
}
