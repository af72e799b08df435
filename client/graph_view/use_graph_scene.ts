/*
 * Keeps a graph renderer alive for one note and passes React state to it. The first effect loads
 * the data, builds the renderer and follows edits; once `viewer` is set, the later effects hand
 * over settings, dragged notes and colours. What the user does in the graph comes back through the
 * renderer's actions as state, which runs those effects again. Another `zibId` ends all of this
 * and starts afresh.
 */
import { useEffect, useRef, useState } from "react";
import { getActiveOrFirstHierarchyEditorTree } from "#client/editor/outline/outlines_on_screen.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import { afterNextPaint } from "#client/runtime/waiting/sleep.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { Point } from "./graph_camera.ts";
import { followEdits } from "./graph_changes.ts";
import { readGraphLook } from "./graph_look.ts";
import { GraphRenderer } from "./graph_renderer.ts";
import type { GraphSettings } from "./graph_settings.ts";
import type { SceneGraph } from "./scene/messages.ts";

/** In pixels: with less, the legend would cover the graph. */
export const NARROW = 760;
/**
 * In pixels, what `coveredWidth` reports as hidden behind the legend.
 */
const PANEL_WIDTH = 256;
export const NOTICE = { autoClose: 3000, id: "graphView" };

interface SceneOptions {
  /** The note in the middle. */
  zibId: string;
  /**
   * Compared by content, so a new object with equal values changes nothing.
   */
  settings: GraphSettings;
  isDark: boolean;
}

/** The drawn graph, which follows edits and settings, and what the user has done to it. */
export function useGraphScene({ isDark, settings, zibId }: SceneOptions) {
  // The caller has to attach this to an element that is mounted by the time the data has been
  // read.
  const ground = useRef<HTMLDivElement>(null);
  // State and not a ref, because setting it has to run the effects below.
  const [viewer, setViewer] = useState<{ renderer: GraphRenderer; tinyGraph: TinyGraph }>();
  const [graph, setGraph] = useState<SceneGraph>();
  const [menu, setMenu] = useState<{ numberId: number; at: { x: number; y: number } }>();
  const [expanded, setExpanded] = useState<ReadonlySet<number>>(noNodes);
  /** Notes that were dragged here from an outline, and to where. */
  const [added, setAdded] = useState<ReadonlyMap<number, Point>>(nothingAdded);
  const toggleExpand = (numberId: number) => setExpanded((before) => toggled(before, numberId));

  useEffect(() => {
    // Taken once, so that everything in this effect stays with the same knowledge base while it
    // waits.
    const owner = currentKnowledgeBaseId();
    let renderer: GraphRenderer | undefined;
    let stopFollowing: (() => void) | undefined;
    let isGone = false;
    const open = async () => {
      const tinyGraph = await getTinyGraphAsync(owner);
      const centerNodeId = await tinyGraph.zibIdToNumberIdMapper.getPresentNumberIdAsync(zibId);
      // Of a million notes the data takes a moment, in which nothing else is drawn.
      await afterNextPaint();
      // The cleanup may have run during the waiting, and a renderer built after it would never be
      // disposed. From here to `followEdits` nothing is awaited, so the cleanup finds either both
      // to end or none.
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
        // Asked as a function, since the pane may be resized. At 759 pixels nothing is covered, at
        // 760 the panel's 256 are.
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
          // All selected lines go to the same place. Those without a number id are left out, and a
          // note that was added before gets the new place, as later entries of a `Map` win.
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
        // Whether the graph is held is asked after the ids have arrived, right before the data
        // would be replaced. False means that nothing was renewed. After the cleanup the disposed
        // renderer isn't given new data.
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
        // React runs this updater itself, so the error surfaces in rendering, where an error
        // boundary can catch it. A rejected promise wouldn't get there.
        throw error;
      });
    open().catch(fail);
    // Without a `viewer` the effects below do nothing until the next renderer is there.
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
    // Moving only `distance` gives the same text as before, as does expanding a note, so places
    // are kept. Switching concepts off gives another text, and they aren't.
    const keepsPlaces = chosen === chosenBefore.current;
    // Without a renderer nothing has been chosen yet, so there is nothing to remember.
    if (viewer) chosenBefore.current = chosen;
    viewer?.renderer.choose(next, { expanded, added: new Set(added.keys()) }, keepsPlaces);
  }, [viewer, settingsText, expanded, added]);
  // Depends on `graph` too: `added` changes first, and a graph that contains the new notes is
  // reported only later.
  useEffect(() => {
    if (graph) for (const [numberId, place] of added) viewer?.renderer.addZibAtPosition(numberId, place);
  }, [viewer, graph, added]);
  useEffect(() => {
    // Without a viewer the argument isn't evaluated either, so `ground` is not read too early.
    viewer?.renderer.setLook(readGraphLook(ground.current!, isDark));
  }, [viewer, isDark]);

  return {
    ...{ expanded, graph, ground, menu, toggleExpand, viewer },
    closeMenu(): void {
      setMenu(undefined);
      viewer?.renderer.mark(undefined);
    },
  };
}

/**
 * One shared object, so resetting what is already empty is no change for React.
 */
const noNodes: ReadonlySet<number> = new Set();
const nothingAdded: ReadonlyMap<number, Point> = new Map();

/**
 * Returns a new set, as React would take a changed old one for the same state. From {3, 5},
 * toggling 3 gives {5}, and toggling it again brings it back.
 */
function toggled(nodes: ReadonlySet<number>, node: number): ReadonlySet<number> {
  const next = new Set(nodes);
  if (!next.delete(node)) next.add(node);
  return next;
}

/**
 * Does nothing when the number has no string id or the note isn't found.
 */
export async function openNote(tinyGraph: TinyGraph, numberId: number, openInNewPane: boolean): Promise<void> {
  const id = await tinyGraph.zibIdToNumberIdMapper.getPresentStringIdAsync(numberId, "zoomIntoZibFromGraph");
  const zib = id && (await getZibCollection(currentKnowledgeBaseId()).findOneAsync(id));
  if (zib) await zib.zoomIntoZib({ openInNewPane });
}
