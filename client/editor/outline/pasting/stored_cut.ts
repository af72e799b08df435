import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { type Cut, cutLines } from "./cut_lines.ts";

const syncType = SettingSyncType.Local;
const stored = {
  id: createSetting<string>({ key: "clipboardCutId", syncType }),
  zibIds: createSetting<readonly string[]>({ key: "clipboardZibs", syncType }),
  portalId: createSetting<string>({ key: "clipboardPortalId", syncType }),
  knowledgeBaseId: createSetting<string>({ key: "clipboardKnowledgeBaseId", syncType }),
};

let isKept = false;

/** What is marked to be moved stays so when the window is loaded anew, or the application starts again. */
export async function keepCutLines(): Promise<void> {
  if (isKept) return;
  isKept = true;
  cutLines.changed.addListener(() => store(cutLines.marked));
  if (cutLines.marked) return store(cutLines.marked);
  const [id, zibIds, portalId, knowledgeBaseId] = await Promise.all([
    stored.id.getFromDb(),
    stored.zibIds.getFromDb(),
    stored.portalId.getFromDb(),
    stored.knowledgeBaseId.getFromDb(),
  ]);
  if (!cutLines.marked && id && zibIds && portalId && knowledgeBaseId)
    cutLines.set({ id, zibIds, portalId, knowledgeBaseId });
}

function store(cut: Cut | undefined): void {
  if (stored.id.getNonReactive() === cut?.id) return;
  void stored.id.set(cut?.id, NOT_FOR_UNDO);
  void stored.zibIds.set(cut?.zibIds, NOT_FOR_UNDO);
  void stored.portalId.set(cut?.portalId, NOT_FOR_UNDO);
  void stored.knowledgeBaseId.set(cut?.knowledgeBaseId, NOT_FOR_UNDO);
}
