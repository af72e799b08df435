/*
 * Sorts the sections of a plan under their chapters and draws a chapter with its controls.
 * `chaptersOfPlan` numbers the sections, groups them and settles where the title of a part is
 * shown; `ChapterView` takes one such entry as props and the finished list of sections as
 * children. It holds no state of its own: skipping or analyzing goes out to the plan's own
 * modules, and what is seen follows from the props.
 */
import type { ReactNode } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfChapter, LearnPdfSection } from "#client/records/learning_source.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { EyeDisableIcon, EyeEnableIcon } from "#client/ui/icons/icons.ts";
import { startStudyPlan } from "../../plan/pipeline/plan_runs.ts";
import { leaveOutChapter } from "../../plan/state/source_state.ts";

export interface PlannedChapter {
  /** Nothing in a source without chapters. */
  chapter?: LearnPdfChapter;
  /** Where the part begins that it belongs to. */
  partTitle?: string;
  /**
   * `number` counts from 1 through the whole plan, not within the chapter.
   */
  sections: readonly { section: LearnPdfSection; number: number }[];
}

/** Those that have sections, in the order of the plan, and behind them those that have none yet. */
export function chaptersOfPlan(
  sections: readonly LearnPdfSection[],
  chapters: readonly LearnPdfChapter[] = [],
): PlannedChapter[] {
  // Numbers are given before the split, so a section keeps its number wherever its chapter ends
  // up. If the first and third sections belong to one chapter, that chapter shows 1 and 3.
  const numbered = sections.map((section, index) => ({ section, number: index + 1 }));
  // One entry without a `chapter`, even for an empty plan. `ChapterView` draws no heading for it.
  if (chapters.length === 0) return [{ sections: numbered }];
  const planned = chapters.map((chapter) => ({
    chapter,
    sections: numbered.filter(({ section }) => section.chapterIndex === chapter.chapterIndex),
  }));
  // Sections whose `chapterIndex` fits none of the chapters. Without this step they would drop out
  // of the panel.
  const others = numbered.filter(({ section }) =>
    planned.every(({ chapter }) => chapter.chapterIndex !== section.chapterIndex),
  );
  const ordered = [
    ...planned.filter((each) => each.sections.length > 0),
    ...planned.filter((each) => each.sections.length === 0),
  ];
  const partOf = (each?: { chapter: LearnPdfChapter }) => each?.chapter.partDisplayTitle ?? each?.chapter.partTitle;
  // Compared with the neighbour in `ordered`, not in the document. Chapters of parts A, A, B of
  // which the second has no sections come out as A, B, A, and each shows its part title. The first
  // has no neighbour and shows its title if there is one.
  const listed = ordered.map((each, index) => ({
    ...each,
    partTitle: partOf(each) === partOf(ordered[index - 1]) ? undefined : partOf(each),
  }));
  return others.length > 0 ? [{ sections: others }, ...listed] : listed;
}

interface ChapterProps extends PlannedChapter {
  source: ZibObject;
  /** Nobody is at work on the plan, and AI may be used for it. */
  canAnalyze: boolean;
  /** Its sections. */
  children: ReactNode;
}

export function ChapterView({ canAnalyze, chapter, children, partTitle, sections, source }: ChapterProps): ReactNode {
  if (!chapter) return children;
  const { chapterIndex, displayTitle, dontWantToLearn: isLeftOut = false, title } = chapter;
  return (
    <section aria-label={displayTitle ?? title}>
      {partTitle && <h2 className="mt-6 truncate font-medium text-sm zq-clr-content-tertiary">{partTitle}</h2>}
      <header className={`flex min-h-9 items-center gap-1 ${sections.length > 0 && !isLeftOut ? "mt-2" : ""}`}>
        <h3
          className={`min-w-0 flex-1 truncate text-ui ${isLeftOut ? "zq-clr-content-tertiary" : "font-semibold zq-clr-content-secondary"}`}
          title={displayTitle ?? title}
        >
          {displayTitle ?? title}
        </h3>
        {isLeftOut && <span className="me-1 text-sm zq-clr-content-tertiary">{translate("Skipped")}</span>}
        {sections.length === 0 && !isLeftOut && canAnalyze && (
          <Button size="small" onClick={() => void startStudyPlan(source, { chapterIndex })}>
            {translate("Analyze")}
          </Button>
        )}
        <IconButton
          icon={isLeftOut ? EyeEnableIcon : EyeDisableIcon}
          size="small"
          label={isLeftOut ? translate("Include chapter") : translate("Skip chapter")}
          onClick={() => void leaveOutChapter(source._id, chapterIndex, !isLeftOut)}
        />
      </header>
      {!isLeftOut && children}
    </section>
  );
}
