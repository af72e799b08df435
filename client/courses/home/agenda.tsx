/*
 * Draws two sections of a study page: the deadlines of the day as a list, and other ways to study
 * as a row of pills. The list shows what its caller has chosen and sorted, while the pills come
 * from useStudyOptions, which looks them up from the same kind of deadlines. In both, a click
 * passes through trackClick under a name for the count and then opens the deadline or the option.
 */
import type { ReactElement, ReactNode } from "react";
import { formatWallTime } from "#client/model/todos/calendar_days.ts";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { ScrolledRow } from "#client/ui/controls/scrolled_row.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { openDeadline } from "../needs.ts";
import { DeadlineIcon, formatDay } from "../page/course_calendar.tsx";
import type { CourseDeadline } from "../record/all_courses.ts";
import { nameOfOption, useStudyOptions } from "./study_options.ts";

interface TodaysAgendaProps {
  /**
   * Already filtered and sorted by the caller. They are drawn in the order given, so overdue ones
   * stand first only if they come first here.
   */
  deadlines: readonly CourseDeadline[];
  /**
   * Compared with the day of a deadline as text, so both need the same form, one whose text order
   * is the order of the days.
   */
  today: string;
}

/** What is on today, in the order of its times, behind what should have been done before. */
export function TodaysAgenda({ deadlines, today }: TodaysAgendaProps): ReactElement | null {
  // An empty day leaves out the heading too. The pills below then become the first section.
  if (deadlines.length === 0) return null;
  // The label has three cases, and the past day is tested first: a time alone would read as a time
  // of today. If today is Nov 5, a task of Nov 3 at 10:00 shows its date, one of today at 10:00
  // shows the time, and one of today without a time shows "All day".
  return (
    <section className="mt-8">
      <h2 className="mb-2 font-semibold text-ui">{translate("Today")}</h2>
      {deadlines.map((deadline) => (
        <StudyAgendaLine
          key={deadline.id}
          label={
            deadline.day < today
              ? formatDay(deadline.day)
              : deadline.time
                ? formatWallTime(deadline.time)
                : translate("All day")
          }
          icon={<DeadlineIcon {...deadline} />}
          title={deadline.title}
          detail={deadline.courseName}
          choice={deadline.kind}
          onOpen={() => openDeadline(deadline)}
        />
      ))}
    </section>
  );
}

interface StudyAgendaLineProps {
  label: string;
  icon: ReactNode;
  title: string;
  detail?: string;
  /** Named in the count of clicks. */
  choice: string;
  /**
   * Stands beside the button and not inside it, so a click here does not run onOpen.
   */
  right?: ReactNode;
  onOpen(): void;
}

function StudyAgendaLine({ choice, detail, icon, label, onOpen, right, title }: StudyAgendaLineProps): ReactElement {
  // The label has a fixed width so that the titles line up below each other. A long title is cut
  // after two lines and may break within a word.
  return (
    <div className="flex min-h-9 items-center gap-3 text-base">
      <span className="w-14 shrink-0 text-sm tabular-nums zq-clr-content-tertiary">{label}</span>
      {icon}
      <button
        type="button"
        className="line-clamp-2 min-w-0 my-1.5 flex-1 text-start [overflow-wrap:anywhere]"
        onClick={trackClick("session", "StudyAgendaLine", `Open ${choice}`, onOpen)}
      >
        <span className="font-medium">{title}</span>
        {detail && <span className="ms-2 text-sm zq-clr-content-tertiary">{detail}</span>}
      </button>
      {right}
    </div>
  );
}

/** Other ways to study, in one row. Where nothing stands above it, it is the first way. */
export function StudyPlanOptionPills({
  deadlines,
  isFirst,
  today,
}: {
  /** In the order of their days. */
  deadlines: readonly CourseDeadline[];
  /**
   * Changes the heading and nothing else; the options are the same either way.
   */
  isFirst: boolean;
  today: string;
}): ReactElement {
  // Empty until all lookups have answered. Meanwhile the heading stands over an empty row, whose
  // least height equals that of a pill, so that what is below does not move when they appear.
  const options = useStudyOptions({ deadlines, today });
  return (
    <section className="mt-8">
      <h2 className="mb-2 font-semibold text-ui">
        {isFirst ? translate("Get started") : translate("Something else?")}
      </h2>
      <ScrolledRow className="flex min-h-8 gap-2">
        {options.map((option) => (
          <Tooltip key={option.kind} label={option.title}>
            <button
              type="button"
              className="flex h-8 shrink-0 items-center gap-2 rounded-full border px-3 text-ui hover:zq-clr-background-secondary"
              onClick={trackClick("session", "StudyPlanOptionPills", `Study Session Mode ${option.kind}`, option.open)}
            >
              <option.icon size={15} className="zq-clr-content-secondary" />
              {nameOfOption(option)}
            </button>
          </Tooltip>
        ))}
      </ScrolledRow>
    </section>
  );
}
