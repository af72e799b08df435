import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";

/** A count with its share, as a cell shows it. */
export interface ShareCell {
  /** The share; the second line is that of the stage before. */
  lines: readonly string[];
  count: string;
  /** Behind the cell: the larger the share, the stronger. */
  shade: { isGood: boolean; opacity: number };
  title?: string;
}

const good = (percent: number, most: number) => ({ isGood: true, opacity: strength(percent) * most });
const strength = (percent: number) => Math.min(100, Math.max(0, percent)) / 100;

/** Of a whole that is nobody's there is no share. */
export function percentOf(value: number, total = 0): number | undefined {
  const percent = (value / total) * 100;
  return total > 0 && Number.isFinite(percent) ? percent : undefined;
}

export function formatCount(count: number): string {
  return new Intl.NumberFormat(getInterfaceLocale()).format(count);
}

/** At most one decimal: nobody compares more by eye. */
export function formatPercent(percent: number): string {
  return new Intl.NumberFormat(getInterfaceLocale(), { maximumFractionDigits: 1 }).format(percent);
}

export function shareOfTotal(value: number, total: number): ShareCell {
  const percent = percentOf(value, total);
  if (percent === undefined) return { lines: [], count: formatCount(value), shade: good(0, 0) };
  return { lines: [`${formatPercent(percent)}%`], count: `(${formatCount(value)})`, shade: good(percent, 0.6) };
}

/** One stage of several. A share of the stage before that reads the same would say nothing new. */
export function shareOfStage(
  value: number,
  primaryTotal: number,
  secondaryTotal?: number,
  shadePercent?: number,
): ShareCell {
  const primary = percentOf(value, primaryTotal);
  const secondary = percentOf(value, secondaryTotal);
  const [first, second] = [primary, secondary].map((percent) =>
    percent === undefined ? undefined : formatPercent(percent),
  );
  return {
    lines: [first ? `${first}%` : "—", ...(second && second !== first ? [`${second}% of prev`] : [])],
    count: `(${formatCount(value)})`,
    shade: good(shadePercent ?? secondary ?? primary ?? 0, 0.5),
  };
}

export function tonedShare(
  value: number,
  primaryTotal: number,
  secondaryTotal: number | undefined,
  tone: "positive" | "negative",
): ShareCell {
  const [primary, secondary] = [primaryTotal, secondaryTotal].map((total) => roundedPercentOf(value, total));
  const hasBoth = primary !== undefined && secondary !== undefined;
  const count = formatCount(value);
  const isGood = tone === "positive";
  return {
    lines: [primary === undefined ? "—" : `${primary}%`, ...(hasBoth ? [`${secondary}% ${translate("of prev")}`] : [])],
    count: `(${count})`,
    shade: { isGood, opacity: strength(primary ?? 0) * (isGood ? 0.55 : 0.45) },
    title: primary === undefined ? count : `${primary}% (${count})`,
  };
}

interface Whole {
  total: number;
  label: string;
}

/** The shares of two wholes, each with the name of its whole. */
export function labeledShare(value: number, primaryWhole: Whole, secondaryWhole?: Whole): ShareCell {
  const lineOf = (whole?: Whole) => {
    const percent = whole && roundedPercentOf(value, whole.total);
    return percent === undefined
      ? undefined
      : translate("{{percent, number}}% {{label}}", { percent, label: whole!.label });
  };
  const [primary, secondary] = [lineOf(primaryWhole), lineOf(secondaryWhole)];
  const count = formatCount(value);
  return {
    lines: [primary ?? "N/A", ...(primary && secondary ? [secondary] : [])],
    count: `(${count})`,
    shade: good(roundedPercentOf(value, primaryWhole.total) ?? 0, 0.55),
    title: primary ? `${primary} (${count})` : count,
  };
}

function roundedPercentOf(value: number, total?: number): number | undefined {
  const percent = percentOf(value, total);
  return percent === undefined ? undefined : Math.round(percent * 100) / 100;
}
