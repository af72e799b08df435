import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { createNestedSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { EditBoxIcon, LockIcon } from "#client/ui/icons/icons.ts";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { Env } from "#libs/shared/env.ts";
import { findZib } from "../looks/note_look.ts";

/** By document. On a touch screen a finger that scrolls also writes: who only wants to read can lock a document. */
const lockedDocuments = createNestedSetting<boolean>({
  key: "documentForceReadOnlyOverrides",
  syncType: SettingSyncType.Sync,
  defaultValue: {},
});
/** Those that may be changed although they stand in a locked one. */
const unlockedDocuments = createNestedSetting<boolean>({
  key: "documentForceEditableOverrides",
  syncType: SettingSyncType.Sync,
  defaultValue: {},
});

/** Reactive. Computers know nothing of it. */
export function isLocked(zibId: string): boolean {
  if (!Env.mobile.isPhoneOrTablet) return false;
  if (lockedDocuments.getNested(zibId)) return true;
  if (unlockedDocuments.getNested(zibId)) return false;
  const parent = findZib(zibId)?.parent;
  return !!parent && isLocked(parent);
}

export async function unlock(zibId: string): Promise<void> {
  if (lockedDocuments.getNested(zibId)) await lockedDocuments.setNested(zibId, false, NOT_FOR_UNDO);
  else if (isLocked(zibId)) await unlockedDocuments.setNested(zibId, true, NOT_FOR_UNDO);
}

async function lock(zibId: string): Promise<void> {
  await unlockedDocuments.setNested(zibId, false, NOT_FOR_UNDO);
  if (!isLocked(zibId)) await lockedDocuments.setNested(zibId, true, NOT_FOR_UNDO);
}

/** For the menu of a document. */
export function lockEntry({ _id }: ZibObject): MenuEntry[] {
  if (!Env.mobile.isPhoneOrTablet) return [];
  return isLocked(_id)
    ? [{ label: translate("Edit"), artwork: EditBoxIcon, action: () => void unlock(_id) }]
    : [{ label: translate("Read only"), artwork: LockIcon, action: () => void lock(_id) }];
}
