/*
 * Lays a panel over the graph with a search for notes and a legend that is also the filter. It
 * keeps no settings itself: each switch or slider builds a complete new settings object and hands
 * it to `onChange`, and the new state comes back through the props. Colours come from the same
 * source as those the worker paints with, so legend and picture agree. The switch for empty notes
 * and days shows the opposite of `TIDY_GRAPH`: it is on when tidying is off.
 */
import { type ReactElement, useState } from "react";
import { NoteSearch } from "#client/editor/query_builder/note_search.tsx";
import { translate } from "#client/runtime/translate.ts";
import type { ZibHit } from "#client/search/search_hits.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { CustomizeIcon, SidebarSearchIcon } from "#client/ui/icons/icons.ts";
import { GraphLegendSection, GraphLegendSlider, GraphLegendToggle } from "./graph_legend.tsx";
import { colorOfKind, colorsOfLinks } from "./graph_look.ts";
import { GraphNodeKind, type GraphSettings } from "./graph_settings.ts";
import type { SceneGraph } from "./scene/messages.ts";

interface GraphPanelProps {
  settings: GraphSettings;
  /** Nothing while the notes are being laid out. */
  graph?: Pick<SceneGraph, "countsByKind" | "countsByLink">;
  /**
   * Gets the whole settings, not just what changed.
   */
  onChange(settings: GraphSettings): void;
  onFind(hit: ZibHit): void;
  /**
   * Folds the legend away behind a button; the search stays in view.
   */
  isNarrow: boolean;
}

/**
 * The names of those settings that are plain booleans. This keeps `links`, `distance` and `pull`
 * out of the rows below, whose click simply negates the setting.
 */
type Inclusion = {
  [Key in keyof GraphSettings]: GraphSettings[Key] extends boolean ? Key : never;
}[keyof GraphSettings];

const { DOCUMENT, CONCEPT, TAG, HEADER, FLASHCARD, NORMAL, TOP_LEVEL } = GraphNodeKind;

/**
 * A function, not a constant, so that the labels are translated at each render rather than once
 * when the module loads. Each row joins the setting that a click flips with the kind that gives
 * the colour and the count; the two must belong together, and the types do not check that.
 */
const kindRows = (): [label: string, setting: Inclusion, kind: GraphNodeKind][] => [
  [translate("Documents"), "INCLUDE_DOCUMENTS", DOCUMENT],
  [translate("Concepts"), "INCLUDE_CONCEPTS", CONCEPT],
  [translate("Tags"), "INCLUDE_TAG_EDGES", TAG],
  [translate("Headings"), "INCLUDE_HEADERS", HEADER],
  [translate("Flashcards"), "INCLUDE_FLASHCARDS", FLASHCARD],
  [translate("Lines of the top level"), "INCLUDE_TOP_LEVEL_ZIB", TOP_LEVEL],
  [translate("All other lines"), "INCLUDE_ALL", NORMAL],
];

/**
 * The link name serves three times: as key into the settings, into the colours and into the
 * counts.
 */
const linkRows = (): [label: string, link: keyof GraphSettings["links"]][] => [
  [translate("References"), "references"],
  [translate("Tagged with"), "tags"],
  [translate("Stands in"), "parents"],
];

/** Finds a note in the graph, and says what is shown. */
export function GraphPanel({ settings, graph, onChange, onFind, isNarrow }: GraphPanelProps): ReactElement {
  // Matters only while the panel is narrow; a wide one shows the legend regardless.
  const [isOpen, setOpen] = useState(false);
  // Merges one level deep only. A change inside `links` must therefore bring the other links
  // along, as the link rows do, or they would be lost.
  const set = (changes: Partial<GraphSettings>) => onChange({ ...settings, ...changes });
  return (
    // Below the handle and the cross that a pane has beside others.
    <div className="absolute top-4 right-4 flex max-h-[calc(100%-60px)] group-has-[.cursor-grab]/pane:top-11 w-60 max-w-[calc(100%-32px)] flex-col overflow-auto rounded-md p-1.5 zq-clr-background-elevated text-ui shadow-50">
      <div className="flex items-center gap-1">
        <NoteSearch
          label={translate("Find a note")}
          icon={SidebarSearchIcon}
          onChoose={onFind}
          className="min-w-0 flex-1"
          data-test="Graph Viewer Search"
        />
        {isNarrow && (
          <IconButton
            icon={CustomizeIcon}
            label={translate("What is shown")}
            isActive={isOpen}
            onClick={() => setOpen(!isOpen)}
          />
        )}
      </div>
      {(isOpen || !isNarrow) && (
        <div className="mt-1">
          <GraphLegendSection title={translate("Notes")} defaultExpanded>
            {kindRows().map(([label, setting, kind]) => (
              <GraphLegendToggle
                key={setting}
                label={label}
                color={colorOfKind(kind)}
                checked={settings[setting]}
                count={graph?.countsByKind[kind]}
                onChange={() => set({ [setting]: !settings[setting] })}
              />
            ))}
          </GraphLegendSection>
          <GraphLegendSection title={translate("Links")} defaultExpanded>
            {linkRows().map(([label, link]) => (
              <GraphLegendToggle
                key={link}
                label={label}
                color={colorsOfLinks[link]}
                isEdge
                dashed={link === "tags"}
                checked={settings.links[link]}
                count={graph?.countsByLink[link]}
                onChange={() => set({ links: { ...settings.links, [link]: !settings.links[link] } })}
              />
            ))}
          </GraphLegendSection>
          <GraphLegendSection title={translate("Layout")}>
            <GraphLegendSlider
              label={translate("Room between notes")}
              value={settings.distance}
              min={0.5}
              max={3}
              step={0.1}
              onChange={(distance) => set({ distance })}
            />
            <GraphLegendSlider
              label={translate("Pull of links")}
              value={settings.pull}
              min={0}
              max={3}
              step={0.1}
              onChange={(pull) => set({ pull })}
            />
            <GraphLegendToggle
              label={translate("Empty notes and days")}
              checked={!settings.TIDY_GRAPH}
              onChange={() => set({ TIDY_GRAPH: !settings.TIDY_GRAPH })}
            />
          </GraphLegendSection>
        </div>
      )}
    </div>
  );
}
