import { type ReactElement, useEffect, useRef, useState } from "react";
import { getActiveOrFirstHierarchyEditorTree } from "#client/editor/outline/outlines_on_screen.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { afterNextPaint } from "#client/runtime/sleep.ts";
import { translate } from "#client/runtime/translate.ts";
import type { ZibHit } from "#client/search/search_hits.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useElementSize } from "#client/ui/hooks/use_resize_observer.ts";
import {
  OpenInOtherPaneIcon,
  PinOffIcon,
  TargetIcon,
  TextDocumentIcon,
  UnfoldMoreIcon,
} from "#client/ui/icons/icons.ts";
import { type MenuEntry, MenuPopup } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import type { SourceViewProps } from "#client/ui/registries/source_views.ts";
import { useIsDarkMode } from "#client/ui/theme/dark_mode.ts";
import type { Point } from "./graph_camera.ts";
import { followEdits } from "./graph_changes.ts";
import { groundOf, readGraphLook } from "./graph_look.ts";
import { GraphPanel } from "./graph_panel.tsx";
import { GraphRenderer } from "./graph_renderer.ts";
import { defaultGraphSettings, type GraphSettings } from "./graph_settings.ts";
import type { SceneGraph } from "./scene/messages.ts";

/** What the legend was last set to, on this device. Notes and links that a later version adds are shown as it says. */
const storedSettings = createSetting<Partial<GraphSettings>>({
  key: "graphViewSettings",
  syncType: "Local",
  defaultValue: {},
});

/** In pixels: with less, the legend would cover the graph. */
const NARROW = 640;
const PANEL_WIDTH = 256;
const NOTICE = { autoClose: 3000, id: "graphView" };

/** The notes of the knowledge base as a graph, with the one that it was opened from in the middle. */
export function GraphViewer({ zibId }: SourceViewProps): ReactElement {
  const ground = useRef<HTMLDivElement>(null);
  const [frame, { width }] = useElementSize<HTMLDivElement>();
  const [viewer, setViewer] = useState<{ renderer: GraphRenderer; tinyGraph: TinyGraph }>();
  const [graph, setGraph] = useState<SceneGraph>();
  const [menu, setMenu] = useState<{ numberId: number; at: { x: number; y: number } }>();
  const [expanded, setExpanded] = useState<ReadonlySet<number>>(noNodes);
  /** Notes that were dragged here from an outline, and to where. */
  const [added, setAdded] = useState<ReadonlyMap<number, Point>>(nothingAdded);
  const isDark = useIsDarkMode();
  const settings = useReactive(() => ({ ...defaultGraphSettings, ...storedSettings.get() }), [], "graphViewSettings");

  useEffect(() => {
    const owner = currentKnowledgeBaseId();
    let renderer: GraphRenderer | undefined;
    let stopFollowing: (() => void) | undefined;
    let isGone = false;
    const open = async () => {
      const tinyGraph = await getTinyGraphAsync(owner);
      const centerNodeId = await tinyGraph.zibIdToNumberIdMapper.getPresentNumberIdAsync(zibId);
      // Of a million notes the data takes a moment, in which nothing else is drawn.
      await afterNextPaint();
      if (isGone) return;
      let readingMs = 0;
      const readGraph = () => {
        const startedAt = performance.now();
        const data = tinyGraph.fetch_graph_viewer_data();
        readingMs = performance.now() - startedAt;
        return data;
      };
      renderer = new GraphRenderer({
        container: ground.current!,
        knowledgeBaseId: owner,
        data: readGraph(),
        centerNodeId: centerNodeId ?? 0,
        look: readGraphLook(ground.current!, document.documentElement.classList.contains("dark")),
        coveredWidth: () => (ground.current!.clientWidth < NARROW ? 0 : PANEL_WIDTH),
        actions: {
          open: (numberId, { shiftKey }) => void openNote(tinyGraph, numberId, shiftKey),
          openMenu: (numberId, { clientX, clientY }) => setMenu({ numberId, at: { x: clientX, y: clientY } }),
          refuseNewNote: () =>
            toast.warning(
              translate("Adding nodes from the graph UI is disabled in the TinyGraph-backed graph view."),
              NOTICE,
            ),
          refuseNewLink: () =>
            toast.warning(translate("Drawing / editing edges is disabled in the TinyGraph-backed graph view."), NOTICE),
          addDraggedLines: async (place) => {
            const ids =
              getActiveOrFirstHierarchyEditorTree()?.controller.focus.selectedNodes.map(({ zibId }) => zibId) ?? [];
            const numberIds = await tinyGraph.zibIdToNumberIdMapper.getPresentNumberIdsAsync(ids);
            const brought = numberIds.filter((id) => id !== undefined);
            setAdded((before) => new Map([...before, ...brought.map((id) => [id, place] as const)]));
          },
          toggleExpand: (numberId) => setExpanded((before) => toggled(before, numberId)),
          onGraph: setGraph,
        },
      });
      setViewer({ renderer, tinyGraph });
      const shown = renderer;
      stopFollowing = followEdits(owner, {
        ground: ground.current!,
        readingMs: () => readingMs,
        renew: async (zibIds) => {
          const numberIds = await tinyGraph.zibIdToNumberIdMapper.getPresentNumberIdsAsync([...zibIds]);
          if (shown.isHeld) return false;
          if (!isGone)
            shown.renew(
              readGraph(),
              numberIds.filter((id) => id !== undefined),
            );
          return true;
        },
      });
    };
    // The pane says that it has failed.
    const fail = (error: unknown) =>
      setGraph(() => {
        throw error;
      });
    open().catch(fail);
    return () => {
      isGone = true;
      stopFollowing?.();
      renderer?.dispose();
      setViewer(undefined);
      setGraph(undefined);
      setExpanded(noNodes);
      setAdded(nothingAdded);
    };
  }, [zibId]);

  const settingsText = JSON.stringify(settings);
  const chosenBefore = useRef("");
  useEffect(() => {
    const next: GraphSettings = JSON.parse(settingsText);
    // More neighbours or another distance: everything goes on from where it is.
    const chosen = JSON.stringify({ ...next, distance: 0, pull: 0 });
    const keepsPlaces = chosen === chosenBefore.current;
    if (viewer) chosenBefore.current = chosen;
    viewer?.renderer.choose(next, { expanded, added: new Set(added.keys()) }, keepsPlaces);
  }, [viewer, settingsText, expanded, added]);
  useEffect(() => {
    if (graph) for (const [numberId, place] of added) viewer?.renderer.addZibAtPosition(numberId, place);
  }, [viewer, graph, added]);
  useEffect(() => {
    viewer?.renderer.setLook(readGraphLook(ground.current!, isDark));
  }, [viewer, isDark]);

  const locateZibInGraph = async ({ zibId: foundId }: ZibHit) => {
    if (!viewer) return;
    const numberId = await viewer.tinyGraph.zibIdToNumberIdMapper.getPresentNumberIdAsync(foundId);
    if (numberId === undefined) return void toast.warning(translate("This bullet is not in the graph"), NOTICE);
    const vertex = viewer.renderer.vertexOf(numberId);
    if (vertex === undefined)
      return void toast.warning(translate("This bullet doesn't match the current filters"), NOTICE);
    viewer.renderer.zoomToVertex(vertex);
  };

  const optionsOfMenu = (numberId: number): MenuEntry[] => {
    const { renderer, tinyGraph } = viewer!;
    // The graph follows edits while the menu is open.
    const withVertex = (act: (vertex: number) => void) => () => {
      const vertex = renderer.vertexOf(numberId);
      if (vertex !== undefined) act(vertex);
    };
    return [
      { label: translate("Open"), artwork: TextDocumentIcon, action: () => void openNote(tinyGraph, numberId, false) },
      {
        label: translate("Open in Another Pane"),
        artwork: OpenInOtherPaneIcon,
        shortcut: "Shift+Click",
        action: () => void openNote(tinyGraph, numberId, true),
      },
      "divider",
      {
        label: expanded.has(numberId)
          ? translate("Hide What It Is Linked With")
          : translate("Show All It Is Linked With"),
        artwork: UnfoldMoreIcon,
        shortcut: "Alt+Click",
        action: () => setExpanded(toggled(expanded, numberId)),
      },
      {
        label: translate("Move to the Middle"),
        artwork: TargetIcon,
        action: withVertex((vertex) => renderer.zoomToVertex(vertex)),
      },
      {
        label: translate("Let It Move Freely"),
        artwork: PinOffIcon,
        action: withVertex((vertex) => renderer.free(vertex)),
      },
    ];
  };

  return (
    <div ref={frame} className="relative h-full overflow-hidden" style={{ background: groundOf(isDark) }}>
      <div
        ref={ground}
        role="img"
        aria-label={translate("Graph of your notes")}
        className="absolute inset-0 touch-none overflow-hidden"
        data-test="Graph Viewer"
      />
      {!graph && (
        <div className="pointer-events-none absolute inset-0">
          <CenteredSpinner />
        </div>
      )}
      {graph && graph.edges.length === 0 && graph.ids.length < 2 && (
        <p className="pointer-events-none absolute inset-x-6 bottom-1/4 text-center zq-clr-content-secondary">
          {translate("Type [[ in a note and choose another one: the link between them shows here.")}
        </p>
      )}
      <GraphPanel
        settings={settings}
        graph={graph}
        onChange={(next) => void storedSettings.set(next)}
        onFind={(hit) => void locateZibInGraph(hit)}
        isNarrow={width < NARROW}
      />
      {menu && graph && (
        <MenuPopup
          anchor={menu.at}
          placement="right-start"
          options={optionsOfMenu(menu.numberId)}
          onClose={() => {
            setMenu(undefined);
            viewer?.renderer.mark(undefined);
          }}
        />
      )}
    </div>
  );
}

const noNodes: ReadonlySet<number> = new Set();
const nothingAdded: ReadonlyMap<number, Point> = new Map();

function toggled(nodes: ReadonlySet<number>, node: number): ReadonlySet<number> {
  const next = new Set(nodes);
  if (!next.delete(node)) next.add(node);
  return next;
}

async function openNote(tinyGraph: TinyGraph, numberId: number, openInNewPane: boolean): Promise<void> {
  const id = await tinyGraph.zibIdToNumberIdMapper.getPresentStringIdAsync(numberId, "zoomIntoZibFromGraph");
  const zib = id && (await getZibCollection(currentKnowledgeBaseId()).findOneAsync(id));
  if (zib) await zib.zoomIntoZib({ openInNewPane });
}
