/*
 * Draws how far somebody has come with a source: a strip and buttons above its sections, a row
 * that counts learned sections, and a chip for the mastery of one section. The overview reads the
 * lesson state from the source's children, sums it up against the sections, and from that decides
 * whether to offer going on or practising. It also works out when the source was last studied and
 * hands that to the strip, which adds it to the facts of the course. The row and the chip keep no
 * state and draw only the numbers they are given.
 */
import type { ReactElement, ReactNode } from "react";
import { daysBetween } from "#client/model/todos/calendar_days.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { BookOpenTextIcon } from "#client/ui/icons/icons.ts";
import { openLessonSection } from "../../lessons/open_lesson.ts";
import { readPdfLessonState, summarizeSectionLearning } from "../../lessons/sections/lesson_states.ts";
import { practiceSectionFlashcards } from "../../lessons/sections/practise_sections.ts";
import { coursesOfSources } from "../../needs.ts";

interface LearningOverviewProps {
  source: ZibObject;
  sections: readonly LearnPdfSection[];
  /** The section that shows what can be done with it. */
  openId?: string | null;
}

/** Above the sections of a source: its course, and how to go on where somebody has begun. */
export function LearningOverview(props: LearningOverviewProps): ReactElement {
  const { openId, source, sections } = props;
  const lessons = useReactive(
    () => readPdfLessonState(source.childrenZibAsyncReactive()),
    [source],
    "LearningOverview.lessons",
  );
  const practice = useAsyncAction(() => practiceSectionFlashcards(source, sections, lessons));
  const learning = summarizeSectionLearning(sections, lessons);
  // Offered only when something has been started and not all is learned. The section that is
  // already open is left out, since it shows its own actions; with no openId nothing is held back.
  const toResume =
    learning.kind !== "learned" && learning.started && learning.resume.sectionId !== openId
      ? learning.resume
      : undefined;
  // One section with flashcards is enough for the practice button, though the action is handed all
  // sections.
  const hasCards = sections.some(({ flashcardsDocZibId }) => flashcardsDocZibId);
  // The strip draws nothing for a source without a course. If there are no buttons either, the box
  // has no children, and empty:hidden takes it away together with its margin.
  return (
    <div className="mb-4 flex flex-col gap-2 empty:hidden">
      <NextLearnSyllabusStrip source={source} studiedAt={lastStudyOf(sections)} />
      {(hasCards || toResume) && (
        <div className="flex flex-wrap gap-2">
          {toResume && (
            <Button onClick={() => void openLessonSection(source, toResume)}>
              <span className="max-w-[220px] truncate">
                {translate("Continue “{{title}}”", { title: toResume.title })}
              </span>
            </Button>
          )}
          {hasCards && (
            <Button isLoading={practice.isLoading} onClick={() => void practice.run()}>
              {translate("Practice all sections")}
            </Button>
          )}
        </div>
      )}
    </div>
  );
}

/** What somebody learns changes its section. The plan also changes when more of the source is analyzed. */
function lastStudyOf(sections: readonly LearnPdfSection[]): number | undefined {
  // Only sections with at least one progress value that is exactly true count, so a newer change
  // to an untouched section is ignored: begun sections changed at 500 and 900 and an untouched one
  // at 1200 give 900.
  const begun = sections.filter(({ progress }) => Object.values(progress).includes(true));
  // The extra 0 matters when nothing has been begun: Math.max of no numbers is -Infinity, which
  // would pass as a time. With it the result is 0, which becomes undefined, as it does when no
  // begun section has a time.
  return Math.max(...begun.map(({ updatedAt = 0 }) => updatedAt), 0) || undefined;
}

/** Leads from a source to the course that it belongs to. */
function NextLearnSyllabusStrip(props: { source: ZibObject; studiedAt?: number }): ReactElement | null {
  const { source, studiedAt } = props;
  // Has to run before the early return below, because hooks must be called in the same order on
  // every render.
  const course = useReactive(() => coursesOfSources().courseOf(source), [source], "useNextLearnSyllabusCourse");
  if (!course) return null;
  const { daysUntilExam, examCount, lectureCount, open, title } = course;
  // Facts that don't apply end up false or undefined and are filtered out before joining. A known
  // exam day takes the place of the number of exams. It is compared with undefined because 0 is a
  // real value, the exam being today. Three lectures, an exam in 5 days and study 2 days ago give
  // "3 lectures · Exam in 5 days · Studied 2 days ago".
  const facts = [
    lectureCount === 1 && translate("1 lecture"),
    lectureCount > 1 && translate("{{count, number}} lectures", { count: lectureCount }),
    daysUntilExam === undefined && examCount === 1 && translate("1 exam"),
    daysUntilExam === undefined && examCount > 1 && translate("{{count, number}} exams", { count: examCount }),
    daysUntilExam !== undefined && textOfExam(daysUntilExam),
    studiedAt !== undefined && textOfStudy(daysBetween(new Date(studiedAt), new Date(currentTimeMs()))),
  ].filter(Boolean);
  return (
    <div className="-mx-2 flex items-center gap-2 text-ui zq-clr-content-secondary">
      <button
        type="button"
        className="flex min-w-0 items-center gap-2 rounded-sm px-2 py-1 text-start hover:zq-clr-background-secondary"
        onClick={open}
      >
        <BookOpenTextIcon size={15} className="shrink-0" />
        <span className="shrink-0">{translate("Syllabus")}</span>
        <span className="truncate font-medium zq-clr-content-primary">{title}</span>
        {facts.length > 0 && <span className="shrink-0">{facts.join(" · ")}</span>}
      </button>
    </div>
  );
}

function textOfStudy(days: number): string | undefined {
  // Study on the same day gives no text, and the strip then drops this fact.
  if (days < 1) return undefined;
  return days === 1 ? translate("Studied yesterday") : translate("Studied {{count, number}} days ago", { count: days });
}

function textOfExam(days: number): string {
  if (days === 0) return translate("Exam today");
  return days === 1 ? translate("Exam tomorrow") : translate("Exam in {{count, number}} days", { count: days });
}

/**
 * The counts are drawn as given, so the caller decides which sections belong to the total. A total
 * of 0 gives an empty bar instead of a division by zero; 3 of 4 fills 75 percent.
 */
export function SectionProgressRow(props: { finished: number; total: number; updatedAt?: number }): ReactElement {
  const { finished, total, updatedAt } = props;
  // Without a time, or with 0, this stays falsy and the text without a date is used. Otherwise the
  // date follows the language of the interface, not that of the browser.
  const date =
    updatedAt && new Date(updatedAt).toLocaleDateString(getInterfaceLocale(), { month: "short", day: "numeric" });
  return (
    <span className="flex items-center gap-2 text-sm tabular-nums zq-clr-content-secondary">
      <ProgressBar
        className="w-16! shrink-0"
        aria-label={translate("Sections learned")}
        percentage={total === 0 ? 0 : (100 * finished) / total}
      />
      {date
        ? translate("{{finished, number}} of {{total, number}} · {{date}}", { finished, total, date })
        : translate("{{finished, number}} of {{total, number}}", { finished, total })}
    </span>
  );
}

/**
 * The two counts must not overlap, and together they must not exceed the total, because what is
 * left over is shown as not asked yet.
 */
interface SectionMastery {
  total: number;
  right: number;
  /** Answered wrongly, and not read since. */
  review: number;
}

/** How much of a section one has shown to know. What the numbers mean stands in its tooltip. */
export function SectionMasteryChip({ mastery }: { mastery: SectionMastery }): ReactElement {
  const { right, review, total } = mastery;
  // Of 8 with 3 right and 2 to review, 37.5 is rounded to 38 percent for the text and the green
  // part. The orange part takes 25 percent unrounded, and the legend counts the other 3 as not
  // asked. A total of 0 gives 0 percent.
  const percent = total === 0 ? 0 : Math.round((100 * right) / total);
  const details = (
    <ul className="flex flex-col gap-1">
      <MasteryLegendRow dotClassName="bg-(--hue-green)" label={translate("Mastered")} count={right} />
      <MasteryLegendRow dotClassName="bg-(--hue-orange)" label={translate("To review")} count={review} />
      <MasteryLegendRow
        dotClassName="bg-(--hue-gray)"
        label={translate("Not asked yet")}
        count={total - right - review}
      />
    </ul>
  );
  // The button has no click action of its own. As a button it can be reached with the keyboard,
  // which a plain span can't.
  return (
    <Tooltip label={details} placement="bottom-start" openDelay={150} maxWidth={340}>
      <button
        type="button"
        aria-label={translate("{{percent, number}}% of this section mastered", { percent })}
        className="flex items-center gap-2 text-sm tabular-nums zq-clr-content-secondary"
      >
        <span className="flex h-1.5 w-16 overflow-hidden rounded-full bg-(--border-strong)">
          <span className="bg-(--hue-green)" style={{ width: `${percent}%` }} />
          <span className="bg-(--hue-orange)" style={{ width: `${(100 * review) / Math.max(1, total)}%` }} />
        </span>
        {review > 0
          ? translate("{{percent, number}}% mastered · {{count, number}} to review", { percent, count: review })
          : translate("{{percent, number}}% mastered", { percent })}
      </button>
    </Tooltip>
  );
}

/**
 * Green and orange come in as the same colour variables that fill the bar of the chip, so a change
 * of colour there has to be made in both places for the legend to fit.
 */
function MasteryLegendRow(props: { dotClassName: string; label: ReactNode; count: number }): ReactElement {
  const { count, dotClassName, label } = props;
  return (
    <li className="flex items-center gap-2">
      <span className={`size-2 rounded-full ${dotClassName}`} />
      <span className="flex-1">{label}</span>
      <span className="tabular-nums">{translate("{{count, number}}", { count })}</span>
    </li>
  );
}
