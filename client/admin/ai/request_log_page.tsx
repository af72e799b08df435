/*
 * Lets an admin put together a question to the request log, sends it and shows the answer. The
 * whole question is one state in `RequestLogPage`; the editors below it get their part as props
 * and hand changed parts back, and the page merges them. Text that cannot be read until it is
 * finished, such as a list with commas, stays in its field until the field loses focus. "Run
 * query" and "Copy query" both pass the state through `normalizeRequestLogQuery`, so what is
 * copied has the form of what is sent. The answer is checked against `resultForm` before `Answer`
 * draws it.
 */
import dayjs from "dayjs";
import { type ReactElement, type ReactNode, useId, useState } from "react";
import { z } from "zod";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { NumberField } from "#client/ui/controls/number_field.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { TextArea, TextField } from "#client/ui/controls/text_field.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { JsonViewer } from "#client/ui/display/json_viewer.tsx";
import { CloseIcon, InfoIcon } from "#client/ui/icons/icons.ts";
import { parseIfJson } from "#libs/shared/http_request.ts";
import { count, flag, optionalNumber, tolerantList } from "../answer_forms.ts";
import { AdminSection, Loaded } from "../cells/admin_sections.tsx";
import { BarChart } from "../cells/charts.tsx";
import { DataTable } from "../cells/data_table.tsx";
import { formatCount } from "../cells/percents.ts";
import { adminPost, useAdminLoad, useAdminLoadOnOpen } from "../requests.ts";
import { promptObjects } from "./ai_usage.ts";
import { CopyTextButton } from "./copying.tsx";
import {
  callClasses,
  changeRequestLogMetric,
  logFields,
  MAX_FILTERS,
  MAX_PROMPT_NAMES,
  makeRequestLogFilter,
  metricFields,
  metricKinds,
  modes,
  normalizeRequestLogQuery,
  operatorNames,
  parseRequestLogQuery,
  type RequestLogFilter,
  type RequestLogMetric,
  type RequestLogQuery,
  rangePresets,
} from "./request_log_query.ts";

/** Of one mode the options are sent; those of the others stay for when somebody comes back to it. */
type EditedQuery = RequestLogQuery & Required<Pick<RequestLogQuery, "breakdown" | "distribution" | "rows">>;

/**
 * The state at the start, and also the ground on which a pasted query is laid. It has options for
 * all three modes, so that the editors find them even when a pasted query brings those of one mode
 * or none.
 */
const usualQuery: EditedQuery = {
  range: { lastMs: rangePresets[1].lastMs },
  calls: "billed",
  mode: "breakdown",
  breakdown: { groupBy: ["promptName"], metrics: [{ kind: "count" }, { kind: "sum", field: "costInMillicents" }] },
  distribution: { field: "durationMs", thresholds: [1000, 5000, 20_000] },
  rows: { limit: 100 },
};

/**
 * The form the answer must have. Several parts of `meta` give way instead of failing: a `readFrom`
 * that is no string becomes an empty one, and an `indexUsed` of the wrong type counts as not sent.
 * A null in `indexUsed` is kept, because the line below the table tells it apart from a missing
 * one.
 */
const resultForm = z.object({
  meta: z.object({
    elapsedMs: count,
    readFrom: z.string().catch(""),
    truncated: flag,
    indexUsed: z.string().nullish().catch(undefined),
    keysExamined: optionalNumber,
    docsExamined: optionalNumber,
    warnings: tolerantList(z.string()),
  }),
  rows: tolerantList(z.record(z.string(), z.unknown())),
});
type ResultMeta = z.output<typeof resultForm>["meta"];

/**
 * The options come in the order of the object's keys, so `callClasses` gives `{ value: "billed",
 * label: "Billed calls" }` first.
 */
const listOptions = (names: Readonly<Record<string, string>>) =>
  Object.entries(names).map(([value, label]) => ({ value, label }));
/**
 * Each name has to be a key of `logFields`, or reading its label throws. The callers pass the keys
 * themselves or `metricFields`, which is taken from them.
 */
const fieldOptions = (fields: readonly string[]) =>
  fields.map((field) => ({ value: field, label: logFields[field].label }));

/** Questions to the log of all AI requests. */
export function RequestLogPage(): ReactElement {
  // Options of modes not shown stay in here too. They are left out only when the query is sent or
  // copied.
  const [query, setQuery] = useState(usualQuery);
  // Merges one level deep: a changed `breakdown` or `distribution` replaces the old one whole, so
  // the editors must hand over complete objects. Starting from `before` keeps two changes in a row
  // from undoing each other.
  const change = (fields: Partial<RequestLogQuery>) => setQuery((before) => ({ ...before, ...fields }) as EditedQuery);
  // Needed for suggestions only. Until the names are there the picker gets an empty list, and any
  // name can still be typed.
  const prompts = useAdminLoadOnOpen(async () => promptObjects.parse(await adminPost("/admin/prompt_objects")));
  // Takes the query as it stands when it runs. A preset is counted back from that moment, so
  // running "Last hour" again later asks about a later hour.
  const result = useAdminLoad(async () => {
    const asked = normalizeRequestLogQuery(query, Date.now());
    const answer = resultForm.safeParse(await adminPost("/admin/ai_request_logs/query", asked));
    if (!answer.success) throw new Error("The server sent something else.");
    // The mode goes along with the answer because somebody may switch the mode while the old
    // answer is still on the page. Its rows must then be drawn as what was asked, not as what is
    // now selected.
    return { ...answer.data, mode: asked.mode };
  });
  // Both may be missing from the state, as they are at the start, and count as empty lists then.
  const { filters = [], promptNames = [] } = query;
  return (
    <>
      <div className="flex flex-col gap-4 text-ui">
        <Row label="Time">
          <RangeEditor range={query.range} onChange={(range) => change({ range })} />
        </Row>
        <Row label="Calls">
          <Select
            aria-label="Calls"
            options={listOptions(callClasses)}
            value={query.calls ?? "billed"}
            onChange={(calls) => change({ calls })}
          />
          <BilledCallsInfo />
        </Row>
        <Row label="Prompts">
          <RequestLogPromptPicker
            promptNames={promptNames}
            allPromptNames={Object.values(prompts.data ?? {}).map(({ promptName }) => promptName)}
            onChange={(names) => change({ promptNames: names })}
          />
        </Row>
        <Row label="Filters">
          <div className="flex flex-col items-start gap-2">
            {filters.map((filter, i) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: two may be equal, and none keeps a state of its own
              <div key={i} className="flex items-center gap-2">
                {Object.hasOwn(logFields, filter.field) ? (
                  <FilterEditor filter={filter} onChange={(changed) => change({ filters: filters.with(i, changed) })} />
                ) : (
                  // Of a query that somebody with a newer version has copied: what such a field takes is not known here.
                  <code>{[filter.field, filter.op, JSON.stringify(filter.value)].join(" ")}</code>
                )}
                <IconButton
                  icon={CloseIcon}
                  label="Remove filter"
                  onClick={() => change({ filters: filters.toSpliced(i, 1) })}
                />
              </div>
            ))}
            <Button
              size="small"
              disabled={filters.length >= MAX_FILTERS}
              onClick={() => change({ filters: [...filters, makeRequestLogFilter("model", "eq")] })}
            >
              Add filter
            </Button>
          </div>
        </Row>
        <Row label="Show">
          <div className="w-96">
            <SegmentedControl
              theme="pill"
              aria-label="Show"
              segments={listOptions(modes)}
              value={query.mode}
              onSelect={(mode) => change({ mode })}
            />
          </div>
        </Row>
        <ModeEditor query={query} onChange={change} />
        <div className="flex flex-wrap items-center gap-4">
          <Button kind="primary" isLoading={result.state === "loading"} onClick={() => void result.load()}>
            Run query
          </Button>
          <Checkbox
            label="Explain how it ran"
            checked={query.explain === true}
            onChange={(explain) => change({ explain })}
          />
          <CopyTextButton
            label="Copy query"
            copiedLabel="Query copied"
            getText={() => JSON.stringify(normalizeRequestLogQuery(query, Date.now()), null, 2)}
          />
        </div>
        <PastedQuery onTake={(taken) => setQuery({ ...usualQuery, ...taken })} />
      </div>
      {result.state === "loading" && <CenteredSpinner />}
      {(result.state === "loaded" || result.state === "failed") && (
        <AdminSection title="Answer">
          <Loaded from={result}>{(answer) => <Answer {...answer} />}</Loaded>
        </AdminSection>
      )}
    </>
  );
}

/**
 * The text on the left is a plain span and not tied to any control, which is why the controls
 * inside carry an `aria-label` of their own.
 */
function Row({ label, children }: { label: string; children: ReactNode }): ReactElement {
  return (
    <div className="grid grid-cols-[5rem_1fr] items-start gap-3">
      <span className="py-1.5 zq-clr-content-secondary">{label}</span>
      <div className="flex flex-wrap items-center gap-2">{children}</div>
    </div>
  );
}

/**
 * Stands among the lengths of the presets in the same select. Those are numbers, so a string
 * cannot collide with them.
 */
const CUSTOM = "custom";
/**
 * Writes a time the way a `datetime-local` input wants it, in the browser's time zone and without
 * seconds: 10:30:45 is shown as 10:30. The range itself keeps its seconds until that very field is
 * edited.
 */
const inputTime = (time: number | string | undefined) =>
  time === undefined ? "" : dayjs(time).format("YYYY-MM-DDTHH:mm");

interface RangeEditorProps {
  range: RequestLogQuery["range"];
  onChange(range: RequestLogQuery["range"]): void;
}

/**
 * The shape of the range decides what is shown: with `lastMs` the select alone, otherwise also the
 * two time fields. There is no separate state for this that could contradict the range.
 */
function RangeEditor({ range, onChange }: RangeEditorProps): ReactElement {
  const isPreset = "lastMs" in range;
  // Going from a preset to two times starts with the same stretch, open at its end: "Last day"
  // becomes a `since` of 86,400,000 ms before now, without `until`. Choosing the two times when
  // they are already shown changes nothing, so the typed times stay.
  const chooseKind = (chosen: number | typeof CUSTOM) => {
    if (chosen !== CUSTOM) onChange({ lastMs: chosen });
    else if (isPreset) onChange({ since: Date.now() - range.lastMs });
  };
  // Emptying "From" is ignored, since a range needs its start, while emptying "To" removes `until`
  // and leaves the range open. What the fields give has no time zone and `new Date` reads it as
  // local time, which matches how `inputTime` writes it.
  return (
    <>
      <Select<number | typeof CUSTOM>
        aria-label="Time"
        options={[
          ...rangePresets.map(({ lastMs, label }) => ({ value: lastMs, label })),
          { value: CUSTOM, label: "Between two times" },
        ]}
        value={isPreset ? range.lastMs : CUSTOM}
        onChange={chooseKind}
      />
      {!isPreset && (
        <>
          <TextField
            type="datetime-local"
            aria-label="From"
            value={inputTime(range.since)}
            onChange={(typed) => typed && onChange({ ...range, since: new Date(typed).getTime() })}
          />
          –
          <TextField
            type="datetime-local"
            aria-label="To"
            value={inputTime(range.until)}
            onChange={(typed) => onChange({ ...range, until: typed ? new Date(typed).getTime() : undefined })}
          />
        </>
      )}
    </>
  );
}

/**
 * A real button carries the tooltip, so that it can be reached with the keyboard as well. The text
 * names `disconnectAfterMs` just as the field select and the table heading do.
 */
function BilledCallsInfo(): ReactElement {
  const explanation = (
    <div>
      Billed means the user was charged, not that they got a usable result. A billed call can still have been:
      <ul className="mt-1 list-disc space-y-1 ps-4">
        <li>
          Abandoned by the client: the user closed the tab or lost connection before the response finished (rows with
          disconnectAfterMs).
        </li>
        <li>
          Cut off at the output cap: the caller got a truncated answer, or an output-length error if it handles that
          error.
        </li>
        <li>
          Unusable on the client: the app failed to parse or save the result. The server can't see this, so these look
          like ordinary billed calls.
        </li>
      </ul>
    </div>
  );
  return (
    <Tooltip label={explanation} openDelay={0} maxWidth={360}>
      <button type="button" aria-label="What billed calls include" className="zq-clr-content-tertiary">
        <InfoIcon size={14} />
      </button>
    </Tooltip>
  );
}

interface RequestLogPromptPickerProps {
  promptNames: readonly string[];
  /** Suggested while one types. Others are taken too. */
  allPromptNames: readonly string[];
  /**
   * Gets the whole new list, not only the name that was added or removed.
   */
  onChange(promptNames: readonly string[]): void;
}

/**
 * The chosen names belong to the page; only the text being typed is kept here. Names that are not
 * among the suggestions are accepted as they are.
 */
function RequestLogPromptPicker(props: RequestLogPromptPickerProps): ReactElement {
  const { promptNames, allPromptNames, onChange } = props;
  const [typed, setTyped] = useState("");
  const listId = useId();
  const name = typed.trim();
  // The same limit applies when a copied query is parsed, so a list built here does not get
  // refused for its length there.
  const isFull = promptNames.length >= MAX_PROMPT_NAMES;
  // Enter arrives here even while the button is disabled, so the conditions are checked again. A
  // name that is already chosen only empties the field; adding it twice would also give two list
  // items the same key.
  const add = () => {
    if (name === "" || isFull) return;
    if (!promptNames.includes(name)) onChange([...promptNames, name]);
    setTyped("");
  };
  // Enter also confirms a word in an input method, as for Japanese. `isComposing` tells that case
  // apart, so that half a name is not added.
  return (
    <div className="flex flex-col items-start gap-2">
      <div className="flex gap-2">
        <TextField
          aria-label="Prompt name"
          placeholder="prompt name (empty = all prompts)"
          list={listId}
          value={typed}
          onChange={setTyped}
          onKeyDown={(event) => event.key === "Enter" && !event.nativeEvent.isComposing && add()}
          className="w-80"
        />
        <datalist id={listId}>
          {allPromptNames.map((each) => (
            <option key={each} value={each} />
          ))}
        </datalist>
        <Button disabled={name === "" || isFull} onClick={add}>
          Add
        </Button>
      </div>
      {promptNames.length > 0 && (
        <ul className="flex flex-wrap gap-1.5">
          {promptNames.map((each) => (
            <li
              key={each}
              className="inline-flex items-center gap-1 rounded-sm zq-clr-background-tertiary ps-2 font-mono text-xs"
            >
              {each}
              <button
                type="button"
                aria-label={`Remove prompt ${each}`}
                title="Remove prompt"
                className="px-1.5 py-1 zq-clr-content-secondary hover:zq-clr-content-primary"
                onClick={() => onChange(promptNames.filter((other) => other !== each))}
              >
                ×
              </button>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

interface FilterEditorProps {
  filter: RequestLogFilter;
  onChange(filter: RequestLogFilter): void;
}

/**
 * Which input appears depends on the shape of `value` and not on the operator: a select for a
 * boolean, a field with commas for an array, a plain one for text or a number, and none when there
 * is no value. `makeRequestLogFilter` provides the matching shape on each change.
 */
function FilterEditor({ filter, onChange }: FilterEditorProps): ReactElement {
  const { field, op, value } = filter;
  // Throws for a field that `logFields` does not know. The page therefore checks with
  // `Object.hasOwn` before it renders this editor.
  const { type, operators } = logFields[field];
  // The raw text while somebody edits the list, undefined otherwise. Splitting at each key press
  // would swallow a comma as soon as it is typed.
  const [typedList, setTypedList] = useState<string>();
  // Input fields give text. For a number field "12" is turned into 12 on the way, and an emptied
  // field into 0.
  const setValue = (changed: unknown) => onChange(makeRequestLogFilter(field, op, changed));
  // Each entry is shaped on its own with the list operator, which gives an array of one entry or
  // none, and `flatMap` joins them: "a, , b" becomes `["a", "b"]`. Leaving the field without
  // having typed reports no change.
  const takeList = () => {
    const entries = (typedList ?? "").split(",").map((each) => each.trim());
    if (typedList !== undefined)
      setValue(entries.flatMap((each) => makeRequestLogFilter(field, op, each).value as unknown[]));
    setTypedList(undefined);
  };
  // A new field starts without the old value, which would rarely fit it; the operator stays if the
  // new field has it. Going from `model` with `in` to `durationMs` gives `gte` and 0. A new
  // operator does take the value along, so "a" under `eq` becomes `["a"]` under `in`.
  return (
    <>
      <Select
        aria-label="Field"
        options={fieldOptions(Object.keys(logFields))}
        value={field}
        onChange={(chosen) => onChange(makeRequestLogFilter(chosen, op))}
      />
      <Select
        aria-label="Condition"
        options={operators.map((each) => ({ value: each, label: operatorNames[each] ?? each }))}
        value={op}
        onChange={(chosen) => onChange(makeRequestLogFilter(field, chosen, value))}
      />
      {typeof value === "boolean" && (
        <Select
          aria-label="Value"
          options={[
            { value: true, label: "true" },
            { value: false, label: "false" },
          ]}
          value={value}
          onChange={setValue}
        />
      )}
      {Array.isArray(value) && (
        <TextField
          aria-label="Values"
          placeholder="separated by commas"
          value={typedList ?? value.join(", ")}
          onChange={setTypedList}
          onBlur={takeList}
          className="w-64"
        />
      )}
      {(typeof value === "string" || typeof value === "number") && (
        <TextField
          aria-label="Value"
          type={type === "number" ? "number" : "text"}
          value={String(value)}
          onChange={setValue}
          className="w-64"
        />
      )}
    </>
  );
}

/**
 * The choice of no second field. `setGroups` takes it out again, so it does not get into
 * `groupBy`.
 */
const NOTHING = "";

/**
 * Shows the options of the current mode; whatever is neither rows nor distribution is treated as a
 * breakdown. Each change hands over the complete options object of its mode, because the page
 * replaces that object whole.
 */
function ModeEditor({
  query,
  onChange,
}: {
  query: EditedQuery;
  onChange(fields: Partial<RequestLogQuery>): void;
}): ReactElement {
  const { breakdown, distribution, rows, mode } = query;
  // `rows` is an open record and may come from a pasted query, so its limit can be anything. A
  // missing, zero or unreadable one is shown as 100, and other entries of the record survive a
  // change of the limit.
  if (mode === "rows") {
    return (
      <Row label="At most">
        <NumberField
          aria-label="At most"
          min={1}
          max={1000}
          value={Number(rows.limit) || 100}
          onChange={(limit) => onChange({ rows: { ...rows, limit } })}
        />
        rows, the newest first
      </Row>
    );
  }
  if (mode === "distribution") {
    // A pasted query may name the field alone; its thresholds then count as an empty list.
    const { field, thresholds = [] } = distribution;
    return (
      <Row label="Of">
        <Select
          aria-label="Distribution of"
          options={fieldOptions(metricFields)}
          value={field}
          onChange={(chosen) => onChange({ distribution: { field: chosen, thresholds } })}
        />
        <ThresholdsField
          thresholds={thresholds}
          onChange={(changed) => onChange({ distribution: { field, thresholds: changed } })}
        />
      </Row>
    );
  }
  const { groupBy, metrics } = breakdown;
  // One or two fields are grouped by, and a missing second one shows as "nothing more".
  const [first, second = NOTHING] = groupBy;
  // Choosing the same field in both selects leaves it once: `["model", "model"]` becomes
  // `["model"]`. The order of the two is kept.
  const setGroups = (groups: string[]) =>
    onChange({ breakdown: { metrics, groupBy: [...new Set(groups)].filter((each) => each !== NOTHING) } });
  const setMetrics = (changed: readonly RequestLogMetric[]) => onChange({ breakdown: { groupBy, metrics: changed } });
  // The last metric gets no `onRemove` and so no button to remove it. A new one starts as a count,
  // the one kind that needs no field.
  return (
    <>
      <Row label="By">
        <Select
          aria-label="Group by"
          options={fieldOptions(Object.keys(logFields))}
          value={first}
          onChange={(chosen) => setGroups([chosen, second])}
        />
        <Select
          aria-label="Then by"
          options={[{ value: NOTHING, label: "nothing more" }, ...fieldOptions(Object.keys(logFields))]}
          value={second}
          onChange={(chosen) => setGroups([first, chosen])}
        />
      </Row>
      <Row label="Metrics">
        <div className="flex flex-col items-start gap-2">
          {metrics.map((metric, i) => (
            <RequestLogMetricEditor
              // biome-ignore lint/suspicious/noArrayIndexKey: two may be equal, and none keeps a state of its own
              key={i}
              metric={metric}
              onChange={(changed) => setMetrics(metrics.with(i, changed))}
              onRemove={metrics.length > 1 ? () => setMetrics(metrics.toSpliced(i, 1)) : undefined}
            />
          ))}
          <Button size="small" onClick={() => setMetrics([...metrics, { kind: "count" }])}>
            Add metric
          </Button>
        </div>
      </Row>
    </>
  );
}

interface RequestLogMetricEditorProps {
  metric: RequestLogMetric;
  onChange(metric: RequestLogMetric): void;
  /** Missing when it has to stay. */
  onRemove?(): void;
}

/**
 * Holds no state. `changeRequestLogMetric` works out the whole metric after each change, so the
 * field and the percentile appear and vanish together with the kind that uses them.
 */
function RequestLogMetricEditor({ metric, onChange, onRemove }: RequestLogMetricEditorProps): ReactElement {
  const change = (changed: Parameters<typeof changeRequestLogMetric>[1]) =>
    onChange(changeRequestLogMetric(metric, changed));
  // The percentile is handed on as typed text and comes back as a number between 0 and 100: 150
  // turns into 100 at once, and an emptied field into 0.
  return (
    <div className="flex items-center gap-2">
      <Select
        aria-label="Metric kind"
        options={listOptions(metricKinds)}
        value={metric.kind}
        onChange={(kind) => change({ kind: kind as keyof typeof metricKinds })}
      />
      {metric.kind !== "count" && (
        <Select
          aria-label="Metric field"
          options={fieldOptions(metricFields)}
          value={metric.field ?? metricFields[0]}
          onChange={(field) => change({ field })}
        />
      )}
      {metric.kind === "percentile" && (
        <TextField
          type="number"
          min={0}
          max={100}
          aria-label="p"
          value={String(metric.p)}
          onChange={(p) => change({ p })}
          className="w-24"
        />
      )}
      {onRemove && (
        <button
          type="button"
          aria-label="Remove metric"
          title="Remove metric"
          className="px-1.5 zq-clr-content-secondary hover:zq-clr-content-primary"
          onClick={onRemove}
        >
          ×
        </button>
      )}
    </div>
  );
}

/**
 * Like the list in `FilterEditor`, it keeps the typed text until the field loses focus, and only
 * then makes numbers of it.
 */
function ThresholdsField({
  thresholds,
  onChange,
}: {
  thresholds: readonly number[];
  onChange(thresholds: number[]): void;
}): ReactElement {
  const [typed, setTyped] = useState<string>();
  const take = () => {
    // Empty parts are dropped before the conversion, because `Number("")` is 0 and a trailing
    // comma would add a threshold of 0.
    const numbers = (typed ?? "").split(",").flatMap((each) => (each.trim() ? Number(each) : []));
    // What is no number is left out, and the rest is sorted by size: "5000, abc, 1000" gives
    // `[1000, 5000]`. Without the comparison function, `sort` would compare as text and put 1000
    // before 5.
    if (typed !== undefined) onChange(numbers.filter(Number.isFinite).sort((a, b) => a - b));
    setTyped(undefined);
  };
  return (
    <TextField
      aria-label="Thresholds"
      placeholder="thresholds, separated by commas"
      value={typed ?? thresholds.join(", ")}
      onChange={setTyped}
      onBlur={take}
      className="w-72"
    />
  );
}

/** What somebody else has copied. */
function PastedQuery({ onTake }: { onTake(query: RequestLogQuery): void }): ReactElement {
  const [pasted, setPasted] = useState("");
  // Worked out again on each render instead of being stored, so the error, the button and the text
  // cannot disagree.
  const query = parseRequestLogQuery(parseIfJson(pasted));
  // An empty field disables the button but shows no error. Taking the query replaces everything
  // edited so far: the page lays it over `usualQuery`, not over the current state.
  return (
    <details>
      <summary className="w-fit cursor-default zq-clr-content-secondary">Take a copied query</summary>
      <div className="mt-2 flex flex-col items-start gap-2">
        <TextArea
          aria-label="Copied query"
          value={pasted}
          onChange={setPasted}
          error={pasted.trim() !== "" && !query ? "This is no query." : undefined}
          className="w-full max-w-[720px] font-mono"
        />
        <Button disabled={!query} onClick={() => query && onTake(query)}>
          Take it
        </Button>
      </div>
    </details>
  );
}

function Answer({ meta, rows, mode }: z.output<typeof resultForm> & { mode: string }): ReactElement {
  // Rows need not have the same keys, so the columns are gathered from all of them in the order in
  // which they first appear: `{a, b}` and `{a, c}` give a, b, c.
  const columns = [...new Set(rows.flatMap((row) => Object.keys(row)))];
  // The chart expects `bucket` and `count` in each row of a distribution, and a count that is no
  // number is drawn as 0. In the headings each word that names a field is replaced by its label,
  // so "sum durationMs" reads "sum Duration (ms)", and other words stay.
  return (
    <>
      {mode === "distribution" && (
        <BarChart
          label="Distribution"
          points={rows.map(({ bucket, count: counted }) => ({ label: String(bucket), value: Number(counted) || 0 }))}
        />
      )}
      <DataTable
        rows={rows}
        keyOf={(_, index) => index}
        columns={columns.map((key) => ({
          key,
          // Such as "sum durationMs".
          label: key.replace(/\w+/g, (word) => logFields[word]?.label ?? word),
          // Numbers and text go to the table as they are. Booleans, null and objects are turned
          // into JSON text, and a key this row lacks stays undefined.
          value(row: (typeof rows)[0]) {
            const value = row[key];
            return typeof value === "number" || typeof value === "string" ? value : JSON.stringify(value);
          },
        }))}
      />
      <RequestLogResultMetaLine meta={meta} />
      <JsonViewer src={rows} name="rows" collapsed />
    </>
  );
}

function RequestLogResultMetaLine({ meta }: { meta: ResultMeta }): ReactElement {
  const { docsExamined, elapsedMs, indexUsed, keysExamined, readFrom, truncated, warnings } = meta;
  // Figures that were not sent leave `false` here, which is filtered out before joining. An
  // `indexUsed` of null is shown as "none", since the server did say something about it.
  const entries = [
    `elapsedMs: ${formatCount(elapsedMs)}`,
    `readFrom: ${readFrom}`,
    `truncated: ${truncated}`,
    indexUsed !== undefined && `indexUsed: ${indexUsed ?? "none"}`,
    keysExamined !== undefined && `keysExamined: ${formatCount(keysExamined)}`,
    docsExamined !== undefined && `docsExamined: ${formatCount(docsExamined)}`,
  ];
  // The notice about a cut result comes first, ahead of the server's own warnings, because it
  // changes how all the figures above are to be read.
  const shownWarnings = truncated
    ? ["A limit cut this result; it does not include every match.", ...warnings]
    : warnings;
  return (
    <div className="text-sm zq-clr-content-tertiary">
      {entries.filter(Boolean).join(" · ")}
      {shownWarnings.map((warning) => (
        <p key={warning} className="zq-clr-content-warning">
          {warning}
        </p>
      ))}
    </div>
  );
}
