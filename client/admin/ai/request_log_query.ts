/*
 * Defines which questions the log takes and keeps their parts consistent. The tables of modes,
 * operators and fields feed both the selects of the page and the checks here. Filters and metrics
 * are rebuilt whole on each change, so that value and operator fit together; a query is trimmed by
 * `normalizeRequestLogQuery` on its way out and checked by `parseRequestLogQuery` when it comes
 * from elsewhere.
 */
import { z } from "zod";

/* What can be asked of the log that a backend keeps of its AI requests, one row for each. */

export const MAX_PROMPT_NAMES = 50;
/**
 * Applied twice: the page stops adding at this number, and the parser refuses a query with more.
 */
export const MAX_FILTERS = 20;

/**
 * The keys are also the names of the option properties in `RequestLogQuery`.
 * `normalizeRequestLogQuery` looks the options up by the mode, so a new mode needs a property of
 * the same name.
 */
export const modes = { breakdown: "Breakdown", distribution: "Distribution", rows: "Rows" } as const;
type Mode = keyof typeof modes;

export const callClasses = {
  billed: "Billed calls",
  all: "All calls",
  unbilled: "Calls without a charge",
  cached: "Answered from the cache",
  failed: "Failed calls",
} as const;

export const metricKinds = {
  count: "Count",
  sum: "Sum",
  average: "Average",
  minimum: "Minimum",
  maximum: "Maximum",
  percentile: "Percentile",
} as const;
type MetricKind = keyof typeof metricKinds;

const DAY_MS = 86_400_000;
/**
 * The order matters beyond the display, since the page starts with the second entry, the last day.
 */
export const rangePresets = [
  { lastMs: DAY_MS / 24, label: "Last hour" },
  { lastMs: DAY_MS, label: "Last day" },
  { lastMs: 7 * DAY_MS, label: "Last 7 days" },
  { lastMs: 30 * DAY_MS, label: "Last 30 days" },
];

/**
 * This group and the ones below decide the shape of a filter's value. An operator that is in none
 * of them makes `makeRequestLogFilter` throw.
 */
const valueless = ["exists", "missing"];
const lists = ["in", "nin"];
const equality = ["eq", "neq"];
const numeric = [...equality, "gt", "gte", "lt", "lte"];

export const operatorNames: Record<string, string> = {
  eq: "is",
  neq: "is not",
  in: "is one of",
  nin: "is none of",
  gt: ">",
  gte: "≥",
  lt: "<",
  lte: "≤",
  exists: "is there",
  missing: "is missing",
};

interface LogField {
  label: string;
  type: "text" | "number" | "boolean";
  /** The first one is taken when nothing else fits. */
  operators: readonly string[];
}

type FieldKind = Omit<LogField, "label">;
const text: FieldKind = { type: "text", operators: [...equality, ...lists] };
const optionalText: FieldKind = { type: "text", operators: [...text.operators, ...valueless] };
/**
 * `gte` is moved to the front to be the fallback, and taken out of the rest so that it is not
 * offered twice.
 */
const figure: FieldKind = { type: "number", operators: ["gte", ...numeric.filter((each) => each !== "gte")] };
const yesOrNo: FieldKind = { type: "boolean", operators: equality };

/**
 * Any string can be looked up according to the type, so code that gets names from a query has to
 * expect undefined. The order is that of the selects.
 */
export const logFields: Readonly<Record<string, LogField>> = {
  promptName: { label: "Prompt", ...text },
  model: { label: "Model", ...text },
  userId: { label: "User id", ...optionalText },
  aiCallId: { label: "Call id", ...optionalText },
  feature: { label: "Feature", ...optionalText },
  errorType: { label: "Error", ...optionalText },
  fromCache: { label: "From the cache", ...yesOrNo },
  isRetry: { label: "Tried again", ...yesOrNo },
  costInMillicents: { label: "Cost (1/1000 cent)", ...figure },
  inputTokens: { label: "Tokens sent", ...figure },
  outputTokens: { label: "Tokens received", ...figure },
  durationMs: { label: "Duration (ms)", ...figure },
  /** When the client went away before the end. The page explains it by this name. */
  disconnectAfterMs: { label: "disconnectAfterMs", type: "number", operators: [...valueless, ...numeric] },
};

/**
 * The first of these, `costInMillicents`, is what a metric gets when it needs a field and has
 * none.
 */
export const metricFields = Object.keys(logFields).filter((field) => logFields[field].type === "number");

export interface RequestLogFilter {
  /**
   * Plain strings here and in `op`, because a pasted query may use names that are not in the
   * tables.
   */
  field: string;
  op: string;
  value?: unknown;
}

export interface RequestLogMetric {
  kind: string;
  /** Not of a count. */
  field?: string;
  /** Of a percentile, from 0 to 100. */
  p?: number;
}

export interface RequestLogQuery {
  /** In milliseconds, or one of the presets. Without `until` it is open to now. */
  range: { since: number | string; until?: number | string } | { lastMs: number };
  calls?: string;
  promptNames?: readonly string[];
  filters?: readonly RequestLogFilter[];
  mode: string;
  breakdown?: { groupBy: readonly string[]; metrics: readonly RequestLogMetric[] };
  distribution?: { field: string; thresholds?: readonly number[] };
  rows?: Record<string, unknown>;
  explain?: boolean;
}

/** As it is sent: only what belongs to its mode, without filters that were not filled in. */
export function normalizeRequestLogQuery(query: RequestLogQuery, now: number): RequestLogQuery {
  const { range, calls, promptNames, filters, mode, explain } = query;
  // Only an empty text or list counts as not filled in. 0 and `false` are answers, and a missing
  // value belongs to `exists` and `missing`.
  const isFilled = ({ value }: RequestLogFilter) => value !== "" && !(Array.isArray(value) && value.length === 0);
  // A preset becomes fixed times, so a copied query means the same stretch when it is used later.
  // Options of the other modes are left out, and an unknown mode gets none.
  return {
    range: "lastMs" in range ? { since: now - range.lastMs, until: now } : range,
    calls,
    promptNames,
    filters: filters?.filter(isFilled),
    mode,
    ...(mode in modes && { [mode]: query[mode as Mode] }),
    ...(explain === true && { explain }),
  };
}

/**
 * Takes whatever `Date` can read and passes it on unconverted: "2026-12-01" stays text, while
 * "soon" is refused.
 */
const time = z.union([z.number(), z.string()]).refine((value) => !Number.isNaN(new Date(value).getTime()));
const record = z.record(z.string(), z.unknown());

/**
 * Loose objects keep keys they do not know, so these survive being pasted and sent again. The
 * casts to one-element tuples only satisfy the type of `z.enum`; at run time all keys are
 * accepted.
 */
const requestLogQuery = z.looseObject({
  range: z.looseObject({ since: time, until: time.optional() }),
  mode: z.enum(Object.keys(modes) as [Mode]),
  calls: z.enum(Object.keys(callClasses) as [keyof typeof callClasses]).default("billed"),
  promptNames: z.array(z.string()).max(MAX_PROMPT_NAMES).optional(),
  filters: z
    .array(z.looseObject({ field: z.string(), op: z.string() }))
    .max(MAX_FILTERS)
    .optional(),
  breakdown: z
    .looseObject({
      groupBy: z.array(z.string()).min(1).max(2),
      metrics: z.array(z.looseObject({ kind: z.string() })),
    })
    .optional(),
  distribution: z.looseObject({ field: z.string(), thresholds: z.array(z.number()).optional() }).optional(),
  rows: record.optional(),
});

/** A query from elsewhere, whole or not at all. */
export function parseRequestLogQuery(value: unknown): RequestLogQuery | null {
  // `safeParse` does not throw; on a failure `data` is undefined, which becomes null.
  return (requestLogQuery.safeParse(value).data as RequestLogQuery | undefined) ?? null;
}

/** Gives the value the shape that field and operator need. */
export function makeRequestLogFilter(field: string, op: string, value?: unknown): RequestLogFilter {
  // An unknown field gets no operators, matches none of the cases below and ends in the error.
  const { type, operators } = logFields[field] ?? { type: undefined, operators: [] };
  const allowed = operators.includes(op) ? op : operators[0];
  if (valueless.includes(allowed)) return { field, op: allowed };
  if (lists.includes(allowed)) return { field, op: allowed, value: asList(value, type) };
  if (type === "boolean" && equality.includes(allowed)) {
    // Text such as "x" is not interpreted; whatever is no boolean becomes `true`.
    return { field, op: allowed, value: typeof value === "boolean" ? value : true };
  }
  if (type === "text" && equality.includes(allowed)) return { field, op: allowed, value: String(value ?? "") };
  if (type === "number" && numeric.includes(allowed)) return { field, op: allowed, value: finiteNumber(value) };
  throw new Error(`No filter shape for ${field} ${allowed}`);
}

/**
 * An array is returned as it is, without converting its entries. A single value becomes a list of
 * one, and an empty one an empty list.
 */
function asList(value: unknown, type: LogField["type"] | undefined): unknown[] {
  if (Array.isArray(value)) return value;
  const given = String(value ?? "");
  if (given === "") return [];
  return [type === "number" ? finiteNumber(given) : type === "boolean" ? given === "true" : given];
}

/** 0 for what is none. */
function finiteNumber(value: unknown): number {
  // `Number` can give NaN for "x" or Infinity for a huge figure, and JSON would write both as
  // null.
  const number = Number(value ?? 0);
  return Number.isFinite(number) ? number : 0;
}

const USUAL_PERCENTILE = 95;

/** The metric of a row after a change. What the new kind needs and the old one had not gets its usual value. */
export function changeRequestLogMetric(
  before: RequestLogMetric,
  change: { kind?: MetricKind; field?: string; p?: unknown },
): RequestLogMetric {
  const kind = change.kind ?? before.kind;
  // Field and percentile are dropped here, so switching to a count and back starts again with the
  // usual ones.
  if (kind === "count") return { kind };
  const field = change.field ?? before.field ?? metricFields[0];
  if (kind !== "percentile") return { kind, field };
  // Asks whether `p` was given, not whether it is usable. An emptied field thus gives 0 instead of
  // bringing the old percentile back.
  const p = "p" in change ? finiteNumber(change.p) : (before.p ?? USUAL_PERCENTILE);
  return { kind, field, p: Math.min(100, Math.max(0, p)) };
}
