/*
 * Draws two small charts without a chart library: bars as table rows whose widths are percentages,
 * and lines as an SVG. Both take labelled points, scale them from zero to the largest value, and
 * write figures with `formatCount` unless given another format. Neither holds state, so what is
 * drawn follows from the props alone.
 */
import type { ReactElement } from "react";
import { formatCount } from "./percents.ts";

export interface ChartPoint {
  label: string;
  /**
   * A negative value is drawn as zero, though its figure is still written as given.
   */
  value: number;
}

interface BarChartProps {
  /** Says what the figures are, to those who cannot see the chart too. */
  label: string;
  /**
   * Labels are the React keys of the rows, so no two points may share one.
   */
  points: readonly ChartPoint[];
  format?(value: number): string;
}

/** One row for each figure, the longest bar for the largest. */
export function BarChart({ label, points, format = formatCount }: BarChartProps): ReactElement {
  // The extra 0 covers an empty list, for which `Math.max` would give -Infinity. `|| 1` keeps a
  // chart of zeros from dividing 0 by 0. With 812 and 240, the bars are 100% and about 29.6% wide.
  const most = Math.max(...points.map(({ value }) => value), 0) || 1;
  return (
    <table aria-label={label} className="w-full max-w-[720px] text-ui">
      <tbody>
        {points.map(({ label: name, value }) => (
          <tr key={name}>
            <th
              scope="row"
              className="w-px whitespace-nowrap py-1 pe-3 text-start font-normal zq-clr-content-secondary"
            >
              {name}
            </th>
            <td className="py-1">
              <div
                className="h-2.5 rounded-xs bg-(--content-accent)"
                style={{ width: `${(Math.max(0, value) / most) * 100}%` }}
              />
            </td>
            <td className="w-px whitespace-nowrap py-1 ps-3 text-end tabular-nums">{format(value)}</td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}

/**
 * The name is a React key in both the drawing and the legend, so it must be unique within a chart.
 */
export interface ChartSeries {
  name: string;
  points: readonly ChartPoint[];
}

interface LineChartProps extends Omit<BarChartProps, "points"> {
  /** Each has a point for each label of the first one. */
  series: readonly ChartSeries[];
}

/**
 * Units of the viewBox, not pixels: the drawing shrinks with its container. The viewBox adds a
 * margin of 4 at the sides and 6 above and below, so that circles of radius 3 on the edge are not
 * cut off.
 */
const WIDTH = 720;
const HEIGHT = 200;
const colors = ["--hue-blue", "--hue-orange", "--hue-green", "--hue-purple", "--hue-red", "--hue-yellow", "--hue-gray"];

/** How figures change from day to day or week to week. A point tells its figure when the pointer is on it. */
export function LineChart({ label, series, format = formatCount }: LineChartProps): ReactElement {
  // The first series alone sets the horizontal scale and the two labels below the chart. Points of
  // the others are placed by index, not by matching labels.
  const labels = series[0]?.points.map((point) => point.label) ?? [];
  // One scale for all series, so that their heights can be compared.
  const most = Math.max(...series.flatMap(({ points }) => points.map(({ value }) => value)), 0) || 1;
  // A single point stands in the middle, as dividing by `labels.length - 1` would be dividing by
  // zero. Five labels stand at 0, 180, 360, 540 and 720.
  const xOf = (index: number) => (labels.length < 2 ? WIDTH / 2 : (index / (labels.length - 1)) * WIDTH);
  // In SVG y grows downwards, so the largest value is at 0 and zero is at 200. With a largest
  // value of 260, 130 is at 100.
  const yOf = (value: number) => HEIGHT - (Math.max(0, value) / most) * HEIGHT;
  return (
    <figure className="w-full max-w-[720px] text-sm">
      <div className="zq-clr-content-tertiary tabular-nums">{format(most)}</div>
      <svg
        role="img"
        aria-label={label}
        viewBox={`-4 -6 ${WIDTH + 8} ${HEIGHT + 12}`}
        className="block w-full border-b"
      >
        {series.map(({ name, points }, i) => (
          <g key={name} style={{ stroke: colorOf(i), fill: colorOf(i) }}>
            <polyline
              points={points.map(({ value }, index) => `${xOf(index)},${yOf(value)}`).join(" ")}
              fill="none"
              strokeWidth={2}
            />
            {points.map(({ label: at, value }, index) => (
              <circle key={at} cx={xOf(index)} cy={yOf(value)} r={3}>
                <title>{`${name}, ${at}: ${format(value)}`}</title>
              </circle>
            ))}
          </g>
        ))}
      </svg>
      <div className="flex justify-between zq-clr-content-tertiary">
        <span>{labels[0]}</span>
        <span>{labels.length > 1 && labels.at(-1)}</span>
      </div>
      {series.length > 1 && (
        <figcaption className="mt-2 flex flex-wrap gap-x-4 gap-y-1">
          {series.map(({ name }, i) => (
            <span key={name} className="inline-flex items-center gap-1.5">
              <span className="size-2 rounded-full" style={{ backgroundColor: colorOf(i) }} />
              {name}
            </span>
          ))}
        </figcaption>
      )}
    </figure>
  );
}

/**
 * Line and legend both ask here by index, which keeps their colours the same. After seven series
 * the colours start again.
 */
const colorOf = (index: number) => `var(${colors[index % colors.length]})`;
