/*
 * Mirrors the waiting cut into local settings and marks it again at the next start. Changes of the
 * mark arrive through its `changed` event, and a mark that ends sets the stored values to
 * undefined. The functions at the end change only the mark, so the settings follow by that same
 * event.
 */
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { translate } from "#client/runtime/translate.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { notices } from "../../line/needs.ts";
import { type Cut, type CutCells, waitingCut } from "./waiting_cut.ts";

interface StoredCells {
  text: string;
  /** Absent in what an earlier version has stored. */
  kessaroTableCopyData?: Pick<CutCells, "tableId" | "cells">;
}

const syncType = SettingSyncType.Local;
const stored = {
  id: createSetting<string>({ key: "clipboardCutId", syncType }),
  zibIds: createSetting<readonly string[]>({ key: "clipboardZibs", syncType }),
  portalId: createSetting<string>({ key: "clipboardPortalId", syncType }),
  knowledgeBaseId: createSetting<string>({ key: "clipboardKnowledgeBaseId", syncType }),
  cells: createSetting<StoredCells>({ key: "cutSelectionTableData", syncType }),
};

let isKept = false;

/** What is marked to be moved stays so when the window is loaded anew, or the application starts again. */
export async function keepWaitingCut(): Promise<void> {
  if (isKept) return;
  isKept = true;
  // Listening starts before the settings are read, so a cut marked during the read is stored too.
  waitingCut.changed.addListener(() => store(waitingCut.marked));
  if (waitingCut.marked) return store(waitingCut.marked);
  const [id, zibIds, portalId, knowledgeBaseId, cells] = await Promise.all([
    stored.id.getFromDb(),
    stored.zibIds.getFromDb(),
    stored.portalId.getFromDb(),
    stored.knowledgeBaseId.getFromDb(),
    stored.cells.getFromDb(),
  ]);
  // Asked again after the wait: a cut marked meanwhile, here or in another window, is newer than
  // the stored one.
  if (waitingCut.marked || !id || !knowledgeBaseId) return;
  const { kessaroTableCopyData: places, text = "" } = cells ?? {};
  if (zibIds && portalId) waitingCut.mark({ id, knowledgeBaseId, zibIds, portalId });
  else if (places) waitingCut.mark({ id, knowledgeBaseId, text, ...places });
}

function store(cut: Cut | undefined): void {
  // The id stands for the whole cut, so marking a restored one again writes nothing once its id is
  // stored.
  if (stored.id.getNonReactive() === cut?.id) return;
  // The fields of the other kind are set to undefined. Old `zibIds` and `portalId` left beside new
  // cells would win at the next start, where lines are tried first.
  const lines = cut && "zibIds" in cut ? cut : undefined;
  const cells = cut && "cells" in cut ? cut : undefined;
  const places = cells && { tableId: cells.tableId, cells: cells.cells };
  void stored.id.set(cut?.id, NOT_FOR_UNDO);
  void stored.zibIds.set(lines?.zibIds, NOT_FOR_UNDO);
  void stored.portalId.set(lines?.portalId, NOT_FOR_UNDO);
  void stored.knowledgeBaseId.set(cut?.knowledgeBaseId, NOT_FOR_UNDO);
  void stored.cells.set(cells && { text: cells.text, kessaroTableCopyData: places }, NOT_FOR_UNDO);
}

/** In the write that moves it, behind the first change. Whoever takes that back finds it marked again. */
export function cutMoves(cut: Cut): void {
  // Works because a cut that has ended is still the `last` one, so its id matches and it can wait
  // again.
  undoHistory.followStep({
    undone: () => waitingCut.setWaiting(cut, true),
    redone: () => waitingCut.setWaiting(cut, false),
  });
}

/** Only a copy could come. */
export function cutStays(cut: Cut): void {
  waitingCut.end(cut);
  notices().info(translate("Pasted as a copy. What you cut is still in its place."));
}
