/*
 * Draws the steps of a run as a graph or as a waterfall of timed bars, with the details of one
 * chosen step beneath. PipelineViewer holds the state: the focus narrows the nodes, and the
 * narrowed nodes feed the layout, both views and the lookup of the chosen step. Graph, Waterfall
 * and the request picker in StepDetails all report back through one callback, which selects,
 * highlights for a moment and scrolls. New nodes arrive as props while a run goes on, and the
 * choice outlasts them because it is held by id.
 */
import { type CSSProperties, type ReactElement, useEffect, useMemo, useRef, useState } from "react";
import { getAiFlowLegend } from "#client/ai_calls/runs/flow_legend.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { isSafeUrl } from "#client/ui/markdown/markdown_rules.ts";
import { formatCount } from "../cells/percents.ts";
import { toDollars } from "./ai_usage.ts";
import { PayloadSection, SystemPromptSection } from "./payloads.tsx";
import {
  badgeOfNode,
  CELL_PX,
  imageUrlsIn,
  layoutSteps,
  type NodeBadge,
  type PromptPipelineNode,
  requestPhaseLabel,
  STEP_CELLS,
  scrollOffsetOfStep,
} from "./pipeline_graph.ts";
import {
  type AiRunMetric,
  type AiStreamPhase,
  classifyEarlyStarts,
  focusAiRunGraph,
  getAiRunNodeMetric,
  getAiRunNodeUsage,
  getAiStreamPhases,
  layoutAiRunEdges,
} from "./run_graph.ts";

const metricLabels: Record<AiRunMetric, string> = {
  cost: "Cost",
  busyTime: "Time",
  summedTime: "Time of all requests",
  longestRequest: "Longest request",
  span: "From start to end",
};

/**
 * How long the ring round a step stays after a click. Another click starts the time anew.
 */
const HIGHLIGHT_MS = 1200;

interface Selected {
  id: string;
  /** Of its requests, which one. */
  request: number;
}

/** The steps of a run: what rests on what, or what took how long. Below them, all that is known of one step. */
export function PipelineViewer({ nodes }: { nodes: readonly PromptPipelineNode[] }): ReactElement {
  const [view, setView] = useState<"graph" | "waterfall">("graph");
  const [metric, setMetric] = useState<AiRunMetric>("busyTime");
  const [selected, setSelected] = useState<Selected>();
  const [highlighted, setHighlighted] = useState<string>();
  // Undefined means that all steps are shown. The filter text lives in the same object, so leaving
  // the focus forgets it too.
  const [focus, setFocus] = useState<{ nodeId: string; requestFilter: string }>();
  const area = useRef<HTMLDivElement>(null);
  // Kept in a ref so that the next click can cancel it, without a render when it changes.
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  // Cancels a pending reset of the highlight when the viewer goes away.
  useEffect(() => () => clearTimeout(timer.current), []);

  const shown = useMemo(() => focusAiRunGraph(nodes, focus), [nodes, focus]);
  // Laid out from the narrowed steps, so a step outside the focus has no cell.
  const cells = useMemo(() => layoutSteps(shown), [shown]);
  // Looked up anew in each render. If the focus hides the chosen step, its details vanish, but the
  // id is kept and they return once the step is shown again. A step found here implies that
  // `selected` is set, which the `selected!` in the markup rests on.
  const step = shown.find(({ id }) => id === selected?.id);

  // Every click on a step, a bar or a request option ends here. Without a request number the first
  // request is chosen. Cancelling the old timer matters: otherwise a second click within the
  // highlight time would lose its ring when the first one's time ran out.
  const focusPromptNode = (id: string, request = 0) => {
    setSelected({ id, request });
    setHighlighted(id);
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setHighlighted(undefined), HIGHLIGHT_MS);
    // Scrolling waits for the next frame, so that the new selection can be drawn first. The viewer
    // may be gone by then, hence the check of the ref.
    requestAnimationFrame(() => {
      const frame = area.current;
      if (!frame) return;
      if (view === "waterfall") {
        // Compares the attribute in code instead of putting the id into a selector, so an id with
        // quotes or brackets needs no escaping.
        const rows = [...frame.querySelectorAll("[data-step]")];
        rows
          .find((row) => row.getAttribute("data-step") === id)
          ?.scrollIntoView({ behavior: "smooth", block: "center" });
        return;
      }
      // Graph steps are scrolled to by their place in the layout, not by their element. Cells
      // count in grid units, while the frame's size is in pixels.
      const cell = cells.get(id);
      if (!cell) return;
      frame.scrollTo({
        left: scrollOffsetOfStep(cell.x, STEP_CELLS.x, frame.clientWidth),
        top: scrollOffsetOfStep(cell.y, STEP_CELLS.y, frame.clientHeight),
        behavior: "smooth",
      });
    });
  };
  const steps = { nodes: shown, metric, selectedId: selected?.id, highlighted, onFocus: focusPromptNode };
  return (
    <div className="flex flex-col gap-4 text-ui">
      <div className="flex flex-wrap items-center gap-3">
        <div className="w-52">
          <SegmentedControl
            theme="pill"
            aria-label="View"
            segments={[
              { value: "graph" as const, label: "Graph" },
              { value: "waterfall" as const, label: "Waterfall" },
            ]}
            value={view}
            onSelect={setView}
          />
        </div>
        <Select
          aria-label="Figure"
          options={Object.entries(metricLabels).map(([value, label]) => ({ value: value as AiRunMetric, label }))}
          value={metric}
          onChange={setMetric}
        />
        {focus ? (
          <>
            <TextField
              aria-label="Requests with these words"
              placeholder="Requests with these words"
              value={focus.requestFilter}
              onChange={(requestFilter) => setFocus({ ...focus, requestFilter })}
              className="w-60"
            />
            <Button onClick={() => setFocus(undefined)}>Show all steps</Button>
          </>
        ) : (
          step && (
            <Button onClick={() => setFocus({ nodeId: step.id, requestFilter: "" })}>
              Only what this step rests on
            </Button>
          )
        )}
      </div>
      <div ref={area} className="relative h-[420px] overflow-auto rounded-md border">
        {view === "graph" ? <Graph {...steps} cells={cells} /> : <Waterfall {...steps} />}
      </div>
      {view === "graph" && <Legend entries={getAiFlowLegend()} />}
      {step ? (
        <StepDetails key={step.id} node={step} request={selected!.request} onFocus={focusPromptNode} />
      ) : (
        <p className="zq-clr-content-tertiary">Choose a step to look into it.</p>
      )}
    </div>
  );
}

interface StepsProps {
  nodes: readonly PromptPipelineNode[];
  metric: AiRunMetric;
  selectedId: string | undefined;
  highlighted: string | undefined;
  onFocus(id: string, request?: number): void;
}

/**
 * Only a missing label or prompt name falls through to the next choice; an empty string would be
 * shown as it is. A step with neither shows its kind, such as "textPrompt".
 */
const nameOf = ({ label, promptName, kind }: PromptPipelineNode) => label ?? promptName ?? kind;
/**
 * Pixels of one box. The edges are laid out with the same size, so lines meet the boxes at their
 * borders.
 */
const stepSize = { width: STEP_CELLS.x * CELL_PX, height: STEP_CELLS.y * CELL_PX };
const GRAPH_MARGIN = 24;

/**
 * Lines are drawn in one SVG and the steps as buttons over it, both placed in the same pixel
 * space. `cells` must come from the same nodes, since each node is expected to have a position.
 */
function Graph(props: StepsProps & { cells: ReturnType<typeof layoutSteps> }): ReactElement {
  const { nodes, metric, selectedId, highlighted, cells, onFocus } = props;
  // One moment for the whole drawing, so steps still running are measured alike. Nothing here
  // ticks: their figures move on with the next render.
  const now = Date.now();
  const earlyStarts = classifyEarlyStarts(nodes);
  const positions = new Map([...cells].map(([id, { x, y }]) => [id, { x: x * CELL_PX, y: y * CELL_PX }]));
  // Lines run from what is needed to what needs it: a step c with dependsOn [a, b] gives a to c
  // and b to c.
  const edges = nodes.flatMap(({ id, dependsOn }) => dependsOn.map((source) => ({ source, target: id })));
  const ends = [...positions.values()];
  // Positions are upper left corners, so the farthest one needs a box added: corners at 0 and 300
  // give 300 plus one box width. The 0 keeps the result finite when there are no steps.
  const width = Math.max(0, ...ends.map(({ x }) => x)) + stepSize.width;
  const height = Math.max(0, ...ends.map(({ y }) => y)) + stepSize.height;
  return (
    <div className="relative" style={{ width, height, margin: GRAPH_MARGIN }}>
      <svg aria-hidden width={width} height={height} className="absolute overflow-visible">
        {layoutAiRunEdges(edges, positions, stepSize.height, stepSize.width).map(({ edge, from, to }) => {
          // How far the curve's control points lie out from its ends, so that it leaves to the
          // right and arrives from the left. From x 100 to x 300 both points lie at 200. From 100
          // to 110 half the distance would be 5, so 20 is taken and the points lie at 120 and 90,
          // which still gives a visible curve.
          const bend = Math.max(20, (to.x - from.x) / 2);
          return (
            <path
              key={`${edge.source} ${edge.target}`}
              d={`M${from.x},${from.y} C${from.x + bend},${from.y} ${to.x - bend},${to.y} ${to.x},${to.y}`}
              fill="none"
              stroke="var(--border-strong)"
              strokeWidth={1.5}
            />
          );
        })}
      </svg>
      {nodes.map((node) => {
        const { x, y } = positions.get(node.id)!;
        // Steps that did not start early have no entry and get no remark. Of those that have one,
        // "early" reads as began early and any other value as reads along.
        const early = earlyStarts.get(node.id);
        return (
          <button
            key={node.id}
            type="button"
            aria-pressed={node.id === selectedId}
            onClick={() => onFocus(node.id)}
            style={{ ...stepSize, left: x, top: y }}
            className={`absolute flex flex-col items-start justify-between gap-1 rounded-md border p-2.5 text-start transition-shadow ${node.id === selectedId ? "zq-clr-border-accent zq-clr-background-accent" : "zq-clr-background-elevated"} ${highlighted === node.id ? "shadow-[0_0_0_4px_var(--border-accent)]" : "shadow-10"}`}
          >
            <span className="max-w-full truncate font-medium">{nameOf(node)}</span>
            <PromptNodeKindBadge node={node} className="max-w-full" />
            <span className="text-xs zq-clr-content-tertiary tabular-nums">
              {metricText(node, metric, now)}
              {early && (early === "early" ? " · began early" : " · reads along")}
            </span>
          </button>
        );
      })}
    </div>
  );
}

/**
 * A step without a value for this metric shows a dash, which keeps it apart from a true zero.
 * Every metric but cost is taken as milliseconds.
 */
function metricText(node: PromptPipelineNode, metric: AiRunMetric, now: number): string {
  const value = getAiRunNodeMetric(node, metric, now);
  if (value === undefined) return "–";
  return metric === "cost" ? `$${toDollars(value).toFixed(4)}` : secondsText(value);
}

/**
 * Rounds to a tenth of a second: 1530 ms reads "1.5 s", and 40 ms reads "0.0 s".
 */
const secondsText = (ms: number) => `${(ms / 1000).toFixed(1)} s`;

/**
 * CSS variable names, to be wrapped in var() where used. The order of the keys is also the order
 * of the waterfall's legend.
 */
const phaseColors: Record<AiStreamPhase["phase"], string> = {
  connecting: "--hue-gray",
  waiting: "--hue-yellow",
  hiddenThinking: "--hue-orange",
  thinking: "--hue-purple",
  streaming: "--hue-green",
  finishing: "--hue-blue",
};

/**
 * Height of one lane in a waterfall row. Bars are 2 pixels lower, which leaves a gap between
 * lanes.
 */
const LANE_PX = 16;

/** What ran side by side stands one below the other. */
function lanesOf(requests: readonly { start: number; end: number }[]): number[] {
  // For each lane, when its latest request ends. Requests must come sorted by start. Take 0–10,
  // 5–8, 9–12 and 10–20: the second finds lane 0 busy and opens lane 1, the third fits into lane 1
  // after 8, and the fourth into lane 0, so the answer is [0, 1, 1, 0].
  const ends: number[] = [];
  return requests.map(({ start, end }) => {
    // With `<=`, a request that starts just when another ends takes over its lane. If none is
    // free, findIndex gives -1 and a new lane is added.
    const free = ends.findIndex((before) => before <= start);
    const lane = free < 0 ? ends.length : free;
    ends[lane] = end;
    return lane;
  });
}

/**
 * One row per step that has a start time, ordered by first start, with all bars on one common time
 * scale. The step's name selects its first request, a bar the request it stands for.
 */
function Waterfall({ nodes, selectedId, highlighted, metric, onFocus }: StepsProps): ReactElement {
  const now = Date.now();
  const rows = nodes.flatMap((node) => {
    // A step without requests stands in as its own single request, with index 0. The index is
    // taken before unstarted requests are dropped and before sorting, so it still points into
    // node.requests when a bar is clicked. What has not finished reaches up to now.
    const requests = (node.requests.length > 0 ? node.requests : [node]).flatMap((request, index) =>
      request.startedAt === undefined
        ? []
        : [{ index, start: request.startedAt, end: request.finishedAt ?? now, timing: request.streamTiming }],
    );
    // Needed by lanesOf, and it makes requests[0] the earliest, by which the rows are sorted
    // below. The array was just built by flatMap, so the node's own list keeps its order.
    requests.sort((a, b) => a.start - b.start);
    // Steps with no times are left out, so each row has at least one request and one lane.
    return requests.length > 0 ? [{ node, requests, lanes: lanesOf(requests) }] : [];
  });
  const all = rows.flatMap(({ requests }) => requests);
  const start = Math.min(...all.map((request) => request.start));
  // At least 1, so that a run whose times all coincide does not divide by zero in placeOf.
  const length = Math.max(1, ...all.map(({ end }) => end - start));
  // Turns times into shares of the whole run. With a start of 1000 and a length of 4000, a phase
  // from 2000 to 3000 gets left 25% and width 25%. The 2 pixels keep very short phases visible and
  // clickable.
  const placeOf = (from: number, to: number): CSSProperties => ({
    left: `${((from - start) / length) * 100}%`,
    width: `max(2px, ${((to - from) / length) * 100}%)`,
  });
  // With no rows, `start` is Infinity, so this must return before placeOf is used.
  if (rows.length === 0) return <p className="p-4 zq-clr-content-tertiary">No step has told when it ran.</p>;
  return (
    <div className="flex flex-col py-2">
      {rows
        .sort((a, b) => a.requests[0].start - b.requests[0].start)
        .map(({ node, requests, lanes }) => (
          <div
            key={node.id}
            data-step={node.id}
            className={`grid grid-cols-[220px_1fr_80px] items-center gap-3 px-3 py-1 ${node.id === selectedId ? "zq-clr-background-accent" : ""} ${highlighted === node.id ? "shadow-[inset_0_0_0_2px_var(--border-accent)]" : ""}`}
          >
            <button type="button" className="truncate text-start" onClick={() => onFocus(node.id)}>
              {nameOf(node)}
            </button>
            <div className="relative" style={{ height: LANE_PX * Math.max(...lanes) + LANE_PX }}>
              {requests.map(({ index, start: from, end, timing }, i) => {
                const phases = getAiStreamPhases(from, end, timing);
                // A request whose timing yields no phases still gets one bar over its full time,
                // in the colour of "finishing". It is named after the step, since the phase would
                // say something that is not known.
                const drawn = phases.length > 0 ? phases : [{ phase: "finishing" as const, start: from, end }];
                return drawn.map((phase) => {
                  const name = phases.length > 0 ? requestPhaseLabel(phase.phase) : nameOf(node);
                  const text = `${name}: ${secondsText(phase.end - phase.start)}`;
                  return (
                    <button
                      key={`${index} ${phase.phase}`}
                      type="button"
                      title={text}
                      aria-label={text}
                      onClick={() => onFocus(node.id, index)}
                      className="absolute rounded-xs hover:opacity-80"
                      style={{
                        ...placeOf(phase.start, phase.end),
                        top: LANE_PX * lanes[i],
                        height: LANE_PX - 2,
                        backgroundColor: `var(${phaseColors[phase.phase]})`,
                      }}
                    />
                  );
                });
              })}
            </div>
            <span className="text-right text-sm zq-clr-content-secondary tabular-nums">
              {metricText(node, metric, now)}
            </span>
          </div>
        ))}
      <div className="px-3 pt-3">
        <Legend
          entries={(Object.keys(phaseColors) as AiStreamPhase["phase"][]).map((phase) => ({
            name: requestPhaseLabel(phase),
            color: `var(${phaseColors[phase]})`,
          }))}
        />
      </div>
    </div>
  );
}

/**
 * Serves both views. The colour goes straight into the style, so callers pass a complete CSS
 * colour and not a bare variable name. Names serve as keys and must differ.
 */
function Legend({ entries }: { entries: readonly { name: string; color: string }[] }): ReactElement {
  return (
    <ul className="flex flex-wrap gap-x-4 gap-y-1 text-sm zq-clr-content-secondary">
      {entries.map(({ name, color }) => (
        <li key={name} className="inline-flex items-center gap-1.5">
          <span className="size-2.5 rounded-xs" style={{ backgroundColor: color }} />
          {name}
        </li>
      ))}
    </ul>
  );
}

/**
 * CSS variable names, one for each look; the Record type makes a new look fail to compile until it
 * has a colour here.
 */
const badgeColors: Record<NodeBadge["look"], string> = {
  input: "--hue-green",
  sent: "--hue-blue",
  unsent: "--hue-gray",
  read: "--hue-purple",
  write: "--hue-orange",
};

function PromptNodeKindBadge({
  node,
  className,
}: {
  node: PromptPipelineNode;
  className: string;
}): ReactElement | null {
  const badge = badgeOfNode(node);
  // Some steps have no badge, and then nothing takes up space in the box or heading.
  if (!badge) return null;
  // One colour for both text and background, the latter mixed down to 14 percent.
  const color = `var(${badgeColors[badge.look]})`;
  return (
    <span
      title={badge.text}
      className={`truncate rounded-xs px-1.5 font-medium text-xs ${className}`}
      style={{ color, backgroundColor: `color-mix(in srgb, ${color} 14%, transparent)` }}
    >
      {badge.text}
    </span>
  );
}

interface StepDetailsProps {
  node: PromptPipelineNode;
  /** Of its requests, which one. */
  request: number;
  onFocus(id: string, request?: number): void;
}

/**
 * Shows one request of the step. The chosen number is held by PipelineViewer, so picking another
 * goes through onFocus and comes back as a prop. The payload sections have the request in their
 * keys, so they mount anew instead of carrying their state over to another text.
 */
function StepDetails({ node, request, onFocus }: StepDetailsProps): ReactElement {
  const { id, requests, promptName, kind } = node;
  // Falls back to the step itself if it has no requests or none with this number. A prompt name on
  // the request takes precedence over the step's own further down.
  const shown = requests[request] ?? node;
  // Counts the whole step, so the figures stay the same when another request is picked.
  const usage = getAiRunNodeUsage(node);
  // The input is data from the run, and these URLs become image sources, so those that isSafeUrl
  // refuses are dropped. "Image 1", "Image 2" and so on number what is left.
  const images = imageUrlsIn(shown.input).filter((url) => isSafeUrl(url, true));
  return (
    <section className="flex flex-col gap-4 rounded-md border p-4">
      <div className="flex flex-wrap items-center gap-3">
        <h3 className="font-semibold text-md">{nameOf(node)}</h3>
        <PromptNodeKindBadge node={node} className="max-w-80" />
        {requests.length > 1 && (
          <Select
            aria-label="Request"
            options={requests.map(({ label }, i) => ({ value: i, label: label || `Request ${i + 1}` }))}
            value={request}
            onChange={(index) => onFocus(id, index)}
          />
        )}
        {usage && (
          <span className="text-sm zq-clr-content-secondary tabular-nums">
            {formatCount(usage.inputTokens ?? 0)} tokens in, {formatCount(usage.outputTokens ?? 0)} out,{" "}
            {formatCount(usage.thinkingTokens ?? 0)} thinking
          </span>
        )}
      </div>
      {kind === "textPrompt" && promptName && (
        <SystemPromptSection
          promptName={("promptName" in shown && shown.promptName) || promptName}
          input={shown.input}
        />
      )}
      {images.length > 0 && <InputImageGrid images={images.map((url, i) => ({ url, label: `Image ${i + 1}` }))} />}
      <div className="grid grid-cols-2 gap-4">
        <PayloadSection key={`input ${request}`} label="Input" initialMode="tree" text={shown.input} />
        <PayloadSection key={`output ${request}`} label="Output" text={shown.output} />
      </div>
    </section>
  );
}

interface InputImageGridProps {
  images: readonly { url: string; label: string }[];
  label?: string;
}

/** One of them at a time is large. */
function InputImageGrid({ images, label }: InputImageGridProps): ReactElement {
  // The position and not the URL, as the same picture may come twice and only one should grow.
  // Undefined when all are small; a click on the large one leads back there.
  const [enlarged, setEnlarged] = useState<number>();
  return (
    <section className="flex flex-col gap-2">
      <h4 className="font-medium">{label ?? `Input images (${formatCount(images.length)})`}</h4>
      <div className="grid grid-cols-2 gap-3">
        {images.map((image, i) => {
          const isEnlarged = enlarged === i;
          return (
            <button
              // biome-ignore lint/suspicious/noArrayIndexKey: the same picture may come twice
              key={i}
              type="button"
              aria-expanded={isEnlarged}
              onClick={() => setEnlarged(isEnlarged ? undefined : i)}
              className={`flex flex-col items-center gap-1 rounded-sm border p-2 text-sm ${isEnlarged ? "col-span-2" : ""}`}
            >
              <img
                src={image.url}
                alt={image.label}
                className={`w-full object-contain ${isEnlarged ? "max-h-[60vh]" : "h-24"}`}
              />
              {image.label}
            </button>
          );
        })}
      </div>
    </section>
  );
}
