/*
 * Draws the sign-up statistics of one stored record as a column of sections: funnel, activation,
 * revenue, weeks, cancellations, survey and habits. The frame loads and parses the record, and the
 * sections get their parts of it as props and change none of it. Filters are local state of the
 * section that shows them, so a choice in one section leaves the others alone, and figures are
 * computed anew on each render. The arithmetic comes from imported functions, while the code here
 * picks the rows, formats the numbers and chooses the colours.
 */
import { type ReactElement, useId, useState } from "react";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { Table } from "#client/ui/display/table.tsx";
import { AdminSection } from "../cells/admin_sections.tsx";
import { LineChart } from "../cells/charts.tsx";
import { DataTable } from "../cells/data_table.tsx";
import { formatCount, formatPercent, percentOf } from "../cells/percents.ts";
import { StagePercentCell } from "../cells/share_cells.tsx";
import { type PaidPlanCode, paidPlans } from "../paid_plans.ts";
import { HistogramBars, HourlyBars, RankedBars, StatCard, toBuckets } from "./bars.tsx";
import {
  type ActivationCohort,
  activationSeries,
  answerOfCohort,
  type Cancellation,
  compareWeeks,
  newestCohortsFirst,
  retentionSquares,
  type SignUpRecord,
  signUpRecord,
  userTypeLabel,
} from "./cohorts.ts";
import { type FunnelMetric, funnelMetric } from "./funnel.ts";
import { type BillingFilter, type PlanFilter, type RevenueMetric, revenueMetric, sumRevenueRows } from "./revenue.ts";
import { StatisticsFrame } from "./statistics_frame.tsx";

/** From the landing pages to the first payment. */
export function SignUpsPage(): ReactElement {
  // The record is null when nothing was computed yet; the hint then takes the place of all
  // sections, so none of them has to deal with a missing record.
  return (
    <StatisticsFrame form={signUpRecord}>
      {(record) =>
        record ? (
          <>
            <Funnel record={record} />
            <Activation record={record} />
            <Revenue rows={record.revenueCohorts} />
            <WeeklySignUps weeks={record.weeklySignUps} />
            <Cancellations cancellations={record.cancellations} />
            <Survey {...record.cohortHistory} />
            <Habits record={record} />
          </>
        ) : (
          <p>Recompute the stats to see these numbers.</p>
        )
      }
    </StatisticsFrame>
  );
}

interface CohortFilterDropdownProps<V extends string> {
  label: string;
  value: V;
  /** By value, what the list says. */
  options: Readonly<Record<V, string>>;
  onChange(value: V): void;
}

/**
 * A labelled select over a fixed set of string values. The type parameter ties the value, the keys
 * of the options and the callback together, so a filter over PlanFilter can't be given a key of
 * another filter.
 */
function CohortFilterDropdown<V extends string>(props: CohortFilterDropdownProps<V>): ReactElement {
  const { label, value, options, onChange } = props;
  // The visible text is a plain span, so the select needs this id to take its accessible name from
  // it; useId keeps it distinct when several dropdowns are on the page.
  const id = useId();
  // Object.entries types its keys as plain strings; the cast is sound as long as the options hold
  // no keys beyond V.
  const entries = Object.entries<string>(options).map(([key, text]) => ({ value: key as V, label: text }));
  return (
    <span className="inline-flex items-center gap-2">
      <span id={id} className="zq-clr-content-secondary">
        {label}
      </span>
      <Select aria-labelledby={id} options={entries} value={value} onChange={onChange} />
    </span>
  );
}

/**
 * The order of the keys is the order of the table's rows. The Record type makes a new FunnelMetric
 * fail to compile until it has a label here.
 */
const funnelMetrics: Record<FunnelMetric, string> = {
  landing_views: "Landing page views",
  views: "Visitors",
  sign_up_visits: "Visits of the sign-up page",
  signed_up: "Signed up",
  sign_up_rate: "Reached the sign-up page",
  conversion_rate: "Conversion rate",
};
/**
 * The metrics that funnelMetric gives as a fraction. A rate that is not listed here would be shown
 * as a count, so 0.25 would not become a percentage.
 */
const ratesOfFunnel: readonly string[] = ["sign_up_rate", "conversion_rate"];

/**
 * A table with metrics as rows and windows of time as columns. Both filters apply to all cells,
 * since each cell asks funnelMetric for its own number with the chosen pages and device.
 */
function Funnel({ record }: { record: SignUpRecord }): ReactElement {
  const { funnelWindows, landingPages } = record;
  const [pageId, setPageId] = useState("all");
  const [device, setDevice] = useState("all");
  // Taken from all pages, not just the chosen one, so the chosen device stays in the list when the
  // page changes. The set drops the names that several pages share.
  const devices = new Set(landingPages.flatMap(({ countsByDevice }) => Object.keys(countsByDevice)));
  // Choosing a page with no counts for the chosen device is fine: the sums are then 0, and so are
  // the rates.
  const pages = landingPages.filter(({ id }) => pageId === "all" || id === pageId);
  const cellOf = (metric: FunnelMetric, window: string) => {
    const value = funnelMetric(metric, pages, device, window);
    // Rates come as 0 to 1 and formatPercent gets them times 100: 0.25 is passed on as 25.
    return ratesOfFunnel.includes(metric) ? `${formatPercent(value * 100)}%` : formatCount(value);
  };
  return (
    <AdminSection title="Landing pages and sign-up">
      <div className="flex flex-wrap gap-4">
        <CohortFilterDropdown
          label="Page"
          value={pageId}
          options={{ all: "All pages", ...Object.fromEntries(landingPages.map(({ id, name = id }) => [id, name])) }}
          onChange={setPageId}
        />
        <CohortFilterDropdown
          label="Device"
          value={device}
          options={{
            all: "All devices",
            ...Object.fromEntries([...devices].map((name) => [name, userTypeLabel(name)])),
          }}
          onChange={setDevice}
        />
      </div>
      <Table aria-label="Sign-up funnel">
        <Table.Header>
          <Table.Row>
            <Table.HeaderCell />
            {funnelWindows.map(({ key, name }) => (
              <Table.HeaderCell key={key} className="text-right">
                {name}
              </Table.HeaderCell>
            ))}
          </Table.Row>
        </Table.Header>
        <Table.Body>
          {(Object.keys(funnelMetrics) as FunnelMetric[]).map((metric) => (
            <Table.Row key={metric}>
              <Table.Cell>{funnelMetrics[metric]}</Table.Cell>
              {funnelWindows.map(({ key }) => (
                <Table.Cell key={key} className="text-right tabular-nums">
                  {cellOf(metric, key)}
                </Table.Cell>
              ))}
            </Table.Row>
          ))}
        </Table.Body>
      </Table>
    </AdminSection>
  );
}

/**
 * One choice of users and of days or weeks feeds everything in this section: the two cards, the
 * chart and the table read the same `cohorts`, so they can't disagree about whom they count.
 */
function Activation({ record }: { record: SignUpRecord }): ReactElement {
  const [userType, setUserType] = useState("all");
  const [granularity, setGranularity] = useState<"daily" | "weekly">("daily");
  // "all" is taken out because the dropdown adds it itself, first and with its own label.
  const types = Object.keys(record.cohortsByUserType).filter((type) => type !== "all");
  // A user type without cohorts of this granularity gives an empty object, so the section still
  // renders, without cards and with no points in the chart.
  const cohorts = record.cohortsByUserType[userType]?.[granularity] ?? {};
  const activated = activationSeries(cohorts, "activation", granularity);
  const converted = activationSeries(cohorts, "conversion", granularity);
  // The series runs from the newest cohort to the oldest, and the chart is to read from left to
  // right in time. The reversal works on the fresh array that map returns, so `activated` keeps
  // its order for NewestRate, which reads the first point.
  const toSeries = (name: string, points: typeof activated) => ({
    name,
    points: points.map(({ label, percent }) => ({ label, value: percent })).reverse(),
  });
  const period = granularity === "daily" ? "day" : "week";
  return (
    <AdminSection title="Activation, retention and conversion">
      <div className="flex flex-wrap items-center gap-4">
        <CohortFilterDropdown
          label="Users"
          value={userType}
          options={{ all: "All users", ...Object.fromEntries(types.map((type) => [type, userTypeLabel(type)])) }}
          onChange={setUserType}
        />
        <span className="w-48">
          <SegmentedControl
            theme="pill"
            aria-label="Cohorts"
            segments={[
              { value: "daily", label: "Days" },
              { value: "weekly", label: "Weeks" },
            ]}
            value={granularity}
            onSelect={(chosen) => setGranularity(chosen as typeof granularity)}
          />
        </span>
      </div>
      <div className="flex flex-wrap gap-3">
        <NewestRate label="Active on the first day" points={activated} color="green" />
        <NewestRate label="Paid on the first day" points={converted} color="purple" />
      </div>
      <LineChart
        label="Share of sign-ups in percent"
        series={[toSeries("Activation", activated), toSeries("Conversion", converted)]}
        format={(value) => `${formatPercent(value)}%`}
      />
      <DataTable
        rows={newestCohortsFirst(cohorts)}
        keyOf={({ startDateString }) => startDateString}
        columns={[
          { key: "start", label: "Signed up", value: ({ startDateString }) => startDateString },
          { key: "signups", label: "Signups", value: ({ signups }) => signups },
          retentionColumn("Came back", "--hue-green", period, (cohort) => [
            cohort.firstDayActivated,
            cohort.retentionHistory,
          ]),
          retentionColumn("Pay", "--hue-purple", period, (cohort) => [cohort.firstDayConverted, cohort.payingHistory]),
        ]}
      />
    </AdminSection>
  );
}

/**
 * Shows the rate of the most recent cohort in the series, and nothing when the series is empty.
 */
function NewestRate({
  label,
  points,
  color,
}: {
  label: string;
  points: ReturnType<typeof activationSeries>;
  color: "green" | "purple";
}): ReactElement | null {
  // Relies on activationSeries putting the newest cohort first; with another order the card would
  // show an old rate under the same label.
  const newest = points[0];
  if (!newest) return null;
  const subtitle = `of ${formatCount(newest.signups)} sign-ups, ${newest.label}`;
  return <StatCard label={label} value={formatPercent(newest.percent)} subtitle={subtitle} color={color} />;
}

/**
 * Builds a table column that draws a cohort's history as a row of coloured squares. The two
 * columns differ only in label, colour and `historyOf`, which picks the first-day count and the
 * history of either activity or payment.
 */
function retentionColumn(
  label: string,
  color: string,
  period: "day" | "week",
  historyOf: (cohort: ActivationCohort) => [firstDay: number | undefined, history: readonly number[]],
) {
  return {
    key: label,
    label,
    // The plain number behind the cell is the first-day count; it is undefined for a cohort that
    // has none.
    value: (cohort: ActivationCohort) => historyOf(cohort)[0],
    isFigure: false,
    show(cohort: ActivationCohort) {
      const [firstDay, history] = historyOf(cohort);
      // The periods are the indexes of the history: three entries give 0, 1 and 2, so square and
      // count stay matched by position.
      const squares = { firstDay, history, periods: [...history.keys()], period, signups: cohort.signups };
      return <RetentionCells squares={retentionSquares(squares)} signups={cohort.signups} color={color} />;
    },
  };
}

interface RetentionCellsProps {
  squares: ReturnType<typeof retentionSquares>;
  signups: number;
  /** A variable of the theme. */
  color: string;
}

/** The fuller a square, the more came back: from a third on it has the full colour. */
function RetentionCells({ squares, signups, color }: RetentionCellsProps): ReactElement {
  return (
    <span className="flex gap-0.5">
      {squares.map(({ label, count, share }) => {
        const figures = `${formatPercent(share * 100)}% (${formatCount(count)}/${formatCount(signups)})`;
        // A share of 0.2 gives 60 percent of the colour, and a third gives all of it. Without the
        // cap a share of 0.5 would ask color-mix for 150 percent, which is not a valid value.
        const strength = Math.min(3 * share, 1) * 100;
        return (
          <Tooltip
            key={label}
            openDelay={0}
            label={
              <div>
                <b>{figures}</b>
                <div>{label}</div>
              </div>
            }
          >
            <span
              role="img"
              aria-label={`${figures} ${label}`}
              className="size-4 rounded-xs border"
              style={{ backgroundColor: `color-mix(in srgb, var(${color}) ${strength}%, transparent)` }}
            />
          </Tooltip>
        );
      })}
    </span>
  );
}

const billings: Record<BillingFilter, string> = {
  all: "All billing",
  monthly: "Monthly",
  yearly: "Yearly",
  oneTime: "One time",
};
/**
 * Object.fromEntries loses the key type, so the cast restores it; it holds because PaidPlanCode
 * and the entries both come from paid_plans.ts.
 */
const planNames = Object.fromEntries(paidPlans.map(({ code, name }) => [code, name])) as Record<PaidPlanCode, string>;
const plans: Record<PlanFilter, string> = { all: "All plans", ...planNames };

/**
 * Takes a value that is already a percentage, as revenueMetric and percentOf give it, unlike the
 * fractions of the funnel.
 */
const percentText = (value: number) => `${formatPercent(value)}%`;
/**
 * The locale is fixed, so the grouping and the two decimals don't depend on the browser: 1234.5
 * becomes $1,234.50.
 */
const dollars = (value: number) =>
  `$${value.toLocaleString("en", { minimumFractionDigits: 2, maximumFractionDigits: 2 })}`;
/**
 * The order here is the order of the columns. Each metric carries its own format because
 * revenueMetric returns bare numbers, be they counts, percentages or amounts.
 */
const revenueColumns: readonly [RevenueMetric, label: string, format: (value: number) => string][] = [
  ["signups", "Signups", formatCount],
  ["activation", "Activated", percentText],
  ["paid", "Payers", formatCount],
  ["conversion", "Conversion", percentText],
  ["firstDay", "Paid on day 1", percentText],
  ["total", "Lifetime value", dollars],
  ["perPayer", "Per payer", dollars],
  ["perSignup", "Per signup", dollars],
];

/**
 * The table has a first row over all cohorts and then one row per cohort, and the same filters go
 * into all of them.
 */
function Revenue({ rows }: { rows: SignUpRecord["revenueCohorts"] }): ReactElement {
  const [plan, setPlan] = useState<PlanFilter>("all");
  const [billing, setBilling] = useState<BillingFilter>("all");
  // Summed over all rows and not from the finished figures of the cohorts: rates and averages
  // can't be added up, so they have to be divided after the sums. The paragraph below the table
  // uses the same totals.
  const all = sumRevenueRows(rows, plan, billing);
  // A single row goes through the same function as a list of one, so the cohorts and the "All" row
  // follow one set of rules.
  const cohorts = [
    { name: "All", totals: all },
    ...rows.map((row) => ({ name: row.startDateString, totals: sumRevenueRows([row], plan, billing) })),
  ];
  return (
    <AdminSection title="Revenue">
      <div className="flex flex-wrap gap-4">
        <CohortFilterDropdown<PlanFilter>
          label="Plan"
          value={plan}
          options={plans as Record<PlanFilter, string>}
          onChange={setPlan}
        />
        <CohortFilterDropdown<BillingFilter> label="Billing" value={billing} options={billings} onChange={setBilling} />
      </div>
      <DataTable
        rows={cohorts}
        keyOf={({ name }) => name}
        columns={[
          { key: "name", label: "Signed up", value: ({ name }) => name },
          ...revenueColumns.map(([metric, label, format]) => ({
            key: metric,
            label,
            // Stays undefined where there is no figure, so that the column's value doesn't pass
            // for a real 0.
            value: ({ totals }: (typeof cohorts)[0]) => revenueMetric(totals, metric),
            show({ totals }: (typeof cohorts)[0]) {
              const value = revenueMetric(totals, metric);
              // The comparison is with undefined and not a test for truthiness, because 0 is a
              // real result and must be formatted, not replaced by the dash.
              return value === undefined ? "–" : format(value);
            },
          })),
        ]}
      />
      <p className="text-sm zq-clr-content-tertiary">
        Of all payers, {formatCount(all.monthly)} pay monthly, {formatCount(all.yearly)} yearly,{" "}
        {formatCount(all.oneTime)} once; the payment of {formatCount(all.estimatedPayment)} is estimated. The country of{" "}
        {formatCount(all.capturedCountry)} sign-ups is known, that of {formatCount(all.estimatedCountry)} estimated.
      </p>
    </AdminSection>
  );
}

function WeeklySignUps({ weeks }: { weeks: SignUpRecord["weeklySignUps"] }): ReactElement {
  // The weeks come oldest first, so the week before is at i - 1, and the first one has none. The
  // reversal must come after this step: done earlier, each week would be compared with the one
  // after it. As map returns a new array, the record itself is not reordered.
  const compared = weeks.map((week, i) => ({ ...week, previous: weeks[i - 1]?.signups })).reverse();
  return (
    <AdminSection title="Signups by week">
      <DataTable
        rows={compared}
        keyOf={({ label }) => label}
        columns={[
          { key: "label", label: "Week", value: ({ label }) => label },
          {
            key: "signups",
            label: "Signups",
            value: ({ signups }) => signups,
            // Uses `cell` because the colour belongs on the table cell itself: WeekOverWeekCell
            // returns a whole Table.Cell, not just its content.
            cell: ({ signups, previous }) => <WeekOverWeekCell current={signups} previous={previous} />,
          },
        ]}
      />
    </AdminSection>
  );
}

/**
 * Shows the count with its change from the week before, as compareWeeks words it, on a green or
 * red ground.
 */
function WeekOverWeekCell({ current, previous }: { current: number; previous: number | undefined }): ReactElement {
  const { note, title, shade } = compareWeeks(current, previous);
  // Without a shade this falls to the red, but it is then not used: the style below is undefined
  // and the cell stays plain.
  const color = shade?.isGood ? "16, 185, 129" : "239, 68, 68";
  return (
    <Table.Cell
      title={title}
      className="text-right tabular-nums"
      style={shade && { backgroundColor: `rgba(${color}, ${shade.opacity})` }}
    >
      {formatCount(current)}
      <div className="text-xs zq-clr-content-secondary">{note}</div>
    </Table.Cell>
  );
}

function Cancellations({ cancellations }: { cancellations: readonly Cancellation[] }): ReactElement {
  return (
    <AdminSection title="Cancellations">
      <DataTable
        rows={cancellations}
        keyOf={({ name }) => name}
        columns={[
          { key: "name", label: "Subscribed", value: ({ name }) => name },
          { key: "canceled", label: "Canceled", value: ({ canceled }) => canceled, show: cancellationText },
        ]}
      />
    </AdminSection>
  );
}

/**
 * Tells two gaps apart: without the counts there is nothing to show yet, while counts that give no
 * rate still appear behind a dash, as in "– (0/0)".
 */
function cancellationText({ canceled, eligible }: Cancellation): string {
  if (canceled === undefined || eligible === undefined) return "Pending recompute";
  const rate = percentOf(canceled, eligible);
  return `${rate === undefined ? "–" : percentText(rate)} (${formatCount(canceled)}/${formatCount(eligible)})`;
}

/**
 * A row is an answer to the survey and a column a stage, in the order of `stages`. That order
 * matters beyond layout, because a stage is compared with the one to its left.
 */
function Survey({
  granularCohortData,
  usersToConsiderCohortPeriods: stages,
}: SignUpRecord["cohortHistory"]): ReactElement {
  // Filtered once, before use, so the total in the title and the rows of the table come from the
  // same cohorts. With none left, the title says 0.
  const shown = granularCohortData.filter(({ dontIncludeStats }) => !dontIncludeStats);
  return (
    <AdminSection
      title={
        <>
          Onboarding Survey Data + Cohort Data for Last 7 Days{" "}
          <span className="font-normal text-sm zq-clr-content-tertiary">
            Total: {formatCount(shown[0]?.totalSignupsOverall ?? 0)} signups
          </span>
        </>
      }
    >
      <p className="zq-clr-content-secondary">
        Each cell shows: <b>% of total signups</b> (count). Below that: <b>% of previous stage</b> when different. Click
        column headers to sort.
      </p>
      <div className="max-w-full [&_tbody_tr:nth-child(even)]:zq-clr-background-secondary">
        <DataTable
          rows={shown}
          keyOf={({ cohortName }) => cohortName}
          columns={[
            {
              key: "answer",
              label: "Answer",
              value: ({ cohortName }) => answerOfCohort(cohortName),
            },
            ...stages.map((stage, i) => ({
              key: stage,
              label: stage,
              // A stage without an entry counts as 0, so the column has a number in every row.
              value: ({ countsByStage }: (typeof shown)[0]) => countsByStage[stage] ?? 0,
              // Two bases for one count: all sign-ups, and the stage before. With counts of 40 and
              // then 10, the second cell gets 40 as its secondary total. The first stage has
              // nothing before it, so signupsSecondaryTotal takes that place.
              cell: ({ countsByStage, signupsSecondaryTotal, totalSignupsOverall }: (typeof shown)[0]) => (
                <StagePercentCell
                  value={countsByStage[stage] ?? 0}
                  primaryTotal={totalSignupsOverall}
                  secondaryTotal={i === 0 ? signupsSecondaryTotal : (countsByStage[stages[i - 1]] ?? 0)}
                />
              ),
            })),
          ]}
        />
      </div>
    </AdminSection>
  );
}

/**
 * Three charts without filters. The delays until payment are grouped by toBuckets first, while
 * countries and hours go to their bars as counted.
 */
function Habits({ record }: { record: SignUpRecord }): ReactElement {
  return (
    <AdminSection title="New users">
      <div className="grid w-full grid-cols-[repeat(auto-fill,minmax(420px,1fr))] gap-8">
        <div className="flex flex-col gap-3">
          <h4 className="font-medium">By country</h4>
          <RankedBars label="Signups by country" counts={record.signUpsByCountry} />
        </div>
        <div className="flex flex-col gap-3">
          <h4 className="font-medium">Days until the first payment</h4>
          <HistogramBars label="Days until the first payment" buckets={toBuckets(record.daysUntilFirstPayment)} />
        </div>
        <div className="flex flex-col gap-3">
          <h4 className="font-medium">By hour of the day</h4>
          <HourlyBars label="Interactions by hour" counts={record.interactionsByHour} />
        </div>
      </div>
    </AdminSection>
  );
}
