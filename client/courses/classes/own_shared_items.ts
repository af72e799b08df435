import { createNestedSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";

/** By what the class lists: the user's own note that was shared there. Classes don't say who has shared what. */
const sharedItems = createNestedSetting<string>({
  key: "itemsSharedWithClasses",
  syncType: SettingSyncType.Sync,
  defaultValue: {},
});

/** Reactive. */
export const ownZibIdOfSharedItem = (itemId: string): string | undefined => sharedItems.getNested(itemId) ?? undefined;

/** Reactive. */
export const countOwnSharedItems = (): number => Object.keys(sharedItems.getNestedDict() ?? {}).length;

export const rememberOwnSharedItem = (itemId: string, zibId: string): Promise<void> =>
  sharedItems.setNested(itemId, zibId, NOT_FOR_UNDO);
