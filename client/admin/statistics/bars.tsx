/*
 * Draws counts as bars of plain HTML, without state: a bar's size is a percentage of the largest
 * count shown. HistogramBars takes buckets that are already scaled, which toBuckets makes from a
 * record of counts. RankedBars and HourlyBars take such a record as it is and do their own
 * scaling. StatCard scales nothing and shows one number that its caller has already formatted.
 */
import type { ReactElement } from "react";
import { formatCount } from "../cells/percents.ts";

interface Bucket {
  label: string;
  count: number;
  /** How high it stands. */
  percentage: number;
}

/** The largest has the full height. */
export function toBuckets(counts: Readonly<Record<string, number>>): Bucket[] {
  // The 1 keeps the divisor above zero when the record is empty or holds only zeros. With { a: 5,
  // b: 20 } it has no effect, and the bars get 25 and 100.
  const most = Math.max(...Object.values(counts), 1);
  // Object.entries puts whole-number keys first in rising order, then the others as they were
  // inserted, so labels such as "2" and "10" come in numeric order.
  return Object.entries(counts).map(([label, count]) => ({ label, count, percentage: (count / most) * 100 }));
}

/**
 * The bars are sized in percent, which only works inside a parent with a fixed height.
 */
const CHART_HEIGHT = "h-32";

/** How many have how much. */
export function HistogramBars({ label, buckets }: { label: string; buckets: readonly Bucket[] }): ReactElement {
  return (
    <ul aria-label={label} className="flex w-full gap-1 text-xs">
      {buckets.map((bucket) => {
        const text = `${bucket.label}: ${formatCount(bucket.count)}`;
        // A bucket with a count of 0 is still drawn 2% high, so that its place stays visible. The
        // visible label is hidden from screen readers because the item's own label already
        // contains it.
        return (
          <li key={bucket.label} title={text} aria-label={text} className="flex min-w-0 flex-1 flex-col gap-1">
            <div className={`flex items-end ${CHART_HEIGHT}`}>
              <div
                className="w-full rounded-t-xs bg-(--hue-blue)"
                style={{ height: `${Math.min(100, Math.max(bucket.percentage, 2))}%` }}
              />
            </div>
            <span aria-hidden className="truncate text-center zq-clr-content-tertiary">
              {bucket.label}
            </span>
          </li>
        );
      })}
    </ul>
  );
}

/** Names by how often they are counted, the most frequent first. */
export function RankedBars({
  label,
  counts,
}: {
  label: string;
  counts: Readonly<Record<string, number>>;
}): ReactElement {
  // Object.entries makes a new array, so sorting it leaves the prop alone. Equal counts keep their
  // order.
  const ranked = Object.entries(counts).sort(([, a], [, b]) => b - a);
  // Must come before the next line, which reads the first entry.
  if (ranked.length === 0) return <p className="zq-clr-content-tertiary">No data</p>;
  const most = ranked[0][1];
  // Each item has "contents" as its display, so its three spans become cells of the list's grid
  // and line up across all rows.
  return (
    <ul aria-label={label} className="grid w-full grid-cols-[minmax(0,10rem)_1fr_auto] items-center gap-x-3 gap-y-1.5">
      {ranked.map(([name, count]) => (
        <li key={name} className="contents">
          <span title={name} className="truncate">
            {name}
          </span>
          <span
            className="h-2 rounded-full bg-(--hue-blue)"
            style={{ width: `${most > 0 ? (count / most) * 100 : 0}%` }}
          />
          <span className="text-right tabular-nums">{formatCount(count)}</span>
        </li>
      ))}
    </ul>
  );
}

/**
 * Hours without a count also get a bar, so the axis runs from 0 to 23 whatever the record holds.
 */
const HOURS = Array.from({ length: 24 }, (_, hour) => hour);

/** When in the day something happens. */
export function HourlyBars({
  label,
  counts,
}: {
  label: string;
  counts: Readonly<Record<string, number>>;
}): ReactElement {
  // The number is turned into a key without a leading zero: 7 finds "7", not "07". Keys outside 0
  // to 23 are ignored.
  const most = Math.max(...HOURS.map((hour) => counts[hour] ?? 0));
  return (
    <ul aria-label={label} className="flex w-full gap-0.5 text-xs">
      {HOURS.map((hour) => {
        const count = counts[hour] ?? 0;
        const text = `${hour}:00 - ${formatCount(count)} interactions`;
        // A count of 1 beside 1000 would be 0.1% high, so any count above zero gets at least 4
        // pixels. Only 0, 6, 12 and 18 are labelled, and the fixed height of the label row keeps
        // the other bars level with them.
        return (
          <li key={hour} title={text} aria-label={text} className="flex min-w-0 flex-1 flex-col gap-1">
            <div className={`flex items-end ${CHART_HEIGHT}`}>
              <div
                className="w-full rounded-t-xs bg-(--hue-purple)"
                style={{ height: `${most > 0 ? (count / most) * 100 : 0}%`, minHeight: count > 0 ? 4 : 0 }}
              />
            </div>
            <span aria-hidden className="h-4 zq-clr-content-tertiary">
              {hour % 6 === 0 && `${hour}h`}
            </span>
          </li>
        );
      })}
    </ul>
  );
}

/** One rate, large. The colour is one of the hues of the theme. */
export function StatCard({
  label,
  value,
  subtitle,
  color,
}: {
  label: string;
  value: string;
  subtitle: string;
  color: "blue" | "green" | "purple";
}): ReactElement {
  // Serves as the text colour and, mixed at 12%, as the ground.
  const hue = `var(--hue-${color})`;
  return (
    <div
      className="flex min-w-48 flex-col gap-1 rounded-md p-4"
      style={{ backgroundColor: `color-mix(in srgb, ${hue} 12%, transparent)` }}
    >
      <span className="text-sm zq-clr-content-secondary">{label}</span>
      <span className="font-semibold text-3xl tabular-nums" style={{ color: hue }}>
        {value}%
      </span>
      <span className="text-sm zq-clr-content-secondary">{subtitle}</span>
    </div>
  );
}
