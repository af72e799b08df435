/*
 * Lets the user check a schedule that was read, and then hands the result to storeCourseSchedule.
 * The summary is the hub: its rows open the other steps, and finishing one leads back there,
 * except that the term leads on to the classes. The steps share the term, the excluded classes and
 * the declined items; lectures and counts are derived from these on each render, so an edit shows
 * everywhere at once. Nothing is stored before the button of the summary is pressed.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { formatWallTime, parseDayText } from "#client/model/todos/calendar_days.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { RenameIcon } from "#client/ui/icons/icons.ts";
import { DateField } from "#client/ui/pickers/date_field.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { formatDay } from "../page/course_calendar.tsx";
import type { ScheduleItem } from "../schedule/class_todos.ts";
import { type CourseScheduleAnalysis, summaryOf, today } from "../schedule/read_schedule.ts";
import type { WeeklyClass } from "../schedule/schedule_reply.ts";
import { storeCourseSchedule } from "../schedule/store_schedule.ts";
import { lecturesCoveredBy, lecturesOfTerm, rangesOf, sessionsOf, type Term } from "../schedule/weekly_sessions.ts";

interface ReviewProps {
  course: ZibObject;
  analysis: CourseScheduleAnalysis;
  onStored(added: number): Promise<void>;
}

type Step = "summary" | "term" | "classes" | "lectures" | "exams" | "tasks";

const tracked = <Args extends unknown[]>(label: string, action: (...args: Args) => void) =>
  trackClick("schedule", "CourseScheduleReviewSteps", label, action);

/** What was found, before anything of it is in the calendar. */
export function CourseScheduleReviewSteps({ analysis, course, onStored }: ReviewProps): ReactElement {
  const { summary, todos, weekTopics, weeklyClasses } = analysis;
  const [term, setTerm] = useState<Term>({ start: analysis.termStartDate, end: analysis.termEndDate });
  // Both days must parse and stand in order; the same day twice is allowed. They are compared as
  // text, which is right only for days written year first, as in 2025-09-01 before 2025-12-12.
  const isTermKnown = !!parseDayText(term.start) && !!parseDayText(term.end) && term.start! <= term.end!;
  // Only the first render decides: weekly classes without a usable term ask for it at once.
  // Filling in the dates later does not move the user on, Done does.
  const [step, setStep] = useState<Step>(weeklyClasses.length > 0 && !isTermKnown ? "term" : "summary");
  // Holds the very objects of the analysis, like the declined items below, and is searched by
  // identity. A copied class or item would count as wanted again.
  const [excluded, setExcluded] = useState<readonly WeeklyClass[]>([]);
  const [declined, setDeclined] = useState<readonly ScheduleItem[]>([]);
  const [isBusy, setBusy] = useState(false);

  // Today still counts as to come, and so does an item without a date. Past exams and tasks are
  // left out of the lists and the count.
  const isToCome = ({ dueDate }: ScheduleItem) => !dueDate || dueDate >= today();
  const dated = todos.filter(({ dueDate, kind }) => kind === "lecture" && dueDate);
  const exams = todos.filter((item) => item.kind === "exam" && isToCome(item));
  const tasks = todos.filter((item) => item.kind === "task" && isToCome(item));
  const wantedLectures = dated.filter((item) => !declined.includes(item));
  const classes = weeklyClasses.filter((each) => !excluded.includes(each));
  // Without a known term the weekly classes add nothing, and only lectures that carry their own
  // date remain.
  const lectures = isTermKnown ? lecturesOfTerm(wantedLectures, classes, weekTopics, term) : wantedLectures;
  // An undated exam is listed with its checkbox but adds no date. With 20 lectures, no tasks and
  // three exams, one undated and one declined, the count is 20 + 1 = 21.
  const wantedOf = (items: readonly ScheduleItem[]) => items.filter((item) => item.dueDate && !declined.includes(item));
  const count = lectures.length + wantedOf(exams).length + wantedOf(tasks).length;

  const store = async () => {
    setBusy(true);
    try {
      // The lectures already lack the declined ones. Exams and tasks go along whole, also the past
      // and the declined, and storeCourseSchedule gets the declined separately. The summary is
      // made anew because this list differs from the one that was read.
      const kept = [...lectures, ...todos.filter(({ kind }) => kind !== "lecture")];
      const stored = { ...analysis, todos: kept, summary: summaryOf(kept, summary.sourceZibId) };
      await storeCourseSchedule(course, stored, declined);
      await onStored(count);
    } catch (error) {
      toast.error(messageOf(error));
      // Only a failure frees the button. After a success it stays blocked while the popup goes
      // away, so a second click cannot store the dates twice.
      setBusy(false);
    }
  };
  // Serves lectures, exams and deadlines alike; ticking writes to the one declined list. The
  // coverage of an exam is worked out from the lectures still wanted, so declining a lecture can
  // change that hint.
  const list = (title: string, items: readonly ScheduleItem[]) => (
    <ReviewStep title={title} onDone={() => setStep("summary")}>
      <ul className="flex max-h-80 flex-col gap-3 overflow-y-auto">
        {items.map((item) => (
          <li key={`${item.title} ${item.dueDate} ${item.dueTime}`}>
            <Checkbox
              checked={!declined.includes(item)}
              onChange={tracked("Item", () => setDeclined((before) => toggled(before, item)))}
              label={item.title}
              hint={[describeDate(item), item.kind === "exam" && describeCoverage(item, exams, lectures)]
                .filter(Boolean)
                .join(" · ")}
            />
          </li>
        ))}
      </ul>
    </ReviewStep>
  );
  if (step === "lectures") return list(translate("Lectures"), dated);
  if (step === "exams") return list(translate("Exams"), exams);
  if (step === "tasks") return list(translate("Deadlines"), tasks);
  // Done waits for a valid term and leads on to the classes, whose session counts need it.
  // Skipping goes straight to the summary.
  if (step === "term") {
    return (
      <ReviewStep
        title={translate("When does the term begin and end?")}
        subtitle={translate("The schedule names weekly classes, but not for how long.")}
        isDisabled={!isTermKnown}
        onDone={() => setStep("classes")}
        onSkip={() => setStep("summary")}
      >
        <div className="flex gap-3 *:flex-1">
          <DateField
            label={translate("First day")}
            // It may have begun.
            meant="near"
            value={term.start ?? ""}
            onChange={(start) => setTerm({ ...term, start })}
          />
          <DateField
            label={translate("Last day")}
            after={term.start}
            value={term.end ?? ""}
            onChange={(end) => setTerm({ ...term, end })}
          />
        </div>
      </ReviewStep>
    );
  }
  // Reached only with a known term: the term step blocks Done until then, and the summary sends
  // the user to the term first.
  if (step === "classes") {
    return (
      <ReviewStep title={translate("Which classes do you go to?")} onDone={() => setStep("summary")}>
        <div className="flex flex-col gap-3">
          {weeklyClasses.map((each) => (
            <WeeklyClassRow
              key={`${each.title} ${each.days} ${each.startTime}`}
              weeklyClass={each}
              term={term}
              isIncluded={!excluded.includes(each)}
              onChange={() => setExcluded((before) => toggled(before, each))}
            />
          ))}
        </div>
      </ReviewStep>
    );
  }
  return (
    <ReviewStep title={translate("What we found")} subtitle={analysis.termEndDateEvidence && termOf(term)}>
      <div>
        {weeklyClasses.length > 0 && (
          <SummaryRow
            label={translate("Weekly classes")}
            value={isTermKnown ? classes.map(({ title }) => title).join(", ") : translate("The term is not known")}
            onEdit={() => setStep(isTermKnown ? "classes" : "term")}
          />
        )}
        <SummaryRow
          label={translate("Lectures")}
          value={describeCount(lectures)}
          onEdit={dated.length > 0 ? () => setStep("lectures") : undefined}
        />
        <SummaryRow
          label={translate("Exams")}
          value={describeCount(exams.filter((item) => !declined.includes(item)))}
          onEdit={exams.length > 0 ? () => setStep("exams") : undefined}
        />
        <SummaryRow
          label={translate("Deadlines")}
          value={describeCount(tasks.filter((item) => !declined.includes(item)))}
          onEdit={tasks.length > 0 ? () => setStep("tasks") : undefined}
        />
      </div>
      <Missing analysis={analysis} />
      <Button
        kind="primary"
        className="self-end"
        isLoading={isBusy}
        disabled={isBusy || todos.length + lectures.length === 0}
        onClick={() => void store()}
      >
        {translate("Add to the calendar")}
      </Button>
    </ReviewStep>
  );
}

/** What will not be in the calendar though it stands in the schedule. */
function Missing({ analysis }: { analysis: CourseScheduleAnalysis }): ReactNode {
  const { summary, todos, truncated } = analysis;
  // The last in the order of the list, which need not be the latest day.
  const date = todos.findLast(({ dueDate }) => dueDate)?.dueDate;
  const { undatedLectureCount: count } = summary;
  const notes = [
    truncated &&
      date &&
      translate("The schedule was too long to read completely. The last item found is on {{date}}.", {
        date: formatDay(date),
      }),
    count === 1 && translate("One lecture has no date, and is left out."),
    count > 1 && translate("{{count, number}} lectures have no date, and are left out.", { count }),
  ].filter(Boolean);
  return notes.map((note) => (
    <p key={String(note)} className="text-sm zq-clr-content-warning">
      {note}
    </p>
  ));
}

interface ReviewStepProps {
  title: string;
  subtitle?: ReactNode;
  isDisabled?: boolean;
  children: ReactNode;
  onDone?(): void;
  onSkip?(): void;
}

/**
 * Without onDone there is no row of buttons, and the summary brings its own. isDisabled holds back
 * Done but not the skip.
 */
function ReviewStep({ children, isDisabled, onDone, onSkip, subtitle, title }: ReviewStepProps): ReactElement {
  return (
    <div className="flex flex-col gap-5">
      <header className="text-center">
        <h3 className="font-semibold text-xl">{title}</h3>
        {subtitle && <p className="mt-1 text-ui zq-clr-content-secondary">{subtitle}</p>}
      </header>
      {children}
      {onDone && (
        <div className="flex justify-end gap-2">
          {onSkip && (
            <Button kind="quiet" onClick={onSkip}>
              {translate("Without them")}
            </Button>
          )}
          <Button kind="primary" disabled={isDisabled} onClick={tracked("Done", onDone)}>
            {translate("Done")}
          </Button>
        </div>
      )}
    </div>
  );
}

function SummaryRow({ label, onEdit, value }: { label: string; value: string; onEdit?(): void }): ReactElement {
  return (
    <div className="flex min-h-11 items-center gap-4 border-b text-ui">
      <span className="w-32 shrink-0 zq-clr-content-secondary">{label}</span>
      <span className="min-w-0 flex-1 truncate font-medium">{value}</span>
      {onEdit && (
        <IconButton
          icon={RenameIcon}
          label={`${translate("Edit")}: ${label}`}
          onClick={tracked(`Edit ${label}`, onEdit)}
        />
      )}
    </div>
  );
}

interface WeeklyClassRowProps {
  weeklyClass: WeeklyClass;
  term: Term;
  isIncluded: boolean;
  onChange(): void;
}

/**
 * The sessions are counted for this class alone over the whole term, and shown only while it is
 * ticked.
 */
function WeeklyClassRow({ isIncluded, onChange, term, weeklyClass }: WeeklyClassRowProps): ReactElement {
  const { days, endTime, startTime, title } = weeklyClass;
  const time = [startTime, endTime].flatMap((each) => (each ? formatWallTime(each) : [])).join("–");
  return (
    <div className="flex items-start justify-between gap-4">
      <Checkbox
        checked={isIncluded}
        onChange={tracked("Weekly class", onChange)}
        label={title}
        hint={[days.map(nameOfDay).join(", "), time].filter(Boolean).join(" ")}
      />
      {isIncluded && (
        <span className="shrink-0 text-sm zq-clr-content-secondary">
          {translate("{{count, number}} sessions", { count: sessionsOf([weeklyClass], term).length })}
        </span>
      )}
    </div>
  );
}

/**
 * Gives a new array, as React needs to see a change. With [a, b], toggling a gives [b], and
 * toggling it again gives [b, a].
 */
const toggled = <T,>(list: readonly T[], entry: T): T[] =>
  list.includes(entry) ? list.filter((each) => each !== entry) : [...list, entry];

/** In the user's language. */
function nameOfDay(code: string): string {
  // Two letters are enough: "Wednesday" and "WE" both give 3, hence the 5th of January 2000, a
  // Wednesday.
  const index = ["su", "mo", "tu", "we", "th", "fr", "sa"].indexOf(code.trim().slice(0, 2).toLowerCase());
  // The 2nd of January 2000 was a Sunday.
  const day = new Date(2000, 0, 2 + index);
  // A code that fits no day is shown as it came. Date and formatting both use local time, so the
  // weekday cannot shift.
  return index < 0 ? code : day.toLocaleDateString(getInterfaceLocale(), { weekday: "short" });
}

const termOf = ({ end, start }: Term) => [start, end].flatMap((day) => (day ? formatDay(day) : [])).join(" – ");

const describeDate = ({ dueDate, dueTime }: ScheduleItem) =>
  dueDate ? [formatDay(dueDate), dueTime].filter(Boolean).join(", ") : translate("Without a date");

function describeCoverage(
  exam: ScheduleItem,
  exams: readonly ScheduleItem[],
  lectures: readonly ScheduleItem[],
): string | undefined {
  // Empty unless the exam has both a coverage and a date; the hint then leaves it out.
  const numbers = exam.coverage && exam.dueDate ? rangesOf(lecturesCoveredBy(exam, exams, lectures)) : "";
  return numbers ? translate("Lectures {{numbers}}", { numbers }) : undefined;
}

function describeCount(items: readonly ScheduleItem[]): string {
  if (items.length === 0) return translate("None");
  // Sorted as text, which is order in time for days written year first. The set merges equal ends,
  // so a single day is not shown as a span. Days 2025-09-03, 2025-09-01 and 2025-09-01 give the
  // count 3 and a span from the 1st to the 3rd; without dates only the count remains.
  const days = items.flatMap(({ dueDate }) => dueDate ?? []).sort();
  const span = [...new Set([days[0], days.at(-1)])].flatMap((day) => (day ? formatDay(day) : [])).join(" – ");
  return [translate("{{count, number}}", { count: items.length }), span].filter(Boolean).join(", ");
}
