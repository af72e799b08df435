import type { MouseEvent } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { writeInOpened } from "../panes/pane_carets.ts";
import { SIDE_PANE } from "../panes/pane_focus.ts";
import { tryOpenZibOverride } from "../routes/zib_overrides.ts";
import { panes } from "../tabs/window_tabs.ts";
import { openDocument, openPageInNewTab } from "./open_document.ts";

/** For a click on a row of a list of documents, with any button. Who chose it goes on in its text. */
export function openRow(zib: ZibObject | undefined, { button, ctrlKey, detail, metaKey, shiftKey }: MouseEvent): void {
  if (!zib || button > 1) return;
  if (button === 1 || ctrlKey || metaKey) openPageInNewTab(zib);
  else if (!tryOpenZibOverride(zib)) {
    // In the place of another pane it would take that one away, and stand there twice.
    const shown = !shiftKey && panes.findShowing(zib._id);
    const paneId = shown || openDocument(zib, { inNewPane: shiftKey });
    // Beside practice it is only looked at: the keys go on answering.
    if (detail === 0 || paneId !== SIDE_PANE) void writeInOpened(paneId);
  }
}
