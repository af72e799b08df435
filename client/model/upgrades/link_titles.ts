import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { pageTitles } from "./needs.ts";
import { forEachZibWithPowerup } from "./stored_documents.ts";
import type { UpgradeAction } from "./upgrade_step.ts";

const { Link } = BuiltInPowerupCode;
const { Title, URL: URL_SLOT } = PowerupSlotCodes.Link;
const PAGES_AT_ONCE = 4;

/**
 * Links that are still called by their address get the title of their page. The upgrade does not wait for the sites: some
 * are gone, and such a link stays as it is.
 */
export const migrateYoutubeLinks: UpgradeAction = async (context) => {
  const addresses = new Map<string, string>();
  await forEachZibWithPowerup(context, "migrateYoutubeLinks", Link, async (link) => {
    const address = addressInPlaceOfName(link);
    if (address) addresses.set(link._id, address);
  });
  inBackground(nameLinks(context.knowledgeBaseId, [...addresses]));
};

/** Nothing for a link with a name of its own. */
function addressInPlaceOfName(link: ZibObject): string | undefined {
  const address = link.getPowerupProperty(Link, URL_SLOT)?.trim() ?? "";
  const name = link.getKeyAsString().trim();
  return /^https?:/i.test(address) && (name === "" || name === address) ? address : undefined;
}

async function nameLinks(owner: string, links: [id: string, address: string][]): Promise<void> {
  const failed: string[] = [];
  const nameOneByOne = async () => {
    for (let link = links.pop(); link; link = links.pop()) {
      const [id, address] = link;
      await nameLink(owner, id, address).catch(() => failed.push(id));
    }
  };
  await Promise.all(Array.from({ length: PAGES_AT_ONCE }, nameOneByOne));
  if (failed.length === 0) return;
  reportErrorToSentry("migrateYoutubeLinks: some link title updates failed", {
    extra: { numFailures: failed.length, firstZibIds: failed.slice(0, 10) },
  });
}

async function nameLink(owner: string, id: string, address: string): Promise<void> {
  const title = await pageTitles().titleOf(address);
  if (!title) return;
  await writeGuarantee("migrateYoutubeLinks", { pauseUndoRedo: true }, async () => {
    const link = await getZibCollection(owner).findOneAsync(id);
    // Meanwhile somebody may have named it, or removed it.
    if (!link || addressInPlaceOfName(link) !== address) return;
    await link.setPowerupProperty(Link, Title, [title]);
    await link.update({ key: [title] });
  });
}
