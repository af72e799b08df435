/*
 * Draws the admin page on how the product is used, from two kinds of source. StatisticsFrame
 * parses one stored record with usageRecord and hands it, or null, to the sections inside the
 * frame, which shape it with the helpers of usage_record.ts before they draw it as cards, tables
 * and charts. The sections below the frame don't use that record: each posts its own request and
 * checks the answer with its own schema. Two of them load when the page opens, while the user
 * stats wait for a button.
 */
import { type ReactElement, useState } from "react";
import { z } from "zod";
import { toDollars } from "#client/admin/ai/ai_usage.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { SidebarSearchIcon } from "#client/ui/icons/icons.ts";
import { count, countsByName, optionalNumber, tolerantList } from "../answer_forms.ts";
import { AdminSection, AdminSectionButton, Loaded } from "../cells/admin_sections.tsx";
import { LineChart } from "../cells/charts.tsx";
import { DataTable } from "../cells/data_table.tsx";
import { formatCount, formatPercent } from "../cells/percents.ts";
import { PercentOfTotalCell } from "../cells/share_cells.tsx";
import { tutorialTexts } from "../needs.ts";
import { adminPost, useAdminLoad, useAdminLoadOnOpen } from "../requests.ts";
import { HistogramBars, toBuckets } from "./bars.tsx";
import { StatisticsFrame } from "./statistics_frame.tsx";
import { ExperimentalName, TrackableLabel } from "./trackable_label.tsx";
import {
  type HistoricalActivity,
  hasMatchingTutorial,
  keyStatisticCards,
  platformsAtSignUp,
  type RatedItem,
  thresholdMetricValues,
  type UsageRecord,
  type UsageSeries,
  usageRecord,
  versionsInUse,
  withPercent,
} from "./usage_record.ts";

/** How the product is used. */
export function UsagePage(): ReactElement {
  // Without a record, the key statistics and the historical activity still show their headings
  // with a hint. StoredStatistics reads the fields of the record directly, so it is left out until
  // there is one.
  return (
    <>
      <StatisticsFrame form={usageRecord}>
        {(record) => (
          <>
            <KeyStatistics record={record} />
            {record && <StoredStatistics record={record} />}
            <HistoricalActivitySection activity={record?.historicalActivity} />
          </>
        )}
      </StatisticsFrame>
      <JsonUsageValues />
      <UserUsageStats />
      <GuidedLessonSpend />
    </>
  );
}

function KeyStatistics({ record }: { record: UsageRecord | null }): ReactElement {
  // keyStatisticCards pairs statistics and counts by their position and moves the top ones to the
  // front. With 30 of 120, a "percent" card reads "25%"; with 45 of 30, a "ratio" card reads
  // "1.5". A denominator of 0, also used when the counts are missing, gives "–".
  return (
    <AdminSection title="Key statistics">
      {record ? (
        <div className="grid w-full grid-cols-[repeat(auto-fill,minmax(200px,1fr))] gap-3">
          {keyStatisticCards(record.keyStatistics, record.keyStatisticCounts).map((card) => (
            <div
              key={card.name}
              className={`flex flex-col gap-1 rounded-md border p-3 ${card.isTop ? "zq-clr-border-accent" : ""}`}
            >
              <span className="font-medium text-xs uppercase tracking-wide zq-clr-content-secondary">{card.name}</span>
              <span className="font-semibold text-2xl tabular-nums">{card.value}</span>
              <span className="text-sm zq-clr-content-tertiary tabular-nums">
                {formatCount(card.numerator)} / {formatCount(card.denominator)}
              </span>
            </div>
          ))}
        </div>
      ) : (
        <p>Recompute the stats to see these numbers.</p>
      )}
    </AdminSection>
  );
}

function StoredStatistics({ record }: { record: UsageRecord }): ReactElement {
  // The sum takes in entries that are no version, such as "unknown", so the percentages in both
  // columns are of all counted users.
  const versionUsers = Object.values(record.mostRecentVersionUsed).reduce((sum, users) => sum + users, 0);
  return (
    <>
      <UsageCharts record={record} />
      <HelpSearches searches={record.helpSearchQueriesOrganized} />
      <PlatformsAtSignUp name="all time" counts={record.osSignedUpOn} />
      <AdminSection title="Versions Used by Current WAUs">
        <DataTable
          rows={versionsInUse(record.mostRecentVersionUsed)}
          keyOf={({ version }) => version}
          columns={[
            { key: "version", label: "Version", value: ({ version }) => version },
            {
              key: "users",
              label: "Users",
              // The plain number is the value of the cell and the text with the percentage is only
              // what it shows, so the two must not be merged: as strings, "9% (9)" would order
              // after "10% (10)".
              value: ({ users }) => users,
              show: ({ users }) => withPercent(users, versionUsers),
            },
            {
              key: "usersUpToIt",
              label: "Cumulative (≤)",
              value: ({ usersUpToIt }) => usersUpToIt,
              // Take 2.0.0 with 30 users, 1.0.0 with 60 and "unknown" with 10. The total is 100,
              // so 2.0.0 shows 90% (90) here, 1.0.0 shows 60% (60), and "unknown" shows a dash
              // because it has no place in the order of versions.
              show: ({ usersUpToIt }) => (usersUpToIt === undefined ? "–" : withPercent(usersUpToIt, versionUsers)),
            },
          ]}
        />
      </AdminSection>
      <AdminSection title="Upvotes and downvotes">
        <DataTable
          rows={record.upvoteDownvoteFeedback}
          keyOf={({ _id }) => _id}
          sortedBy={{ key: "views", isAscending: false }}
          columns={[
            { key: "_id", label: "_id", value: ({ _id }) => _id },
            { key: "views", label: "Views", value: ({ views }) => views },
            { key: "completions", label: "Completions", value: ({ completions }) => completions },
            voteColumn("upvote", "Upvotes"),
            voteColumn("downvote", "Downvotes"),
          ]}
        />
      </AdminSection>
    </>
  );
}

/**
 * The key names both the column and the field of RatedItem that it reads, so it has to be one of
 * these two fields.
 */
function voteColumn(key: "upvote" | "downvote", label: string) {
  return {
    key,
    label,
    value: (item: RatedItem) => item[key],
    // The whole is the votes of this row, not its views: 30 upvotes and 10 downvotes are measured
    // against 40. A row without votes passes a total of 0.
    cell: (item: RatedItem) => <PercentOfTotalCell value={item[key]} total={item.upvote + item.downvote} />,
  };
}

/**
 * Both the number of cards at first and the step of each "Show more".
 */
const SHOWN_AT_ONCE = 12;

function UsageCharts({ record }: { record: UsageRecord }): ReactElement {
  const [query, setQuery] = useState("");
  // With 30 matches the button offers 18 more, then 6, and is gone once the limit reaches 36. The
  // limit is kept when the query changes, so a new search starts with as many cards as were last
  // allowed.
  const [numShown, setNumShown] = useState(SHOWN_AT_ONCE);
  const words = query.trim().toLowerCase();
  // The name and the event id are searched as one text, in any case. An empty query is part of
  // every text and so keeps all series. The query must occur as a whole: its words are not looked
  // up one by one.
  const found = record.usageSeries.filter(({ name, trackable }) =>
    `${name} ${trackable}`.toLowerCase().includes(words),
  );
  return (
    <AdminSection title="Usage of features">
      <TextField
        icon={SidebarSearchIcon}
        aria-label="Search features"
        placeholder="Search features"
        value={query}
        onChange={setQuery}
        className="w-72"
      />
      {found.length === 0 && <p className="zq-clr-content-tertiary">No tracked events.</p>}
      <div className="grid w-full grid-cols-[repeat(auto-fill,minmax(420px,1fr))] gap-4">
        {found.slice(0, numShown).map((series) => (
          <UsageCard key={series.trackable} series={series} record={record} />
        ))}
      </div>
      {found.length > numShown && (
        <Button onClick={() => setNumShown(numShown + SHOWN_AT_ONCE)}>
          Show more ({formatCount(found.length - numShown)})
        </Button>
      )}
    </AdminSection>
  );
}

/**
 * The keys are the values of metricMode, so a new mode in the schema needs a footnote here. The
 * schema reads an unknown mode as "uses".
 */
const footnotes = {
  uses: "Each use counts, also several by one user.",
  users: "Each user counts once a day.",
};

function UsageCard({ series, record }: { series: UsageSeries; record: UsageRecord }): ReactElement {
  // Values and dayLabels belong together by index, the oldest day first. The last value is
  // therefore the one shown for the last 24 hours, or 0 when there are none, and a value without a
  // label gets its position, counted from 1. The 90-day total is read from the record and not
  // summed from the values, so it can be missing and then shows "-".
  const { dayLabels, descriptionMarkdown, isExperimental, metricMode, name, trackable, values, windowTotal } = series;
  return (
    <article className="flex flex-col gap-2 rounded-md border p-3">
      <div className="flex items-start justify-between gap-3">
        <div className="min-w-0">
          <div className="font-medium">
            <TrackableLabel
              name={<ExperimentalName name={name} isExperimental={isExperimental} />}
              description={descriptionMarkdown}
            />
          </div>
          <div className="truncate font-mono text-xs zq-clr-content-tertiary">{trackable}</div>
        </div>
        <div className="shrink-0 text-right text-sm zq-clr-content-secondary tabular-nums">
          <div>90-day total: {windowTotal === undefined ? "-" : formatCount(windowTotal)}</div>
          <div>Last 24 Hours: {formatCount(values.at(-1) ?? 0)}</div>
        </div>
      </div>
      <LineChart
        label={name}
        series={[{ name, points: values.map((value, i) => ({ label: dayLabels[i] ?? String(i + 1), value })) }]}
      />
      <div className="flex justify-between gap-3 text-xs zq-clr-content-tertiary">
        {footnotes[metricMode]}
        <ThresholdDetails record={record} trackable={trackable} />
      </div>
    </article>
  );
}

/** How many know the feature, and how much they use it. */
function ThresholdDetails({ record, trackable }: { record: UsageRecord; trackable: string }): ReactElement {
  // An event without an entry counts as 0 users over the threshold, whereas its average, median
  // and quartiles stay undefined and show as "-".
  const values = thresholdMetricValues(record.thresholds[trackable], record.thresholdUsers);
  // Tests for undefined and not for a falsy value, so that a real 0 is written as a number.
  const numberOf = (value: number | undefined) => (value === undefined ? "-" : formatCount(value));
  const lines = [
    [
      "Percent Hit Threshold",
      values.percentHitThreshold === undefined ? "-" : `${formatPercent(values.percentHitThreshold)}%`,
    ],
    ["Average Count Per User Over Last Week", numberOf(values.average)],
    ["Median Count Per User Over Last Week", numberOf(values.median)],
    ["P25 Count Per User Over Last Week", numberOf(values.p25)],
    ["P75 Count Per User Over Last Week", numberOf(values.p75)],
  ];
  // The label is also the React key, so no two lines may have the same one.
  const content = lines.map(([label, value]) => (
    <div key={label}>
      {label}:&nbsp;<b>{value}</b>
    </div>
  ));
  return (
    <Tooltip label={<div>{content}</div>} openDelay={100} maxWidth={360}>
      <button type="button" className="underline decoration-dotted underline-offset-2">
        Threshold details
      </button>
    </Tooltip>
  );
}

function HelpSearches({ searches }: { searches: UsageRecord["helpSearchQueriesOrganized"] }): ReactElement {
  // As long as there are no texts, hasMatchingTutorial finds nothing and the rows say "no!". The
  // answers can therefore change once the tutorials are loaded.
  const texts = useAsync(() => tutorialTexts().load(), [], []);
  return (
    <AdminSection title="Searches for help">
      <DataTable
        rows={Object.entries(searches)}
        keyOf={([query]) => query}
        sortedBy={{ key: "searches", isAscending: false }}
        columns={[
          { key: "query", label: "Query", value: ([query]) => query },
          { key: "searches", label: "Searches", value: ([, searched]) => searched },
          {
            key: "tutorial",
            label: "Has matching tutorial",
            // The whole query has to occur in one text, in any case: "dark mode" is not found in
            // "Mode: dark". The value stays a plain word, while show adds the colour to a miss.
            value: ([query]) => (hasMatchingTutorial(query, texts) ? "yes" : "no!"),
            show: ([query]) =>
              hasMatchingTutorial(query, texts) ? "yes" : <span className="zq-clr-content-danger">no!</span>,
          },
        ]}
      />
    </AdminSection>
  );
}

function PlatformsAtSignUp({ name, counts }: { name: string; counts: UsageRecord["osSignedUpOn"] }): ReactElement {
  // The total counts every key, but the summary only those that end in one of the four platforms.
  // With student_phone 30, teacher_web 50 and unknown 20, the total is 100 and the summary shows
  // phone 30% and web 50%, so its rows need not add up to 100%. The second table lists all keys,
  // the fewest users first.
  const { all, summary, total } = platformsAtSignUp(counts);
  return (
    <AdminSection title={`OS Signed Up On (${name}):`}>
      <p>Tracking {formatCount(total)} users</p>
      <h4 className="font-medium">Summary:</h4>
      <DataTable
        rows={summary}
        keyOf={({ platform }) => platform}
        columns={[
          { key: "platform", label: "Platform", value: ({ platform }) => platform },
          { key: "users", label: "Users", value: ({ users }) => users, show: ({ users }) => withPercent(users, total) },
        ]}
      />
      <DataTable
        rows={all}
        keyOf={({ key }) => key}
        columns={[
          { key: "key", label: "Signed up on", value: ({ key }) => key },
          { key: "users", label: "Users", value: ({ users }) => users, show: ({ users }) => withPercent(users, total) },
        ]}
      />
    </AdminSection>
  );
}

/**
 * This date and the least minutes below are used in the texts only. Nothing here filters the weeks
 * or thresholds by them, so changing them alters what the page says and not what the chart draws.
 */
const ACTIVITY_SINCE = "2026-01-25";
const LEAST_MINUTES = 10;
/**
 * 7 days of 24 hours of 60 minutes: 7 × 1,440 = 10,080.
 */
const MINUTES_OF_A_WEEK = 10_080;

/**
 * The activity is undefined when there is no record, but also when its stored part is missing or
 * doesn't fit the schema, which then drops just this part. All these cases show the same hint.
 * Otherwise each week becomes one line, with a point for each threshold.
 */
function HistoricalActivitySection({ activity }: { activity: HistoricalActivity | undefined }): ReactElement {
  return (
    <AdminSection id="historical-activity-weekly-minutes" title={`Historical Activity (Since ${ACTIVITY_SINCE})`}>
      <div className="max-w-[720px] space-y-1 zq-clr-content-secondary">
        <p>
          Each line is one week. For each threshold N (N &gt;= {formatCount(LEAST_MINUTES)}), this chart shows how many
          users had at least N total active minutes during that week.
        </p>
        <p>
          For each user, weekly active minutes are computed as the sum of distinct active-minute buckets across all days
          in that week (max {formatCount(MINUTES_OF_A_WEEK)}).
        </p>
        <p>Only weeks starting on or after {ACTIVITY_SINCE} are included.</p>
      </div>
      {activity ? (
        <>
          <p>Computed At: {fullTime(activity.computedAtMs)}</p>
          <p>Users processed: {formatCount(activity.totalUsersProcessed)}</p>
          <LineChart
            label="Users by active minutes of a week"
            series={activity.weeks.map(({ label, thresholds }) => ({
              name: label,
              points: thresholds.map(({ minMinutes, users }) => ({
                label: `${formatCount(minMinutes)} min`,
                value: users,
              })),
            }))}
          />
        </>
      ) : (
        <p>No historical activity data available yet.</p>
      )}
    </AdminSection>
  );
}

/**
 * Writes the time in the time zone of the browser. Only undefined gives "N/A"; a 0 would be
 * written as a date in 1970.
 */
const fullTime = (time: number | undefined) => (time === undefined ? "N/A" : new Date(time).toString());

/**
 * An answer of another shape gives two missing times, shown as "N/A", instead of an error. This
 * covers the parsing only, not a request that fails.
 */
const jsonUsageInfo = z
  .object({ lastComputedUpToTimestamp: optionalNumber, lastUpdatedAt: optionalNumber })
  .catch({ lastComputedUpToTimestamp: undefined, lastUpdatedAt: undefined });

function JsonUsageValues(): ReactElement {
  const info = useAdminLoadOnOpen(async () => jsonUsageInfo.parse(await adminPost("/admin/json_user_usage_info")));
  // Runs when the button calls its load, not on opening. While it runs, a text takes the place of
  // the button, so it can't be started twice from here.
  const recomputed = useAdminLoad(async () => jsonUsageInfo.parse(await adminPost("/admin/recompute_json_user_usage")));
  return (
    <AdminSection id="json-usage-values" title="JSON Usage Values">
      {recomputed.state === "loading" ? (
        <p>Recomputing...</p>
      ) : (
        <AdminSectionButton text="Recompute JSON Usage Values Now" action={recomputed.load} />
      )}
      <Loaded from={info}>
        {(stored) => {
          // The answer to a recompute is newer than what was loaded on opening, so it wins as a
          // whole: a time missing from it shows "N/A" and is not filled in from the stored one.
          const { lastComputedUpToTimestamp, lastUpdatedAt } = recomputed.data ?? stored;
          return (
            <dl className="grid grid-cols-[auto_1fr] gap-x-3 gap-y-1">
              <dt>Last Computed Up To:</dt>
              <dd>{fullTime(lastComputedUpToTimestamp)}</dd>
              <dt>Last Updated At:</dt>
              <dd>{fullTime(lastUpdatedAt)}</dd>
            </dl>
          );
        }}
      </Loaded>
    </AdminSection>
  );
}

/**
 * The object has no fallback of its own, so an answer that is no object at all makes the parse
 * throw and the load fail.
 */
const userUsage = z.object({
  usersByNumberOfZib: countsByName,
  usersByNumberOfCards: countsByName,
  usersByNumberOfDeletedZib: countsByName,
  usersByUsedFileStorage: countsByName,
});

function UserUsageStats(): ReactElement {
  // Not loaded on opening, because the request is slow: Loaded gets the button text for starting
  // it.
  const usage = useAdminLoad(async () => userUsage.parse(await adminPost("/admin/user_stats")));
  return (
    <AdminSection title="User Usage Stats">
      <Loaded from={usage} button="Find Usage Stats (Slow!)">
        {(stats) => (
          <div className="grid w-full grid-cols-[repeat(auto-fill,minmax(420px,1fr))] gap-6">
            <Distribution title="# of Zib" counts={stats.usersByNumberOfZib} />
            <Distribution title="# of Cards" counts={stats.usersByNumberOfCards} />
            <Distribution title="# of Deleted Zib" counts={stats.usersByNumberOfDeletedZib} />
            <Distribution title="Used File Storage" counts={stats.usersByUsedFileStorage} />
          </div>
        )}
      </Loaded>
    </AdminSection>
  );
}

function Distribution({ title, counts }: { title: string; counts: Readonly<Record<string, number>> }): ReactElement {
  return (
    <div className="flex flex-col gap-2">
      <h4 className="font-medium">{title}</h4>
      <HistogramBars label={title} buckets={toBuckets(counts)} />
    </div>
  );
}

/**
 * The day is also the React key in the list, so each day should come once.
 */
const dailySpend = tolerantList(z.object({ day: z.string(), millicents: count }));

function GuidedLessonSpend(): ReactElement {
  // The amounts are rounded to cents when shown, so a day that cost less than half a cent reads
  // $0.00.
  const spend = useAdminLoadOnOpen(async () =>
    dailySpend.parse(await adminPost("/admin/free_guided_learn_lesson_spend")),
  );
  return (
    <AdminSection id="free-guided-learn-lesson-spend" title="Free Guided Learn lesson AI spend per day">
      <Loaded from={spend}>
        {(days) => (
          <ul className="tabular-nums">
            {days.map(({ day, millicents }) => (
              <li key={day}>
                <b>{day}:</b> ${toDollars(millicents).toFixed(2)}
              </li>
            ))}
          </ul>
        )}
      </Loaded>
    </AdminSection>
  );
}
