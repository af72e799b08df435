/*
 * Shows how many users reach each step of a flow and how users are spread over the groups of
 * experiments. StatisticsFrame hands over a record in the form of flowRecord; Flows turns step
 * lists into graphs, so that FlowGraph can draw both kinds alike. FlowGraph holds the selected
 * step: pressing a step sets it, and the two edge lists below follow it. Choosing an entry in
 * these lists selects the step at the other end and scrolls to it. Experiments works apart from
 * this and joins the recorded group sizes with the tests' definitions, which load separately.
 */
import dayjs from "dayjs";
import { type ReactElement, useRef, useState } from "react";
import { toWebAddress } from "#client/editor/references/web_address.ts";
import { type AbNTest, getAllAbNTests } from "#client/settings/experiments/ab_tests.ts";
import { getExperimentDisplayName, isExperimentKey } from "#client/settings/experiments/experiment_definitions.ts";
import { mobileInteractiveLearnFunnel } from "#client/settings/usage/funnels.ts";
import { Select } from "#client/ui/controls/select.tsx";
import { Table } from "#client/ui/display/table.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { isSafeUrl } from "#client/ui/markdown/markdown_rules.ts";
import { PopupWithTrigger } from "#client/ui/popups/popup_with_trigger.tsx";
import { AdminSection } from "../cells/admin_sections.tsx";
import { formatCount, formatPercent, percentOf } from "../cells/percents.ts";
import { chanceOfAllocation, type GroupAllocation, isAllocationMismatch } from "./allocation.ts";
import {
  columnsOfNodes,
  type FlowEdge,
  type FlowGraphDefinition,
  type FlowNode,
  type FlowRecord,
  flowGraphFromSteps,
  flowRecord,
  keyOfEdge,
  type SimpleFlow,
} from "./flow_graph.ts";
import { StatisticsFrame } from "./statistics_frame.tsx";

/** How far people come on their way through a feature, and whether experiments have the groups that they should. */
export function FlowsPage(): ReactElement {
  return (
    <StatisticsFrame form={flowRecord}>
      {(record) =>
        record ? (
          <>
            <Flows record={record} />
            <Experiments experiments={record.experiments} />
          </>
        ) : (
          <p>Recompute the stats to see these numbers.</p>
        )
      }
    </StatisticsFrame>
  );
}

/**
 * Built from the funnel's definition and not read from the record. A funnel step without further
 * events gets an empty list, because FlowGraph spreads actionsToTrack.
 */
const phoneLearning: SimpleFlow = {
  id: "mobileInteractiveLearn",
  name: "Interactive learning on the phone",
  steps: mobileInteractiveLearnFunnel.steps.map(({ event, name, furtherEvents = [] }) => ({
    trackable: event,
    name,
    actionsToTrack: [...furtherEvents],
  })),
  completed: mobileInteractiveLearnFunnel.completedEvent,
  errorTrackables: [],
};

function Flows({ record }: { record: FlowRecord }): ReactElement {
  // phoneLearning is always added, so there is at least one graph and graphs[0] below exists even
  // when the record has no flows.
  const simple = [...record.flows, phoneLearning].map((flow) => flowGraphFromSteps(flow, record.recordedEvents));
  const graphs = [...record.flowGraphs, ...simple];
  const [id, setId] = useState(graphs[0].id);
  // Falls back to the first graph when the record changes and no longer has the chosen id.
  const graph = graphs.find((each) => each.id === id) ?? graphs[0];
  // The key on FlowGraph makes React mount it anew for another flow. Without it, the selected step
  // of the previous flow would remain, and useState would ignore the new start.
  return (
    <AdminSection title="Flows">
      <Select
        aria-label="Flow"
        options={graphs.map(({ id: value, name }) => ({ value, label: name }))}
        value={graph.id}
        onChange={setId}
      />
      <FlowGraph key={graph.id} graph={graph} record={record} />
    </AdminSection>
  );
}

/**
 * In pixels. The bars, the grid's column width and the scroll distance all use it, so they have to
 * change together.
 */
const BAR_WIDTH = 44;
/**
 * In pixels, the height of the largest count in the graph.
 */
const BAR_HEIGHT = 120;
/** So many bars of the step before stay in view beside a step that one has jumped to. */
const BARS_KEPT_IN_VIEW = 2;
/**
 * Both the spare width of a grid column and the space left above and beside a step after a jump.
 */
const MARGIN = 16;

function FlowGraph({ graph, record }: { graph: FlowGraphDefinition; record: FlowRecord }): ReactElement {
  const area = useRef<HTMLDivElement>(null);
  // Without a start event nothing is selected at first, and both edge lists stay empty.
  const [selected, setSelected] = useState(graph.startTrackable);
  const { nodes, lanes, edges, startTrackable, completedTrackables, errorTrackables, exitedTrackables } = graph;
  // Follows the order of the nodes: an edge from a node that comes later in the list doesn't push
  // its target to the right. For nodes A, B, C with the edges A to B, B to C and A to C, the
  // columns are 0, 1 and 2.
  const columns = columnsOfNodes(graph);
  // An event without a count gives 0, so that sums and bar heights remain numbers.
  const usersOf = (trackable = "") => record.usersByTrackable[trackable] ?? 0;
  const events = nodes.flatMap(({ trackable, actionsToTrack }) => [trackable, ...actionsToTrack]);
  // One scale for all lanes, steps and further actions, so that any two bars in the graph can be
  // compared. The 1 avoids a division by zero when nothing is counted.
  const most = Math.max(1, ...events.map(usersOf));
  // A step stands in the same column in every lane.
  const mostBars = Math.max(4, ...nodes.map(({ actionsToTrack }) => 1 + actionsToTrack.length));
  // Columns count from 0, hence the + 1. With 2 as the highest column and at most four bars in a
  // step, this is "repeat(3, 192px)", from 4 * 44 + 16. There are at least two columns, even
  // without nodes.
  const gridTemplateColumns = `repeat(${Math.max(1, ...columns.values()) + 1}, ${mostBars * BAR_WIDTH + MARGIN}px)`;

  // The element can be measured at once, since a step is in the page whether or not it is
  // selected.
  const jumpToFlowNode = ({ trackable }: FlowNode) => {
    setSelected(trackable);
    const shown = area.current;
    // Compares the attribute in code and doesn't build a selector from the event, whose name might
    // need escaping.
    const element = [...(shown?.querySelectorAll("[data-step]") ?? [])].find(
      (each) => each.getAttribute("data-step") === trackable,
    );
    // A node whose lane is not among the lanes is never drawn. It can still be selected, but there
    // is nowhere to scroll.
    if (!shown || !element) return;
    const [place, frame] = [element.getBoundingClientRect(), shown.getBoundingClientRect()];
    // Both rectangles are relative to the window, so their difference is the step's distance from
    // the frame's edge, which is what scrollBy needs. With the step at 500 and the frame at 100,
    // it scrolls 500 - 100 - 88 - 16 = 296 pixels and leaves the step 104 pixels from the left
    // edge, room for two bars and the margin.
    shown.scrollBy({
      top: place.top - frame.top - MARGIN,
      left: place.left - frame.left - BAR_WIDTH * BARS_KEPT_IN_VIEW - MARGIN,
      behavior: "smooth",
    });
  };
  const list = { nodes, lanes, record, onJump: jumpToFlowNode };
  const outcomes = [
    ["Completed", completedTrackables],
    ["Failed", errorTrackables],
    ["Left", exitedTrackables],
  ] as const;
  return (
    <div className="flex w-full flex-col gap-4">
      <p className="flex flex-wrap gap-x-4 zq-clr-content-secondary">
        {outcomes.map(([label, trackables]) => {
          // The counts of all events of an outcome are added: two events with 30 and 12 give 42,
          // which is then set against the users of the start event.
          const users = trackables.reduce((sum, each) => sum + usersOf(each), 0);
          // An outcome for which the flow names no events is left out and not shown as 0.
          return (
            trackables.length > 0 && <span key={label}>{`${label}: ${shareText(users, usersOf(startTrackable))}`}</span>
          );
        })}
      </p>
      <div ref={area} className="max-h-[70vh] w-full overflow-auto rounded-md border p-4">
        {nodes.length === 0 && <p className="zq-clr-content-tertiary">This flow has no steps.</p>}
        {lanes.map((lane) => (
          <section key={lane.id} aria-label={lane.name} className="mb-6 last:mb-0">
            <h4 className="mb-2 flex items-center gap-2 font-medium">
              <span className="size-2.5 rounded-full" style={{ backgroundColor: lane.color }} />
              {lane.name}
            </h4>
            <div className="grid w-max items-start gap-3" style={{ gridTemplateColumns }}>
              {nodes.map((node, index) => {
                // Skipped here and not filtered beforehand, so that index counts through all
                // lanes. FlowEdgeList numbers the steps the same way, and the two must agree.
                if (node.lane !== lane.id) return null;
                // The step's own event comes first and gets the lane's colour; the bars after it
                // are its further actions.
                const bars = [node.trackable, ...node.actionsToTrack];
                // Grid columns are counted from 1, those of columnsOfNodes from 0. The data-step
                // attribute is what jumpToFlowNode looks for.
                return (
                  <div
                    key={node.trackable}
                    data-step={node.trackable}
                    style={{ gridColumn: (columns.get(node.trackable) ?? 0) + 1 }}
                    className={`flex flex-col gap-2 rounded-md border p-2 ${selected === node.trackable ? "zq-clr-border-accent zq-clr-background-accent" : ""}`}
                  >
                    <div className="flex">
                      {bars.map((trackable, i) => {
                        // Not every event has a picture. Where isSafeUrl says no, the bar gets no
                        // loadPreview and therefore no popup.
                        const url = record.previewUrls[trackable];
                        // With 60 users where the largest count is 240, the bar is 60 / 240 * 120
                        // = 30 pixels high.
                        return (
                          <FlowStepBar
                            key={trackable}
                            label={`${trackable}: ${formatCount(usersOf(trackable))}`}
                            height={(usersOf(trackable) / most) * BAR_HEIGHT}
                            isSubStep={i > 0}
                            color={i === 0 ? lane.color : undefined}
                            loadPreview={isSafeUrl(url, true) ? () => loadPicture(url) : undefined}
                          />
                        );
                      })}
                    </div>
                    <button
                      type="button"
                      aria-pressed={selected === node.trackable}
                      className="text-start"
                      onClick={() => setSelected(node.trackable)}
                    >
                      <span className="font-medium">
                        {index + 1}. {node.name}
                      </span>
                      <span className="block text-sm zq-clr-content-secondary tabular-nums">
                        {shareText(usersOf(node.trackable), usersOf(startTrackable))}
                      </span>
                    </button>
                  </div>
                );
              })}
            </div>
          </section>
        ))}
      </div>
      <div className="grid grid-cols-2 gap-6">
        <FlowEdgeList {...list} title="Comes from" edges={edges.filter(({ to }) => to === selected)} end="from" />
        <FlowEdgeList {...list} title="Goes to" edges={edges.filter(({ from }) => from === selected)} end="to" />
      </div>
      <Recordings graph={graph} record={record} />
    </div>
  );
}

/**
 * Where percentOf has no percentage to give, the count stands alone.
 */
function shareText(users: number, total: number): string {
  const percent = percentOf(users, total);
  return percent === undefined ? formatCount(users) : `${formatCount(users)} (${formatPercent(percent)}%)`;
}

interface FlowEdgeListProps extends Pick<FlowGraphDefinition, "nodes" | "lanes"> {
  title: string;
  /**
   * Already narrowed by the caller to those that touch the selected step. Without any, the title
   * disappears too.
   */
  edges: readonly FlowEdge[];
  /** Of each edge, which node is shown. */
  end: "from" | "to";
  record: FlowRecord;
  /**
   * Gets the node at the shown end, not the selected one.
   */
  onJump(node: FlowNode): void;
}

function FlowEdgeList({ title, edges, end, nodes, lanes, record, onJump }: FlowEdgeListProps): ReactElement | null {
  if (edges.length === 0) return null;
  return (
    <div className="flex flex-col gap-1.5">
      <h4 className="font-medium text-xs uppercase tracking-wide zq-clr-content-secondary">{title}</h4>
      {edges.map((edge) => {
        // For an edge to an unknown event findIndex gives -1, nodes[-1] is undefined, and the edge
        // is skipped.
        const index = nodes.findIndex(({ trackable }) => trackable === edge[end]);
        const node = nodes[index];
        if (!node) return null;
        // The fallback serves nodes whose lane is not defined.
        const color = lanes.find(({ id }) => id === node.lane)?.color ?? "var(--border-strong)";
        // The key consists of the two events only, so an edge's label has no influence on its
        // count.
        const users = record.usersByEdge[keyOfEdge(edge)] ?? 0;
        // In both lists the share is of the users at the edge's start. Under "Comes from", 20
        // users out of 80 at the earlier step are 25%, so the shares there needn't add up to 100%.
        return (
          <button
            key={keyOfEdge(edge)}
            type="button"
            onClick={() => onJump(node)}
            className="flex justify-between gap-3 rounded-sm border border-s-4 px-2.5 py-1.5 text-start hover:zq-clr-background-secondary"
            style={{ borderColor: color }}
          >
            <span>
              {index + 1}. {node.name}
              {edge.label && ` · ${edge.label}`}
            </span>
            <span className="zq-clr-content-secondary tabular-nums">
              {shareText(users, record.usersByTrackable[edge.from] ?? 0)}
            </span>
          </button>
        );
      })}
    </div>
  );
}

interface FlowStepBarProps {
  label: string;
  /**
   * In pixels, from 0 to BAR_HEIGHT.
   */
  height: number;
  isSubStep: boolean;
  color?: string;
  /**
   * Called when the popup first renders its content, not when the bar is drawn, so pictures that
   * nobody opens aren't loaded.
   */
  loadPreview?(): Promise<string>;
}

/** How many reached a step, on the ground of how many could have. With a preview, a press shows the screen. */
function FlowStepBar({ label, height, isSubStep, color, loadPreview }: FlowStepBarProps): ReactElement {
  // Keeps the promise between renders. Preview has it as a dependency, so a new promise on each
  // render would start the loading over.
  const preview = useRef<Promise<string>>(undefined);
  const usual = isSubStep ? "color-mix(in srgb, var(--hue-blue) 45%, transparent)" : "var(--hue-blue)";
  // The hatched ground has the full height, and the filled part stands at its bottom. The
  // transparent border, which the ground doesn't cover, makes the gap between neighbouring bars.
  const bar = (
    <span
      className="flex items-end border-e-4 border-transparent bg-clip-padding"
      style={{
        width: BAR_WIDTH,
        height: BAR_HEIGHT,
        backgroundImage: "repeating-linear-gradient(-45deg, var(--background-tertiary) 0 4px, transparent 4px 8px)",
      }}
    >
      {height > 0 && <span className="w-full rounded-t-xs" style={{ height, backgroundColor: color ?? usual }} />}
    </span>
  );
  // Without a picture there is nothing to press. The image role lets the label be read out all the
  // same.
  if (!loadPreview) {
    return (
      <span role="img" aria-label={label} title={label}>
        {bar}
      </span>
    );
  }
  return (
    <PopupWithTrigger
      alignWithClickPosition
      renderContent={() => {
        preview.current ??= loadPreview();
        return (
          <div className="size-[800px] max-h-[90vh] max-w-[90vw] overflow-auto p-2">
            <Preview picture={preview.current} label={label} />
          </div>
        );
      }}
    >
      <button type="button" aria-label={label} title={label}>
        {bar}
      </button>
    </PopupWithTrigger>
  );
}

function Preview({ picture, label }: { picture: Promise<string>; label: string }): ReactElement {
  // Undefined means that the picture is still loading; any other falsy result means that there is
  // none.
  const url = useAsync(() => picture, [picture]);
  if (url === undefined) return <p>Loading preview...</p>;
  return url ? <img src={url} alt={label} className="w-full" /> : <p>There is no preview of this step.</p>;
}

/** Nothing when there is no such picture. */
async function loadPicture(url: string): Promise<string> {
  const image = new Image();
  image.src = url;
  // The image counts as present only once the browser has loaded and decoded it. The second
  // handler turns a failure into a normal result, so the promise never rejects and Preview needs
  // no error case.
  return image.decode().then(
    () => url,
    () => "",
  );
}

function Recordings({ graph, record }: { graph: FlowGraphDefinition; record: FlowRecord }): ReactElement | null {
  // Undefined when the flow names no such event, or when flowGraphFromSteps doesn't find the first
  // step among the recorded events. No recording matches then, and the section is left out.
  const start = graph.sessionRecordings?.startEventTag;
  const recordings = record.recordings.filter(({ startEventTag }) => startEventTag === start);
  if (recordings.length === 0) return null;
  return (
    <div>
      <h4 className="mb-1 font-medium">Recordings of visits</h4>
      <ul>
        {recordings.map(({ address, startedAt }) => (
          <li key={address}>
            <a
              href={toWebAddress(address)}
              target="_blank"
              rel="noopener noreferrer"
              className="zq-clr-content-accent underline underline-offset-2"
            >
              {dayjs(startedAt).format("MMM D, YYYY h:mm A")}
            </a>
          </li>
        ))}
      </ul>
    </div>
  );
}

function Experiments({ experiments }: { experiments: FlowRecord["experiments"] }): ReactElement {
  // Until the tests have loaded, the empty record stands in: the recorded groups are shown
  // already, but without a target or a chance.
  const tests = useAsync(getAllAbNTests, [], {} as Record<string, AbNTest>);
  return (
    <AdminSection title="Groups of experiments">
      {Object.keys(experiments).length === 0 && <p className="zq-clr-content-tertiary">No experiment is counted.</p>}
      {Object.entries(experiments).map(([name, { groupSizes, total }]) => {
        const arms: readonly string[] = tests[name]?.arms ?? [];
        // The arms come first in their own order, then recorded groups that are no arms. Arms [a,
        // b] with counts for b and c give a, b, c, where a shows 0 users.
        const groups = [...new Set([...arms, ...Object.keys(groupSizes)])];
        return (
          <Table key={name} aria-label={name} className="min-w-96">
            <Table.Header>
              <Table.Row>
                <Table.HeaderCell>{name}</Table.HeaderCell>
                <Table.HeaderCell className="text-right">Users</Table.HeaderCell>
                <Table.HeaderCell className="text-right">Share</Table.HeaderCell>
                <Table.HeaderCell className="text-right">Chance of such a share</Table.HeaderCell>
              </Table.Row>
            </Table.Header>
            <Table.Body>
              {groups.map((group) => {
                // Arms are expected to be equally large: with three of them the target is 1/3. A
                // group that is no arm has no target.
                const targetRatio = arms.includes(group) ? 1 / arms.length : undefined;
                // The number of groups includes those without a target, as it counts the rows of
                // the table.
                const allocation = { groupSize: groupSizes[group] ?? 0, total, targetRatio, numGroups: groups.length };
                return (
                  <Table.Row key={group}>
                    <Table.Cell>{isExperimentKey(group) ? getExperimentDisplayName(group) : group}</Table.Cell>
                    <Table.Cell className="text-right tabular-nums">{formatCount(allocation.groupSize)}</Table.Cell>
                    <AllocationCell {...allocation} />
                    <Table.Cell className="text-right tabular-nums">{chanceText(allocation)}</Table.Cell>
                  </Table.Row>
                );
              })}
            </Table.Body>
          </Table>
        );
      })}
    </AdminSection>
  );
}

function chanceText({ groupSize, targetRatio, total }: GroupAllocation): string {
  // No chance can be given without a target or users, or when a group is larger than the total.
  if (targetRatio === undefined || total <= 0 || groupSize > total) return "–";
  const percent = 100 * chanceOfAllocation(groupSize, total, targetRatio);
  // Very small chances would otherwise look like zero: 0.04 becomes "< 0.1%".
  return percent < 0.1 ? "< 0.1%" : `${formatPercent(percent)}%`;
}

function AllocationCell(allocation: GroupAllocation): ReactElement {
  // The default of 0 only serves the text below. The check gets the allocation unchanged, where
  // the target may be undefined.
  const { groupSize, targetRatio = 0, total } = allocation;
  const isMismatch = isAllocationMismatch(allocation);
  const targetPercent = formatPercent(100 * targetRatio);
  // The cell shows a fraction with at most two decimals, 333 of 1000 as 0.33, whereas the tooltip
  // speaks of percent. With a total of 0 a dash replaces the division.
  return (
    <Table.Cell
      title={
        isMismatch
          ? `Observed ${formatCount(groupSize)} of ${formatCount(total)} users against a ${targetPercent}% target. This differs beyond normal random variation. Check assignment, analytics filters, and changes to allocation before interpreting results. The conservative warning threshold is 0.1% across all groups per snapshot.`
          : undefined
      }
      className={`text-right tabular-nums ${isMismatch ? "zq-clr-background-warning font-bold zq-clr-content-warning" : ""}`}
    >
      {total > 0 ? Math.round((groupSize / total) * 100) / 100 : "—"}
      {isMismatch && <div className="text-xs">Allocation mismatch</div>}
    </Table.Cell>
  );
}
