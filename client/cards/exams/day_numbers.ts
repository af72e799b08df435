import type { ExamConfig } from "#client/records/exam_config.ts";
import { startOfLearningDay } from "#client/records/learning_days.ts";
import { getWeekdayKey } from "#client/records/weekdays.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";

/** Learning days as numbers: 0 is today. Made for one computation, so that midnight can't pass in the middle of it. */
export class DayNumbers {
  /** The moments at which the days begin, one more than there are days. */
  private readonly starts: number[] = [];
  private readonly today: Date;

  constructor(
    readonly now: number,
    private readonly lastDay: number,
    private readonly startHour: number,
  ) {
    this.today = startOfLearningDay(now, this.startHour);
    for (let day = 0; day <= lastDay + 1; day++) this.starts.push(this.dateOf(day).setHours(this.startHour));
  }

  /** Midnight of the calendar day. */
  dateOf(day: number): Date {
    return new Date(this.today.getFullYear(), this.today.getMonth(), this.today.getDate() + day);
  }

  /** As counters and plans name it. */
  nameOf(day: number): string {
    return this.dateOf(day).toDateString();
  }

  startOf(day: number): number {
    return this.starts[day] ?? this.dateOf(day).setHours(this.startHour);
  }

  /** The day in which the moment lies: -1 for every one before today, one more than the last for every one after it. */
  dayOf(time: number): number {
    if (time < this.starts[0]!) return -1;
    if (time >= this.starts.at(-1)!) return this.lastDay + 1;
    // Days have 23 or 25 hours when the clocks change.
    let day = Math.min(this.lastDay, Math.floor((time - this.starts[0]!) / ONE_DAY_MS));
    while (this.starts[day + 1]! <= time) day++;
    while (this.starts[day]! > time) day--;
    return day;
  }
}

/**
 * For each day before the exam, whether the user studies on it. Days that are marked as missed have no practice either. A
 * choice of weekdays that leaves no day counts as none.
 */
export function studyDaysUntilExam(config: ExamConfig, days: DayNumbers, examDay: number): boolean[] {
  const { prioritizedStudyDays: studyDays, suppressedPracticeDateStringsForPreview: missed = [] } = config;
  const isChosen = Array.from({ length: examDay }, (_, day) => studyDays.includes(getWeekdayKey(days.dateOf(day))));
  const isAnyChosen = isChosen.includes(true);
  return isChosen.map((each, day) => (each || !isAnyChosen) && !missed.includes(days.nameOf(day)));
}

/** Cards of a day are due at its noon: the queue takes an exam's cards up to the end of the day. */
export function dayNumberToQueueDueTime(day: number, now: number, startHour: number): number {
  const date = startOfLearningDay(now, startHour);
  const hour = Math.max(12, startHour);
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + day, hour).getTime();
}
