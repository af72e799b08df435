/*
 * Draws a count and its share as a table cell, in four kinds. Each exported component hands its
 * props to the matching function of `percents.ts` and spreads the result into `Shares`, which
 * alone decides the look. Arithmetic and wording thus stay out of the components, and a change to
 * the markup reaches all four kinds.
 */
import type { ReactElement } from "react";
import { Table } from "#client/ui/display/table.tsx";
import { labeledShare, type ShareCell, shareOfStage, shareOfTotal, tonedShare } from "./percents.ts";

/** `percents.ts` says what each of them shows. */
export function PercentOfTotalCell({ value, total }: { value: number; total: number }): ReactElement {
  return <Shares {...shareOfTotal(value, total)} />;
}

interface StagePercentCellProps {
  value: number;
  primaryTotal: number;
  /** The stage before. */
  secondaryTotal?: number;
  /**
   * Replaces the percentage that sets the shade; the shares written in the cell stay the same.
   * Without it the shade follows the stage before, then the primary total.
   */
  shadePercent?: number;
}

export function StagePercentCell(props: StagePercentCellProps): ReactElement {
  const { value, primaryTotal, secondaryTotal, shadePercent } = props;
  return <Shares {...shareOfStage(value, primaryTotal, secondaryTotal, shadePercent)} />;
}

interface TonedPercentCellProps {
  value: number;
  primaryTotal: number;
  secondaryTotal?: number;
  /** Whether a large share is good. */
  tone: "positive" | "negative";
}

export function TonedPercentCell({ value, primaryTotal, secondaryTotal, tone }: TonedPercentCellProps): ReactElement {
  return <Shares {...tonedShare(value, primaryTotal, secondaryTotal, tone)} />;
}

interface LabeledPercentCellProps {
  value: number;
  primaryTotal: number;
  primaryLabel: string;
  secondaryTotal?: number;
  secondaryLabel?: string;
}

export function LabeledPercentCell(props: LabeledPercentCellProps): ReactElement {
  const { value, primaryTotal, primaryLabel, secondaryTotal, secondaryLabel = "" } = props;
  // Without a second total there is no second whole. A total of 0 does make one, but
  // `labeledShare` finds no share of it and leaves the line out.
  const secondary = secondaryTotal === undefined ? undefined : { total: secondaryTotal, label: secondaryLabel };
  return <Shares {...labeledShare(value, { total: primaryTotal, label: primaryLabel }, secondary)} />;
}

/**
 * `lines` may be empty, as when the total is 0: `first` is then undefined, React draws nothing for
 * it, and the count stands alone.
 */
function Shares({ lines: [first, ...others], count, shade, title }: ShareCell): ReactElement {
  // Red, green and blue parts, green for good and red for bad. The opacity joins them in `rgba`,
  // so an opacity of 0 leaves the cell without colour.
  const color = shade.isGood ? "16, 185, 129" : "239, 68, 68";
  return (
    <Table.Cell
      title={title}
      className="text-right tabular-nums"
      style={{ backgroundColor: `rgba(${color}, ${shade.opacity})` }}
    >
      {first} {count}
      {others.map((line) => (
        <div key={line} className="text-xs zq-clr-content-secondary">
          {line}
        </div>
      ))}
    </Table.Cell>
  );
}
