import { z } from "zod";
import { countsByName, optionalText, tolerantList, tolerantMap } from "../answer_forms.ts";

/** A way through the product, step by step. */
const simpleFlow = z.object({
  id: z.string(),
  name: z.string(),
  steps: tolerantList(z.object({ trackable: z.string(), name: z.string(), actionsToTrack: tolerantList(z.string()) })),
  /** The event with which somebody has come to the end. */
  completed: z.string(),
  errorTrackables: tolerantList(z.string()),
});
export type SimpleFlow = z.output<typeof simpleFlow>;

const flowNode = z.object({
  trackable: z.string(),
  name: z.string(),
  lane: z.string(),
  actionsToTrack: tolerantList(z.string()),
});
export type FlowNode = z.output<typeof flowNode>;

const flowEdge = z.object({ from: z.string(), to: z.string(), label: optionalText });
export type FlowEdge = z.output<typeof flowEdge>;

/** The same for ways that part and meet. Events stand for the steps. */
const flowGraph = z.object({
  id: z.string(),
  name: z.string(),
  startTrackable: optionalText,
  completedTrackables: tolerantList(z.string()),
  errorTrackables: tolerantList(z.string()),
  exitedTrackables: tolerantList(z.string()),
  lanes: tolerantList(z.object({ id: z.string(), name: z.string(), color: z.string() })),
  nodes: tolerantList(flowNode),
  edges: tolerantList(flowEdge),
  /** Where the recordings of visits begin that belong to it. */
  sessionRecordings: z.object({ kind: z.string(), startEventTag: optionalText }).optional().catch(undefined),
  previews: tolerantList(z.object({ device: z.string(), kind: z.string() })),
});
export type FlowGraphDefinition = z.output<typeof flowGraph>;

export function flowGraphFromSteps(
  { id, name, steps, completed, errorTrackables }: SimpleFlow,
  recordedEvents: readonly string[],
): FlowGraphDefinition {
  const start = steps[0]?.trackable;
  return {
    id,
    name,
    startTrackable: start,
    completedTrackables: [completed],
    errorTrackables,
    exitedTrackables: [],
    lanes: [{ id: "main", name, color: "#3b82f6" }],
    nodes: steps.map((step) => ({ ...step, lane: "main" })),
    edges: steps.slice(1).map(({ trackable }, i) => ({ from: steps[i].trackable, to: trackable, label: undefined })),
    sessionRecordings: { kind: "rrweb", startEventTag: recordedEvents.find((event) => event === start) },
    previews: [{ device: "desktop", kind: "feature_flow_desktop" }],
  };
}

/** What the screen of flows and experiments shows of the stored statistics. */
export const flowRecord = z.object({
  flows: tolerantList(simpleFlow),
  flowGraphs: tolerantList(flowGraph),
  /** The events at which recordings of visits begin. */
  recordedEvents: tolerantList(z.string()),
  recordings: tolerantList(z.object({ startEventTag: z.string(), startedAt: z.number(), address: z.string() })),
  usersByTrackable: countsByName,
  /** By `keyOfEdge`. */
  usersByEdge: countsByName,
  /** Pictures of the screens, by event. */
  previewUrls: tolerantMap(z.string()),
  /** By the name of the test. */
  experiments: tolerantMap(z.object({ total: z.number(), groupSizes: countsByName })),
});
export type FlowRecord = z.output<typeof flowRecord>;

export const keyOfEdge = ({ from, to }: FlowEdge): string => `${from} > ${to}`;

/** How many steps lie before each event at most. Ways back to an earlier step don't count. */
export function columnsOfNodes({ nodes, edges }: Pick<FlowGraphDefinition, "nodes" | "edges">): Map<string, number> {
  const columns = new Map<string, number>();
  for (const { trackable } of nodes) {
    const before = edges.filter(({ to }) => to === trackable).map(({ from }) => columns.get(from) ?? -1);
    columns.set(trackable, Math.max(-1, ...before) + 1);
  }
  return columns;
}
