/*
 * Renders the graph with its legend panel and the menu of a note. `useGraphScene` gets the merged
 * settings and hands back the element ref, the graph and the menu state, while changes in the
 * panel go to the stored settings, from which the next merge is made. Search hits and menu entries
 * reach the drawing through the viewer's renderer, which wants a vertex, so they first translate
 * the number id of the note into one.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import type { ZibHit } from "#client/search/search_hits.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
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
import { groundOf } from "./graph_look.ts";
import { GraphPanel } from "./graph_panel.tsx";
import { defaultGraphSettings, type GraphSettings } from "./graph_settings.ts";
import { NARROW, NOTICE, openNote, useGraphScene } from "./use_graph_scene.ts";

/** What the legend was last set to, on this device. Notes and links that a later version adds are shown as it says. */
const storedSettings = createSetting<Partial<GraphSettings>>({
  key: "graphViewSettings",
  syncType: "Local",
  defaultValue: {},
});

/** The notes of the knowledge base as a graph, with the one that it was opened from in the middle. */
export function GraphViewer({ zibId }: SourceViewProps): ReactElement {
  // The width of the frame, not of the window, decides whether the panel is laid out as narrow.
  const [frame, { width }] = useElementSize<HTMLDivElement>();
  const isDark = useIsDarkMode();
  // What is stored wins over the defaults: with `{ INCLUDE_HEADERS: true }` stored, headers are
  // shown and the rest stays as by default. The merge is shallow, so a stored `links` replaces the
  // default one as a whole and has to hold all three of its flags.
  const settings = useReactive(() => ({ ...defaultGraphSettings, ...storedSettings.get() }), [], "graphViewSettings");
  const scene = useGraphScene({ isDark, settings, zibId });
  // `graph` is missing at first, and the spinner lies over the ground until it is there. The
  // ground is rendered regardless, so that its ref is set before there is a graph.
  const { graph, ground, menu } = scene;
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
        onFind={(hit) => void locateZibInGraph(scene, hit)}
        isNarrow={width < NARROW}
      />
      {menu && graph && (
        <MenuPopup
          anchor={menu.at}
          placement="right-start"
          options={entriesOfNode(scene, menu.numberId)}
          onClose={scene.closeMenu}
        />
      )}
    </div>
  );
}

type Scene = ReturnType<typeof useGraphScene>;

/**
 * Goes from the string id of the hit to its number id and from there to a vertex. Either step can
 * come up empty, and each has its own notice: the first means that the note has no number id, the
 * second that it has one but isn't among the vertices now shown.
 */
async function locateZibInGraph({ viewer }: Scene, { zibId }: ZibHit): Promise<void> {
  // Without a viewer there is nothing to search yet, and the hit is dropped without a notice.
  if (!viewer) return;
  const numberId = await viewer.tinyGraph.zibIdToNumberIdMapper.getPresentNumberIdAsync(zibId);
  if (numberId === undefined) return void toast.warning(translate("This bullet is not in the graph"), NOTICE);
  // Looked up after the wait, since the vertices may have changed meanwhile.
  const vertex = viewer.renderer.vertexOf(numberId);
  // Compare with `undefined`, not for truth: vertices count from 0, and the first one is a note
  // like the others.
  if (vertex === undefined)
    return void toast.warning(translate("This bullet doesn't match the current filters"), NOTICE);
  viewer.renderer.zoomToVertex(vertex);
}

/**
 * Needs a scene that has its viewer; taking the renderer out of it throws otherwise. The menu is
 * therefore rendered only along with a graph.
 */
function entriesOfNode({ expanded, toggleExpand, viewer }: Scene, numberId: number): MenuEntry[] {
  const { renderer, tinyGraph } = viewer!;
  // The graph follows edits while the menu is open.
  const withVertex = (act: (vertex: number) => void) => () => {
    // The entries hold on to the number id, which stays with the note, and ask for the vertex only
    // on the click.
    const vertex = renderer.vertexOf(numberId);
    // A note that has left the graph by then has no vertex, and the click does nothing.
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
      // One action for both labels: it takes the number id, so it needs no vertex and isn't
      // wrapped in `withVertex`.
      action: () => toggleExpand(numberId),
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
}
