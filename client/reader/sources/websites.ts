/*
 * Finds or makes the one note for a website, keeps the pages below it in order, and builds the
 * addresses of site icons. A caller such as createVideo takes the host name from hostNameOf, puts
 * its page below the note it gets, and then calls sortPagesOf.
 */
import { getZibForPowerup } from "#client/model/powerups/powerup_zibs.ts";
import { singletonKey } from "#client/model/zib/derived_fields.ts";
import { asyncGetOrCreateZibWithKey, findZibsBySingletonKey } from "#client/model/zib/zib_by_key.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";

const { AutoSort, Website } = BuiltInPowerupCode;

/** The note that gathers all that was saved from one site. */
export function getOrCreateWebsiteZibForHost(hostName: string, knowledgeBaseId: string): Promise<ZibObject> {
  // Without the lock, two pages saved at once from a new site could both find no note and each set
  // about making one.
  return withLock(`website:${knowledgeBaseId}:${hostName}`, async () => {
    const [existing] = await findZibsBySingletonKey(knowledgeBaseId, singletonKey(Website, hostName));
    const zib = existing ?? (await createWebsite(hostName, knowledgeBaseId));
    if (!existing) await zib.setPowerupProperty(Website, PowerupSlotCodes.Website.Hostname, [hostName]);
    return zib;
  });
}

async function createWebsite(hostName: string, knowledgeBaseId: string): Promise<ZibObject> {
  const websites = await getZibForPowerup(Website, knowledgeBaseId);
  const zib = await asyncGetOrCreateZibWithKey([hostName], websites?._id, knowledgeBaseId);
  // A note found by its key may lie elsewhere; it is moved only when there is a note for websites
  // to hold it.
  if (websites && zib.parent !== websites._id) await zib.setParent(websites);
  await zib.addPowerupByCode(AutoSort);
  return zib;
}

/** After one has come. */
export async function sortPagesOf(site: ZibObject): Promise<void> {
  // Without AutoSort the pages keep the order they have.
  if (!site.hasPowerup(AutoSort)) return;
  const direction = site.getPowerupProperty(AutoSort, PowerupSlotCodes.AutoSort.SortDirection);
  // Anything but DESC, also no direction at all, sorts upwards.
  await site.sortChildren(direction === "DESC" ? "DESC" : "ASC");
}

/** Where the small pictures of sites come from. Nobody is asked for them until it is set. */
const faviconService = createSetting({
  key: "faviconServiceAddress",
  syncType: SettingSyncType.Local,
  defaultValue: "",
});

export function getWebsiteFaviconUrl(url: string): string | undefined {
  const service = faviconService.get();
  return service ? `${service}/ip3/${hostNameOf(url)}.ico` : undefined;
}

/**
 * Text that is no URL gives an empty host name instead of throwing. Port and path are left out.
 */
export const hostNameOf = (url: string): string => (URL.canParse(url) ? new URL(url).hostname : "");
