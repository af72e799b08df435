import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { FocusManager, focusPropsChanged } from "#client/ui/focus/focus_manager.ts";
import { panes } from "../tabs/window_tabs.ts";
import { isKeyboardElsewhere, typingAhead } from "./pane_carets.ts";
import { controllerOfPane, focusIdOfOutline, paneControllers } from "./pane_focus.ts";

interface StoredCaret {
  /** Pane ids last only as long as the page. */
  paneIndex: number;
  documentId: string;
  /** The notes of a source have its id, too. */
  prefix?: string;
  portalId: string;
  zibId: string;
  offset?: number;
}

/** In the session storage, which outlives a page that crashes. */
const KEY = "caret";
const NOTE_EVERY_MS = 500;

/** After a reload the caret is in its line again, and what is typed meanwhile comes there. */
export function keepCaretOverReloads(): void {
  const stored = sessionStorage.getItem(KEY);
  if (stored) void typingAhead(() => returnTo(JSON.parse(stored)));
  const noting = new NamedTimer("noteCaret", noteCaret, NOTE_EVERY_MS);
  focusPropsChanged.addListener(() => noting.startIfNotRunning());
  addEventListener("pagehide", noteCaret);
}

function noteCaret(): void {
  const { paneId = "", zibId: documentId = "", prefix } = panes.focusedPane ?? {};
  const isWritten = FocusManager.isInFocusOrHasChildInFocus(focusIdOfOutline(paneId));
  const line = isWritten && paneControllers.getNonReactive(paneId)?.focus.node;
  if (!line) return;
  const paneIndex = [...panes.panes.keys()].indexOf(paneId);
  const offset = FocusManager.getFocusProps()?.focus;
  const caret: StoredCaret = { paneIndex, documentId, prefix, portalId: line.portalId, zibId: line.zibId, offset };
  sessionStorage.setItem(KEY, JSON.stringify(caret));
}

async function returnTo(caret: StoredCaret): Promise<void> {
  const pane = [...panes.panes.values()][caret.paneIndex];
  if (!pane || pane.prefix !== caret.prefix) return;
  const waiting = new AbortController();
  const options = { capture: true, signal: waiting.signal };
  addEventListener("keydown", () => waiting.abort(), options);
  // Keys that have waited are meant for what was pressed, which has the focus in a moment.
  const isElsewhere = new Promise<void>((resolve) => {
    const end = () => {
      waiting.abort();
      setTimeout(resolve);
    };
    addEventListener("pointerdown", end, options);
  });
  await Promise.race([goToLine(pane.paneId, caret, waiting), isElsewhere]);
}

async function goToLine(
  paneId: string,
  { documentId, offset, portalId, zibId }: StoredCaret,
  waiting: AbortController,
): Promise<void> {
  const outline = await controllerOfPane(paneId, documentId);
  await outline?.display?.opened;
  const find = () => (zibId === documentId ? outline?.tree.root : outline?.getNodeForZibAndPortal(zibId, portalId));
  if (!find()) await outline?.whenRead().then(() => outline.sync.whenDone());
  const line = find();
  if (line && !waiting.signal.aborted && !isKeyboardElsewhere()) outline?.focus.focusOn(line, offset);
  waiting.abort();
}
