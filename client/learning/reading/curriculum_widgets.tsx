/*
 * Draws the parts of screens that lead through the MCAT: a sidebar link, a card for the next
 * lesson, a bar for the day's points and a list of the exam's sections. The views keep no state
 * and get what they show from their props or from constants. The card for the next lesson also
 * stores the time of viewing, through the one function here that writes settings.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { settingsTable } from "#client/settings/settings_table.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { ExamPadFilledIcon, WhiteboardIcon } from "#client/ui/icons/icons.ts";

/* Small views of the MCAT curriculum, for screens that lead through it. */

const { firstViewedMCATContentTimestamp, lastViewedMCATContentTimestamp } = settingsTable;

/** No step for undo: nobody has written anything. */
export function recordMcatContentViewed(): Promise<void> {
  return writeGuarantee("onViewedMCATContentUpdateTimestamps", { pauseUndoRedo: true }, async () => {
    // Read once, so that a first view gets the same time in both settings.
    const now = currentTimeMs();
    await lastViewedMCATContentTimestamp.set(now);
    // The first time is written only while it is unset (0 counts as unset too), so later views
    // move the last time alone.
    if (!firstViewedMCATContentTimestamp.getNonReactive()) await firstViewedMCATContentTimestamp.set(now);
  });
}

/**
 * Where `isCurrent` is false, `aria-current` becomes undefined, and React leaves the attribute out
 * instead of writing "false".
 */
export function MCATSidebarLink({ isCurrent, onOpen }: { isCurrent?: boolean; onOpen(): void }): ReactElement {
  return (
    <button
      type="button"
      aria-current={isCurrent || undefined}
      className={`flex h-8 w-full items-center gap-2.5 rounded-sm px-2 text-start font-medium text-ui hover:zq-clr-background-tertiary ${isCurrent ? "zq-clr-background-tertiary" : ""}`}
      onClick={onOpen}
    >
      <ExamPadFilledIcon size={16} className="zq-clr-content-secondary" />
      MCAT
    </button>
  );
}

interface NextLessonProps {
  title: string;
  chapter: string;
  onOpen(): void;
}

/** At the end of a lesson: the one that follows. */
export function MCATGoNextLessonWidget({ title, chapter, onOpen }: NextLessonProps): ReactElement {
  // The lesson opens without waiting for the times to be stored.
  const open = () => {
    void recordMcatContentViewed();
    onOpen();
  };
  return (
    <div className="flex items-center gap-3 rounded-md border p-4">
      <WhiteboardIcon size={20} className="shrink-0 zq-clr-content-accent" />
      <div className="min-w-0 flex-1">
        <div className="text-ui zq-clr-content-secondary">{chapter}</div>
        <div className="truncate font-semibold">{title}</div>
      </div>
      <Button kind="primary" onClick={open}>
        {translate("Next lesson")}
      </Button>
    </div>
  );
}

/**
 * With 30 of 50 points the bar stands at 60. With 80 of 50 it would be 160 and is held at 100. A
 * goal of 0 is divided as 1, which avoids NaN, and counts as reached.
 */
export function MCATDailyXPProgress({ xp, goal }: { xp: number; goal: number }): ReactElement {
  return (
    <div className="flex items-center gap-3 text-ui">
      <ProgressBar
        className="flex-1"
        aria-label={translate("Points today")}
        color={xp >= goal ? "success" : "accent"}
        percentage={Math.min(100, (100 * xp) / Math.max(1, goal))}
      />
      <span className="tabular-nums zq-clr-content-secondary">
        {translate("{{xp, number}} of {{goal, number}} XP today", { xp, goal })}
      </span>
    </div>
  );
}

/**
 * The names serve as React keys below, so no two may be equal. The list is drawn once, when the
 * module loads, and in this order.
 */
const sections = [
  { name: "Chemical and Physical Foundations of Biological Systems", questions: 59, minutes: 95 },
  { name: "Critical Analysis and Reasoning Skills", questions: 53, minutes: 90 },
  { name: "Biological and Biochemical Foundations of Living Systems", questions: 59, minutes: 95 },
  { name: "Psychological, Social, and Biological Foundations of Behavior", questions: 59, minutes: 95 },
];

/** What the exam covers, and in which time. */
export const WHATS_ON_THE_MCAT: ReactElement = (
  <ol className="flex list-decimal flex-col gap-1 ps-5 text-base">
    {sections.map(({ name, questions, minutes }) => (
      <li key={name}>
        {name}
        <span className="text-ui zq-clr-content-secondary">{`, ${questions} questions in ${minutes} minutes`}</span>
      </li>
    ))}
  </ol>
);
