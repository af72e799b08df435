import { z } from "zod";
import { parseIfJson } from "#libs/shared/http_request.ts";
import { count, flag, optionalNumber, optionalText, tolerantList } from "../answer_forms.ts";
import type { AiStreamPhase } from "./run_graph.ts";

const streamTiming = z
  .object({
    firstThinkingAt: optionalNumber,
    firstOutputAt: optionalNumber,
    lastChunkAt: optionalNumber,
    providerFirstThinkingMs: optionalNumber,
    providerFirstOutputMs: optionalNumber,
    reasoningTokens: optionalNumber,
    outputTokens: optionalNumber,
  })
  .optional()
  .catch(undefined);

const usage = z
  .object({
    inputTokens: optionalNumber,
    cachedInputTokens: optionalNumber,
    outputTokens: optionalNumber,
    thinkingTokens: optionalNumber,
  })
  .optional()
  .catch(undefined);

const times = { startedAt: optionalNumber, finishedAt: optionalNumber, streamTiming };
const text = z.string().catch("");

const modelRequest = z.object({
  label: text,
  /** In place of that of the step. */
  promptName: optionalText,
  input: text,
  output: text,
  usage,
  dependsOn: z.array(z.string()).optional().catch(undefined),
  ...times,
});

/** One step of a run: a prompt, something read or written, or what went in and came out. */
const pipelineNode = z.object({
  id: z.string(),
  kind: z.string(),
  /** For people. */
  label: optionalText,
  dependsOn: tolerantList(z.string()),
  promptName: optionalText,
  /** As JSON. */
  input: text,
  output: text,
  requests: tolerantList(modelRequest),
  usage,
  costInMillicents: count,
  computedBeforePage: flag,
  sentFromClient: flag,
  sentToClientInProd: flag,
  /** What a read or write was about. */
  target: optionalText,
  ...times,
});
export type PromptPipelineNode = z.output<typeof pipelineNode>;
export const pipelineNodes = tolerantList(pipelineNode);

export interface CachedPrompt {
  promptName: string;
  params: object;
}

/** The calls of prompts whose answers the backend may have kept, each once. */
export function cachedPromptsOf(nodes: readonly PromptPipelineNode[], includeBeforePage: boolean): CachedPrompt[] {
  const promptsByKey = new Map<string, CachedPrompt>();
  for (const { kind, promptName, computedBeforePage, requests, input } of nodes) {
    if (kind !== "textPrompt" || !promptName || (computedBeforePage && !includeBeforePage)) continue;
    for (const call of requests.length > 0 ? requests : [{ promptName, input }]) {
      const name = call.promptName ?? promptName;
      const params = parseObject(call.input);
      if (params) promptsByKey.set(`${name}\n${call.input}`, { promptName: name, params });
    }
  }
  return [...promptsByKey.values()];
}

function parseObject(json: string): object | undefined {
  const parsed = parseIfJson(json);
  return typeof parsed === "object" && parsed !== null && !Array.isArray(parsed) ? parsed : undefined;
}

/** The pictures that a step was given, from wherever in its input they stand. */
export function imageUrlsIn(json: string): string[] {
  const found = new Set<string>();
  const search = (value: unknown) => {
    if (typeof value === "string") {
      if (/^data:image\/|^https?:\/\/\S+\.(png|jpe?g|gif|webp)(\?\S*)?$/i.test(value)) found.add(value);
    } else if (typeof value === "object" && value !== null) Object.values(value).forEach(search);
  };
  search(parseIfJson(json));
  return [...found];
}

export interface NodeBadge {
  text: string;
  look: "input" | "sent" | "unsent" | "read" | "write";
}

const badges: Record<string, NodeBadge> = {
  readDatabase: { text: "Read Database", look: "read" },
  writeDatabase: { text: "Write Database", look: "write" },
  readExternal: { text: "Read External Source", look: "read" },
  readStorage: { text: "Read Storage", look: "read" },
  writeStorage: { text: "Write Storage", look: "write" },
};

/** What kind of step it is, where that is not plain from its name. */
export function badgeOfNode(node: PromptPipelineNode): NodeBadge | undefined {
  const { kind, sentFromClient, sentToClientInProd, target } = node;
  let badge = Object.hasOwn(badges, kind) ? badges[kind] : undefined;
  if (kind === "input" && sentFromClient) badge = { text: "Sent from Client", look: "input" };
  if (kind === "output") {
    badge = sentToClientInProd
      ? { text: "Sent to Client in Prod", look: "sent" }
      : { text: "Not sent to client in prod", look: "unsent" };
  }
  return badge && target ? { ...badge, text: `${badge.text} · ${target}` } : badge;
}

const phaseLabels: Partial<Record<AiStreamPhase["phase"], string>> = {
  connecting: "Connecting",
  waiting: "Queue and prompt processing",
  hiddenThinking: "Hidden thinking (estimated)",
  thinking: "Thinking",
  streaming: "Streaming",
};

export const requestPhaseLabel = (phase: AiStreamPhase["phase"]): string => phaseLabels[phase] ?? "Finishing";

/** The graph is laid out in cells, and a step takes several. */
export const CELL_PX = 20;
export const STEP_CELLS = { x: 15, y: 4 };
const DISTANCE_CELLS = { x: 19, y: 5 };

export interface Cell {
  x: number;
  y: number;
}

/** Each step stands to the right of all that it rests on, one below the other. */
export function layoutSteps(nodes: readonly Pick<PromptPipelineNode, "id" | "dependsOn">[]): Map<string, Cell> {
  const dependsOnById = new Map(nodes.map(({ id, dependsOn }) => [id, dependsOn]));
  const columnsById = new Map<string, number>();
  const columnOf = (id: string): number => {
    const known = columnsById.get(id);
    if (known !== undefined) return known;
    // A step that rests on itself by some way around counts from the start.
    columnsById.set(id, 0);
    const below = (dependsOnById.get(id) ?? []).filter((each) => dependsOnById.has(each));
    const column = Math.max(-1, ...below.map(columnOf)) + 1;
    columnsById.set(id, column);
    return column;
  };
  const rowsUsed: number[] = [];
  return new Map(
    nodes.map(({ id }) => {
      const column = columnOf(id);
      const row = rowsUsed[column] ?? 0;
      rowsUsed[column] = row + 1;
      return [id, { x: column * DISTANCE_CELLS.x, y: row * DISTANCE_CELLS.y }];
    }),
  );
}

const LEAST_MARGIN_PX = 24;

/** Where a view has to be scrolled to along one axis, for the step to stand in its middle. */
export function scrollOffsetOfStep(cell: number, cells: number, viewportPx: number): number {
  return cell * CELL_PX - Math.max(LEAST_MARGIN_PX, (viewportPx - cells * CELL_PX) / 2);
}
