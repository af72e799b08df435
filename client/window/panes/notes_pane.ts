/*
 * Decides what one command does with a source and its notes, then does it. getPaneToggleAction
 * only looks at the focused pane and its sibling and answers a plain action, or undefined when
 * there is nothing to do. runPaneToggleAction takes that answer and carries it out. Closing is
 * tried before opening, so a pair that is already there is undone first.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { learning } from "../needs.ts";
import type { PaneLayout } from "../tabs/pane_layout.ts";

/* A source, such as a PDF file or a drawing, has its notes in a pane beside it. One command opens and closes that. */

export const openEditorForSourcesOnSide = createSetting<"left" | "right">({
  key: "openEditorForSourcesOnSide",
  syncType: SettingSyncType.Sync,
});

export type PaneToggleAction =
  | { kind: "closeEditorPane"; editorPaneId: string }
  | { kind: "openNotesForSummary"; open(): Promise<void> }
  | { kind: "openEditorForSource"; paneId: string };

/** Nothing where the focused pane has neither a source nor its notes. */
export function getPaneToggleAction(
  panes: PaneLayout,
  findZib: (zibId: string) => ZibObject | undefined,
): PaneToggleAction | undefined {
  const pane = panes.focusedPane;
  if (!pane) return undefined;
  const other = panes.panes.get(panes.sibling(pane.paneId) ?? "");
  const close = ({ paneId }: { paneId: string }) => ({ kind: "closeEditorPane", editorPaneId: paneId }) as const;
  // Notes that stand alone stay open: without a sibling there is no action.
  if (pane.prefix === "editor") return other && close(pane);
  if (other?.prefix === "editor") return close(other);
  const zib = findZib(pane.zibId);
  // Exactly one of the two is a source, and the other one goes, whichever has the focus. With two
  // sources side by side neither is closed here, and the focused one gets its notes below.
  if (other && !pane.prefix && !other.prefix && isSource(zib) !== isSource(findZib(other.zibId))) {
    return close(isSource(zib) ? other : pane);
  }
  if (pane.prefix === "summary") {
    const openIn = zib && learning().notesOfSummary(zib);
    return openIn && { kind: "openNotesForSummary", open: () => openIn(pane.paneId) };
  }
  return !pane.prefix && isSource(zib) ? { kind: "openEditorForSource", paneId: pane.paneId } : undefined;
}

export async function runPaneToggleAction(panes: PaneLayout, action: PaneToggleAction): Promise<void> {
  if (action.kind === "closeEditorPane") panes.close(action.editorPaneId);
  else if (action.kind === "openNotesForSummary") await action.open();
  else {
    const source = panes.panes.get(action.paneId)!;
    // Only "right" puts the notes second. Without a chosen side they come first.
    const newPaneIsFirst = openEditorForSourcesOnSide.getNonReactive() !== "right";
    panes.open(
      { ...source, prefix: "editor" },
      { paneId: source.paneId, inNewPane: true, isPaired: true, newPaneIsFirst },
    );
  }
}

function isSource(zib: ZibObject | undefined): boolean {
  return zib !== undefined && (zib.isDrawing() || zib.isLearningSourceFile());
}
