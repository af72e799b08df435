/*
 * Works out what a view of an AI run needs from its recorded steps: token and cost sums,
 * durations, the phases of a streamed request, steps that started early, and where the connecting
 * lines go. The functions are pure: they leave their arguments unchanged, keep no state, and get
 * the current time passed in. A step with requests is measured by them and one without by its own
 * times, for durations and early starts alike. Steps refer to each other by id, and an id that
 * matches no step is passed over.
 */
import type { AiUsage } from "#client/ai_calls/calls/ai_call.ts";

/* The steps of a longer work with AI, as developers look into it. Times are in milliseconds. */

export interface AiStreamTiming {
  firstThinkingAt?: number;
  firstOutputAt?: number;
  lastChunkAt?: number;
  /** How long the provider itself took. */
  providerFirstThinkingMs?: number;
  providerFirstOutputMs?: number;
  reasoningTokens?: number;
  outputTokens?: number;
}

interface Timed {
  startedAt?: number;
  /** Missing while it runs. */
  finishedAt?: number;
  streamTiming?: AiStreamTiming;
}

export interface AiRunRequest extends Timed {
  label: string;
  input: string;
  output: string;
  usage?: AiRunUsage;
  dependsOn?: readonly string[];
}

/** Without `requests` it stands for a single one. */
export interface AiRunNode extends Timed {
  id: string;
  kind: string;
  dependsOn: readonly string[];
  requests: readonly AiRunRequest[];
  usage?: AiRunUsage;
  costInMillicents?: number;
}

const counts = ["inputTokens", "cachedInputTokens", "outputTokens", "thinkingTokens"] as const;
const costs = ["inputCostInMillicents", "outputCostInMillicents", "thinkingCostInMillicents"] as const;

export interface AiRunUsage
  extends Partial<Record<(typeof counts)[number] | (typeof costs)[number] | "reportedThinkingTokens", number>> {
  inputTruncation?: AiUsage["inputTruncation"];
}

export function toAiRunUsage(usage: AiUsage): AiRunUsage {
  // Cached tokens are part of the input: 30 cached and 70 uncached give 100 input tokens. Without
  // prompt tokens both count as 0, while missing output and thinking counts stay undefined.
  const { cached = 0, uncached = 0 } = usage.prompt_tokens ?? {};
  return {
    ...usage.cost_breakdown,
    inputTokens: cached + uncached,
    cachedInputTokens: cached,
    outputTokens: usage.completion_tokens?.content,
    thinkingTokens: usage.completion_tokens?.reasoning,
    reportedThinkingTokens: usage.thinkingTokens,
    inputTruncation: usage.inputTruncation,
  };
}

/** Its own, or that of its requests together. */
export function getAiRunNodeUsage({ usage, requests }: AiRunNode): AiRunUsage | undefined {
  const usages = requests.flatMap((request) => request.usage ?? []);
  // A usage of the step's own wins and is not added to that of its requests. With neither, the
  // result is undefined rather than zeros.
  if (usage || usages.length === 0) return usage;
  const sumOf = (field: (typeof counts)[number] | (typeof costs)[number]) =>
    usages.reduce((sum, each) => sum + (each[field] ?? 0), 0);
  // Token counts come out as 0 when no request has them, but a cost appears only if at least one
  // request names it, so an unknown cost does not read as 0.
  const known = costs.filter((field) => usages.some((each) => each[field] !== undefined));
  return Object.fromEntries([...counts, ...known].map((field) => [field, sumOf(field)]));
}

export type AiRunMetric = "cost" | "summedTime" | "longestRequest" | "span" | "busyTime";

/** "busyTime" counts once what ran side by side. */
export function getAiRunNodeMetric(node: AiRunNode, metric: AiRunMetric, now: number): number | undefined {
  if (metric === "cost") return node.costInMillicents;
  // What has not begun is left out, and what still runs lasts until now. The order by start lets
  // the span read its beginning from the first entry and the busy time be summed in one pass.
  const times = requestsOf(node)
    .flatMap(({ startedAt, finishedAt = now }) =>
      startedAt === undefined ? [] : [{ start: startedAt, end: finishedAt }],
    )
    .sort((a, b) => a.start - b.start);
  if (times.length === 0) return undefined;
  const lengths = times.map(({ start, end }) => end - start);
  if (metric === "summedTime") return lengths.reduce((sum, length) => sum + length, 0);
  if (metric === "longestRequest") return Math.max(...lengths);
  if (metric === "span") return Math.max(...times.map(({ end }) => end)) - times[0]!.start;
  let [busy, until] = [0, Number.NEGATIVE_INFINITY];
  // Only time after the latest end so far is added. For 0–10 and 5–12 that is 10 + 2; a request of
  // 3–6 inside the first would add 0 and must not move that end back.
  for (const { start, end } of times) {
    busy += Math.max(0, end - Math.max(start, until));
    until = Math.max(until, end);
  }
  return busy;
}

const requestsOf = (node: AiRunNode): readonly (Timed & { dependsOn?: readonly string[] })[] =>
  node.requests.length > 0 ? node.requests : [node];

export interface AiStreamPhase {
  phase: "connecting" | "waiting" | "hiddenThinking" | "thinking" | "streaming" | "finishing";
  start: number;
  end: number;
}

/** What one request spent its time with. Some models think without a word: how long follows from their tokens. */
export function getAiStreamPhases(start: number, end: number, timing: AiStreamTiming | undefined): AiStreamPhase[] {
  const { firstThinkingAt, firstOutputAt, lastChunkAt } = timing ?? {};
  const first = Math.min(firstThinkingAt ?? Number.POSITIVE_INFINITY, firstOutputAt ?? Number.POSITIVE_INFINITY);
  if (!timing || first === Number.POSITIVE_INFINITY) return [];
  const within = (time: number) => Math.min(end, Math.max(start, time));
  const delays = [timing.providerFirstThinkingMs, timing.providerFirstOutputMs].filter((delay) => delay !== undefined);
  // The shorter provider delay is counted back from the first sign of an answer: first thinking at
  // 500 with a delay of 300 ends the connecting at 200. Without a delay, waiting begins at the
  // start and connecting has no length.
  const waitingFrom = delays.length > 0 ? within(first - Math.min(...delays)) : start;
  // Thinking first reported with the output or after it gets no phase of its own; that time
  // belongs to streaming.
  const thinksFirst = firstThinkingAt !== undefined && (firstOutputAt === undefined || firstThinkingAt < firstOutputAt);
  const marks: [AiStreamPhase["phase"], number | undefined][] = [
    ["connecting", start],
    ["waiting", waitingFrom],
    ["thinking", thinksFirst ? firstThinkingAt : undefined],
    ["streaming", firstOutputAt],
    ["finishing", lastChunkAt],
  ];
  // Each phase ends where the next mark begins. The sort is stable, so of several marks at one
  // time the last listed keeps the time, and the others have no length and drop out. Marks outside
  // the request are moved to its edges.
  const sorted = marks
    .flatMap(([phase, at]) => (at === undefined ? [] : [{ phase, start: within(at) }]))
    .sort((a, b) => a.start - b.start);
  const phases = sorted
    .map((mark, i) => ({ ...mark, end: sorted[i + 1]?.start ?? end }))
    .filter((phase) => phase.end > phase.start);
  return firstThinkingAt === undefined ? withHiddenThinking(phases, timing) : phases;
}

function withHiddenThinking(
  phases: AiStreamPhase[],
  { outputTokens, reasoningTokens }: AiStreamTiming,
): AiStreamPhase[] {
  const waiting = phases.find(({ phase }) => phase === "waiting");
  const streaming = phases.find(({ phase }) => phase === "streaming");
  // The estimate needs both phases and both token counts; an output count of 0 would also mean a
  // division by zero.
  if (!waiting || !streaming || !outputTokens || !reasoningTokens) return phases;
  // Thinking tokens are taken to come as fast as the streamed ones. At 2 ms each, 300 of them fill
  // the last 600 ms of the waiting; if they need more than there is, they fill it all.
  const timeOfToken = (streaming.end - streaming.start) / outputTokens;
  const thoughtFrom = Math.max(waiting.start, waiting.end - reasoningTokens * timeOfToken);
  const thinking: AiStreamPhase = { phase: "hiddenThinking", start: thoughtFrom, end: waiting.end };
  return phases.flatMap((each) => {
    if (each !== waiting) return [each];
    return thoughtFrom > waiting.start ? [{ ...waiting, end: thoughtFrom }, thinking] : [thinking];
  });
}

/** A step with all that it rests on. The filter leaves out requests without these words. */
export function focusAiRunGraph<Node extends AiRunNode>(
  nodes: readonly Node[],
  focus?: { nodeId: string; requestFilter: string },
): readonly Node[] {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  // A focus on an unknown step is ignored together with its filter.
  if (!focus || !byId.has(focus.nodeId)) return nodes;
  const kept = new Set([focus.nodeId]);
  // Iterating a Set also reaches what is added meanwhile, so this follows the dependencies all the
  // way down. An id is held only once, so even a circle comes to an end.
  for (const id of kept) for (const below of byId.get(id)?.dependsOn ?? []) kept.add(below);
  const words = focus.requestFilter.trim().toLowerCase();
  const matches = ({ label, input, output }: AiRunRequest) =>
    [label, input, output].some((text) => text.toLowerCase().includes(words));
  return nodes
    .filter(({ id }) => kept.has(id))
    .map((node) => {
      // The filter is matched as one piece of text, ignoring case. A step where nothing matches
      // keeps all its requests, so filtering takes no step out of the graph.
      const found = words ? node.requests.filter(matches) : [];
      return found.length > 0 ? { ...node, requests: found } : node;
    });
}

/** Steps that began before what they rest on had ended: "streams" when some of that had already come. */
export function classifyEarlyStarts(nodes: readonly AiRunNode[]): Map<string, "early" | "streams"> {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const marks = new Map<string, "early" | "streams">();
  for (const node of nodes) {
    if (node.kind === "input" || node.kind === "output") continue;
    for (const { startedAt, dependsOn = node.dependsOn } of requestsOf(node)) {
      // A request that names no dependencies takes those of its step. Input steps do not count as
      // something to wait for.
      const below = dependsOn.flatMap((id) => byId.get(id) ?? []).filter(({ kind }) => kind !== "input");
      const earlier = below.flatMap(requestsOf);
      // An end at the very moment of the start counts as ended. A request that still runs has no
      // end and does not count.
      const hadEnded = earlier.some(({ finishedAt }) => finishedAt !== undefined && finishedAt <= startedAt!);
      if (startedAt === undefined || earlier.length === 0 || hadEnded) continue;
      const hadBegun = earlier.some(
        ({ streamTiming }) => (streamTiming?.firstOutputAt ?? Number.POSITIVE_INFINITY) <= startedAt,
      );
      // One early request marks the whole step as early, even if another had marked it as
      // streaming; the reverse does not happen.
      if (!hadBegun) marks.set(node.id, "early");
      else if (!marks.has(node.id)) marks.set(node.id, "streams");
    }
  }
  return marks;
}

export interface AiRunEdge {
  source: string;
  target: string;
}

interface Point {
  x: number;
  y: number;
}

/** Lines from the right of each step to the left of the next, at places of their own along the height. */
export function layoutAiRunEdges(
  edges: readonly AiRunEdge[],
  positions: ReadonlyMap<string, Point>,
  nodeHeight: number,
  nodeWidth = 300,
): { edge: AiRunEdge; from: Point; to: Point }[] {
  // An edge with an end that has no position is dropped, which lets the lookups below rely on
  // finding one.
  const placed = edges.filter(({ source, target }) => positions.has(source) && positions.has(target));
  const yOf = (edge: AiRunEdge, own: keyof AiRunEdge) => {
    const other = own === "source" ? "target" : "source";
    const place = (each: AiRunEdge) => positions.get(each[other])!;
    // Edges that share the step at this end are ordered by where their other ends lie, top to
    // bottom and then left to right, so lines to different steps do not cross needlessly.
    const group = placed
      .filter((each) => each[own] === edge[own])
      .sort((a, b) => place(a).y - place(b).y || place(a).x - place(b).x);
    // The height is divided evenly: on a step 90 high, two edges sit at 30 and 60, a single one at
    // 45. The index is found by identity, so the edge must be one of the placed objects.
    return positions.get(edge[own])!.y + (nodeHeight * (group.indexOf(edge) + 1)) / (group.length + 1);
  };
  return placed.map((edge) => ({
    edge,
    from: { x: positions.get(edge.source)!.x + nodeWidth, y: yOf(edge, "source") },
    to: { x: positions.get(edge.target)!.x, y: yOf(edge, "target") },
  }));
}
