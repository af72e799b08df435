/*
 * Shows the answers, the time spent and the spread of grades for a period and a sort of device
 * that the user picks. Both picks are local state, and changing either reads the figures again.
 * The result is laid out as a row of numbers, followed by a coloured bar with its legend when
 * there are grades to show. Figures and Figure know nothing of practice and are exported, so that
 * other views can show numbers in the same way.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { grades } from "#client/records/grades.ts";
import { translate } from "#client/runtime/translate.ts";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { durationWords } from "#client/ui/display/time_words.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { getPracticeFigures, type StatisticsPeriod, type StatisticsPlatform } from "./practice_figures.ts";

/**
 * Bar and legend both look up their colour here by grade name, so they cannot drift apart. A grade
 * whose name has no key would be drawn without a colour.
 */
const colours = {
  AGAIN: "bg-(--danger)",
  HARD: "bg-(--warning)",
  GOOD: "bg-(--success)",
  EASY: "bg-(--content-accent)",
};

/** How much was practised lately, for how long, and how well. */
export function PracticeStatistics(): ReactElement {
  const [period, setPeriod] = useState<StatisticsPeriod>("lastWeek");
  const [platform, setPlatform] = useState<StatisticsPlatform>("all");
  // The function closes over both picks, so both must stand in the dependency list; otherwise a
  // new pick could leave the old figures on screen.
  const { answers, milliseconds, scores } = useReactive(
    () => getPracticeFigures(period, platform),
    [period, platform],
    "practiceStatistics",
  );
  // Missing scores become 0, and when no count is above 0 the bar and legend are left out. In the
  // bar a count acts as flexGrow: with 10 and 30 answers in two grades, the parts take about a
  // quarter and three quarters of the width. Grades with 0 get no part there but keep their place
  // in the legend.
  const graded = grades.map((grade) => ({ ...grade, count: scores?.get(grade.score) ?? 0 }));
  return (
    <>
      <div className="flex flex-wrap items-center justify-between gap-2">
        <SegmentedControl
          theme="pill"
          value={period}
          onSelect={setPeriod}
          segments={[
            { value: "lastDay" as const, label: translate("Last day") },
            { value: "lastWeek" as const, label: translate("Last week") },
            { value: "lastMonth" as const, label: translate("Last month") },
          ]}
        />
        <Select
          value={platform}
          onChange={setPlatform}
          aria-label={translate("Devices")}
          options={[
            { value: "all" as const, label: translate("All devices") },
            { value: "desktop" as const, label: translate("Desktop") },
            { value: "mobile" as const, label: translate("Mobile") },
          ]}
        />
      </div>
      <div className="h-3" />
      <Figures>
        <Figure value={translate("{{count, number}}", { count: answers })}>
          {answers === 1 ? translate("answer") : translate("answers")}
        </Figure>
        <Figure value={milliseconds > 0 ? durationWords(milliseconds) : translate("None")}>
          {translate("time spent")}
        </Figure>
      </Figures>
      {scores && graded.some(({ count }) => count > 0) && (
        <>
          <div className="mt-4 flex h-2 gap-0.5 overflow-hidden rounded-full" aria-hidden>
            {graded.map(
              ({ count, name }) =>
                count > 0 && <span key={name} className={colours[name]} style={{ flexGrow: count }} />,
            )}
          </div>
          <ul
            aria-label={translate("Grades")}
            className="mt-3 flex flex-wrap gap-x-5 gap-y-1.5 text-sm zq-clr-content-secondary"
          >
            {graded.map(({ count, label, name }) => (
              <li key={name} className="flex items-center gap-1.5">
                <span className={`size-2 rounded-full ${colours[name]}`} aria-hidden />
                {translate(label)}{" "}
                <span className="tabular-nums zq-clr-content-primary">{translate("{{count, number}}", { count })}</span>
              </li>
            ))}
          </ul>
        </>
      )}
    </>
  );
}

/**
 * The children land directly in a dl, so they should be groups of dt and dd, as Figure makes them.
 */
export function Figures({ children }: { children: ReactNode }): ReactElement {
  return <dl className="mt-1 flex flex-wrap gap-x-8 gap-y-3">{children}</dl>;
}

/** A number above what it counts. */
export function Figure({ children, value }: { children: ReactNode; value: string }): ReactElement {
  // The term comes first in the markup, as a definition list wants it, and the reversed column
  // puts the value on top for the eye.
  return (
    <div className="flex min-w-20 flex-col-reverse">
      <dt className="text-sm zq-clr-content-tertiary">{children}</dt>
      <dd className="font-semibold text-xl tabular-nums">{value}</dd>
    </div>
  );
}
