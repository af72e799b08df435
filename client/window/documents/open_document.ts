import { getTodaysDocument } from "#client/model/daily/daily_documents.ts";
import { createDocument } from "#client/model/documents/new_documents.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { settingsTable } from "#client/settings/settings_table.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Env } from "#libs/shared/env.ts";
import { typingAhead } from "../panes/pane_carets.ts";
import { focusLine, goOnWriting, SIDE_PANE } from "../panes/pane_focus.ts";
import { setSidebarDocument } from "../panes/side_document.ts";
import { keepTypedKeys } from "../panes/typed_ahead.ts";
import { pathOfOwnPage } from "../routes/zib_overrides.ts";
import type { OpenInPaneOptions } from "../tabs/pane_layout.ts";
import { type PaneContent, toWindowString } from "../tabs/window_string.ts";
import { panes, tabs } from "../tabs/window_tabs.ts";

/** What a pane needs to know to show the note. */
export function contentOf(zib: ZibObject, prefix?: string): PaneContent {
  return { zibId: zib._id, slug: zib.getSlug(), ...(prefix && { prefix }) };
}

/** Answers the pane that shows it. A screen without panes, such as practice, stays when something is opened beside it. */
export function openDocument(
  zib: ZibObject,
  { prefix, ...options }: OpenInPaneOptions & { prefix?: string } = {},
): string | undefined {
  // Phones have no sidebar.
  if (!options.inNewPane || prefix || panes.openDocumentIds.length > 0 || Env.mobile.mode.isPhone)
    return panes.open(contentOf(zib, prefix), options);
  setSidebarDocument(zib._id);
  return SIDE_PANE;
}

export function openInNewTab(zib: ZibObject): void {
  tabs.switchToTab(tabs.createTab({ windowString: toWindowString(contentOf(zib)) }));
}

/** With the page that a plain press opens: the outline of a quiz or a course is empty. */
export function openPageInNewTab(zib: ZibObject): void {
  const screenPath = pathOfOwnPage(zib);
  if (screenPath) tabs.switchToTab(tabs.createTab({ windowString: "", screenPath }));
  else openInNewTab(zib);
}

interface StartOptions {
  folder?: ZibObject;
  isFolder?: boolean;
  inNewPane?: boolean;
}

/** An empty document, on screen with the caret in its title. */
export async function startDocument({ inNewPane, ...options }: StartOptions = {}): Promise<void> {
  let isMade = false;
  keepTypedKeys(() => isMade);
  const zib = await createDocument(currentKnowledgeBaseId(), options);
  isMade = true;
  const paneId = openDocument(zib, { inNewPane });
  if (paneId) focusLine(paneId, zib._id, zib._id, 0);
  // So that the sidebar shows where it is.
  await options.folder?.update({ [ZibFieldKeys.FOLDER_OPEN]: true }, { dontAddToUndoRedo: true });
}

/** The page of the day, with the caret at its end. Asking for it makes it. */
export async function openToday(options?: OpenInPaneOptions): Promise<void> {
  await typingAhead(async () => {
    const zib = await getTodaysDocument();
    const paneId = zib && openDocument(zib, options);
    if (paneId) await goOnWriting(paneId, zib._id);
  });
}

export function isPinned(zib: ZibObject): boolean {
  return zib.getDocumentStatus() === "Pinned";
}

export async function togglePinned(zib: ZibObject): Promise<void> {
  await zib.setDocumentStatus(isPinned(zib) ? "Draft" : "Pinned");
}

/** Whether it goes to another list of the sidebar when it is finished. What lies in a folder stays there. */
export const isListedByStatus = ({ parent }: ZibObject): boolean =>
  !parent && settingsTable.sidebarConfiguration.getNonReactive() === "draft_finished_pinned";

/** Its lines go over the whole width of the pane. */
export function isWide(zib: ZibObject | undefined): boolean {
  const { Document } = BuiltInPowerupCode;
  return zib?.getPowerupPropertyBoolean(Document, PowerupSlotCodes.Document.FullWidth) ?? false;
}
