/*
 * Shows what there is to learn for an exam, one block for each document, and opens a section when
 * its row is pressed. `StudyList` waits for the groups, then draws for each a heading with its
 * progress and a row for each section. The finished count goes by `isDone`, while the tick in a
 * row goes by `isLearningProjectSectionItemOpen`.
 */
import type { ReactElement } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { CheckIcon, ChevronRightIcon } from "#client/ui/icons/icons.ts";
import {
  buildLearningProjectSectionGroups,
  isLearningProjectSectionItemOpen,
  type LearningProjectSectionItem,
  openLearningProjectSectionItem,
} from "../../plan/state/project_sections.ts";
import { SectionProgressRow } from "./learning_overview.tsx";

/** What is to be learnt for an exam, document by document. A press opens a piece. */
export function StudyList({ exam }: { exam: ZibObject }): ReactElement {
  // Tied to `exam`, so another exam gets its own groups. A value that isn't there yet is falsy and
  // shows the spinner; an empty array is truthy, passes that check and comes to the message below.
  const groups = useAsync(() => buildLearningProjectSectionGroups(exam), [exam]);
  if (!groups) return <CenteredSpinner />;
  if (groups.length === 0) {
    return <p className="text-ui zq-clr-content-secondary">{translate("There is nothing new to learn.")}</p>;
  }
  return (
    <>
      {groups.map(({ documentZib, relativePathTitle, sections }) => (
        <section key={documentZib._id} className="mb-6">
          <div className="mb-1 flex items-center gap-3">
            <h3 className="min-w-0 flex-1 truncate font-semibold text-ui">{relativePathTitle}</h3>
            <SectionProgressRow finished={sections.filter(({ isDone }) => isDone).length} total={sections.length} />
          </div>
          <ul>
            {sections.map((item) => (
              <Piece key={item.id} item={item} />
            ))}
          </ul>
        </section>
      ))}
    </>
  );
}

function Piece({ item }: { item: LearningProjectSectionItem }): ReactElement {
  // Only a piece that is no longer open gets the tick and the paler title. The slot for the tick
  // keeps its width when empty, so the titles stay in line.
  const isOpen = isLearningProjectSectionItemOpen(item);
  return (
    <li>
      <button
        type="button"
        className="flex min-h-9 w-full items-center gap-3 border-b text-start text-ui hover:zq-clr-background-secondary"
        onClick={() => void openLearningProjectSectionItem(item)}
      >
        <span className="w-4 shrink-0 zq-clr-content-success">
          {!isOpen && <CheckIcon size={16} aria-label={translate("Done")} />}
        </span>
        <span className={`min-w-0 flex-1 truncate ${isOpen ? "" : "zq-clr-content-secondary"}`}>{item.title}</span>
        <ChevronRightIcon size={14} className="zq-clr-content-tertiary rtl:-scale-x-100" />
      </button>
    </li>
  );
}
