import { NOT_FOR_UNDO } from "./setting_definition.ts";
import { UserDataStore, UserDataStoreUtils } from "./user_data_store.ts";

const KEPT = 5;

/** At the start: every device of the account carries the whole list. */
export async function trimUserDebugInfo(): Promise<void> {
  await UserDataStoreUtils.waitUntilLoaded();
  const { userDebugInfo } = UserDataStore;
  const entries = userDebugInfo.getNonReactive();
  if (entries.length > KEPT) await userDebugInfo.set(entries.slice(0, KEPT), NOT_FOR_UNDO);
}
