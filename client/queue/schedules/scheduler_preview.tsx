/*
 * Shows what a scheduler leads to, in two views that write nothing. One asks a heavy function for
 * the number of cards on each coming day and draws it over the first forecast received, so that
 * the effect of a change can be seen. The other works out on the spot when a new card would return
 * after each possible first answer. Both follow the scheduler passed in and show nothing when they
 * have nothing useful to tell.
 */
import { type ReactElement, useEffect, useMemo, useState } from "react";
import { formatIntervalDuration } from "#client/cards/scheduling/interval_text.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { gradeOf, grades } from "#client/records/grades.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { type SchedulerConfig, SchedulerType } from "#client/records/scheduler_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";
import { intervalsOf, upcomingSchedule } from "./scheduler_changes.ts";

const forecastPractice = registerHeavyFunction<
  [owner: string, scheduler: SchedulerConfig, documentId: string | undefined],
  number[]
>("forecastPractice", { mayRepeat: true });

interface NextDaysProps {
  owner: string;
  scheduler: SchedulerConfig;
  documentId?: string;
}

/** What there will be to practise, and what it was when the user began to change the scheduler. */
export function NextDays({ documentId, owner, scheduler }: NextDaysProps): ReactElement | null {
  // The first forecast stays as "before" for as long as the view is mounted, and later ones
  // replace "now" alone. After several changes the comparison is still with the start, not with
  // the last step.
  const [{ before, now }, setDays] = useState<{ before?: number[]; now?: number[] }>({});
  // The caller may pass a new object with the same content on each render. Comparing its text
  // keeps the forecast from being run again for nothing.
  const key = JSON.stringify(scheduler);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for the scheduler
  useEffect(() => {
    // Forecasts may end in another order than they began. Once the scheduler changes or the view
    // goes, the answer of the older run is dropped, so it can't replace a newer one.
    let isWanted = true;
    forecastPractice(owner, { ...scheduler }, documentId).then(
      (days) => isWanted && setDays((shown) => ({ before: shown.before ?? days, now: days })),
      captureException,
    );
    return () => {
      isWanted = false;
    };
  }, [owner, documentId, key]);
  // Nothing shows before the first forecast, nor when no card is due on any day. At least one
  // count is thus above zero, and the divisions by the largest count below are never by zero.
  if (!before || !now?.some((count) => count > 0)) return null;
  // Both sets of bars share one scale, or their heights could not be compared. With 20 as the
  // largest count, a day with 10 is drawn at 50%.
  const most = Math.max(...before, ...now);
  // The average is kept to two significant digits: 12.34 becomes 12, 0.456 becomes 0.46 and 123
  // becomes 120. The text below compares these rounded numbers, so it never says that it was 12
  // and is now 12.
  const aDay = (days: number[]) => Number((days.reduce((sum, count) => sum + count, 0) / days.length).toPrecision(2));
  return (
    <div className="border-t px-4 py-3 text-ui" data-test="Scheduler Forecast">
      <div className="font-medium">{translate("The next {{count, number}} days", { count: now.length })}</div>
      <div aria-hidden className="mt-2 flex h-10 items-end gap-0.5">
        {now.map((count, day) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: today, tomorrow …
          <div key={day} className="relative h-full flex-1">
            <div
              className="absolute inset-x-0 bottom-0 rounded-xs bg-(--border-strong)"
              style={{ height: `${(before[day]! / most) * 100}%` }}
            />
            <div
              className="absolute inset-x-0 bottom-0 rounded-xs bg-(--content-accent) opacity-70"
              style={{ height: `${(count / most) * 100}%` }}
            />
          </div>
        ))}
      </div>
      <div className="mt-1.5 text-sm zq-clr-content-secondary">
        {aDay(now) === aDay(before)
          ? translate("About {{count, number}} cards a day, without new ones.", { count: aDay(now) })
          : translate("About {{count, number}} cards a day, without new ones. It was {{before, number}}.", {
              count: aDay(now),
              before: aDay(before),
            })}
      </div>
    </div>
  );
}

/**
 * Fewer than the default number of repetitions, which the check before saving uses. Trouble that
 * begins later than the sixth interval is therefore not seen in this table.
 */
const SHOWN_INTERVALS = 6;

/** What the answers to a new card lead to. */
export function NewCardPreview({ scheduler }: { scheduler: SchedulerConfig }): ReactElement | null {
  const rows = useMemo(() => {
    // Read once for all rows, so that each first answer is given at the same moment and the rows
    // can be compared.
    const now = currentTimeMs();
    try {
      return grades.map(({ label, score }) => ({
        label: translate(label),
        intervals: intervalsOf(upcomingSchedule(scheduler, now, score, SHOWN_INTERVALS), now),
      }));
    } catch {
      // Parameters that give no schedule throw. The table then disappears instead of taking the
      // whole settings view down with it.
      return [];
    }
  }, [scheduler]);
  // Must stay below the memo, since hooks may not be skipped between renders when the kind of
  // scheduler changes.
  if (scheduler.schedulerType === SchedulerType.PLUGIN || rows.length === 0) return null;
  return (
    <div className="border-t px-4 py-3 text-ui">
      <div className="font-medium">{translate("A new card comes back after")}</div>
      <div className="overflow-x-auto">
        <table className="mt-1.5 w-full text-sm tabular-nums">
          <tbody>
            {rows.map(({ label, intervals }) => (
              <tr key={label}>
                <th scope="row" className="py-0.5 pe-3 text-start font-medium zq-clr-content-secondary">
                  {label}
                </th>
                {intervals.map((interval, index) => (
                  // biome-ignore lint/suspicious/noArrayIndexKey: the first, the second …
                  <td key={index} className="whitespace-nowrap py-0.5 pe-2 zq-clr-content-secondary">
                    {formatIntervalDuration(interval)}
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      <div className="mt-1 text-sm zq-clr-content-tertiary">
        {translate("The first answer is the one named, all others “{{good}}”, each on its day.", {
          good: translate(gradeOf(RepetitionScore.GOOD).label),
        })}
      </div>
    </div>
  );
}
