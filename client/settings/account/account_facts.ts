import { SettingSyncType, storesLoadState } from "#client/storage/documents/settings_stores.ts";
import { readLocalStorage } from "#libs/shared/local_storage.ts";
import { createSetting } from "../setting_definition.ts";
import { Accounts, hasRight } from "./accounts.ts";

const { Sync } = SettingSyncType;

/** The account was made on this device: nothing of it has to be fetched, and its user is new. */
export const signedUpOnThisDevice = readLocalStorage("signedUpOnThisDevice") === "true";

/** Early accounts keep what they were once promised. */
export const isLegacyAccount = () => wasCreatedBefore(1_597_964_322_000);
export const isLegacyAccount2021 = () => wasCreatedBefore(1_625_448_348_000);
/** They learned to grade with four buttons. */
export const isAccountWithFourGrades = () => wasCreatedBefore(Date.UTC(2025, 6, 6));

function wasCreatedBefore(time: number): boolean {
  const createdAt = Accounts.user()?.createdAt;
  return createdAt !== undefined && createdAt.getTime() < time;
}

const mcatModerator = createSetting<boolean>({ key: "mcatModerator", syncType: Sync });
const communityModerator = createSetting<boolean>({ key: "communityPlatform.isModerator", syncType: Sync });

/** Reactive. False for a moderator by setting until the settings have loaded. */
export function isMcatModerator(): boolean {
  return Boolean(mcatModerator.get()) || hasRight("ADMIN_MCAT_SUPER_ADMIN") || hasRight("MCAT_ADMIN");
}

export async function isMcatModeratorAfterLoad(): Promise<boolean> {
  await storesLoadState.waitUntilLoaded();
  return isMcatModerator();
}

/** Reactive. Of other accounts nothing is known here. */
export function isCommunityModerator(userId = Accounts.userId()): boolean {
  if (!userId || userId !== Accounts.userId()) return false;
  return Boolean(communityModerator.get()) || hasRight("ADMIN_COMMUNITY");
}
