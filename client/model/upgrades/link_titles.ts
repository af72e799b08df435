import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { someAtOnce } from "#client/runtime/waiting/some_at_once.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { textOfItem } from "../rich_text/elements.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { pageTitles } from "./needs.ts";
import { forEachZibWithPowerup } from "./stored_documents.ts";
import { linksToName, type UpgradeAction } from "./upgrade_step.ts";

const { Link } = BuiltInPowerupCode;
const { Title, URL: URL_SLOT } = PowerupSlotCodes.Link;
const PAGES_AT_ONCE = 4;
/** Each at another start. Such a page is gone for good or has no title, and its link stays as it is. */
const MOST_TRIES = 5;

/** Links that are still called by their address are to get the title of their page. The upgrade does not wait for the sites. */
export const migrateYoutubeLinks: UpgradeAction = async (context) => {
  const found: Record<string, number> = {};
  await forEachZibWithPowerup(context, "migrateYoutubeLinks", Link, async (link) => {
    if (addressInPlaceOfName(link)) found[link._id] = 0;
  });
  await linksToName.set(found, { ...NOT_FOR_UNDO, owner: context.knowledgeBaseId });
};

/** Nothing for a link with a name of its own, or with anything that isn't text, such as an image. */
function addressInPlaceOfName(link: ZibObject): string | undefined {
  const address = link.getPowerupProperty(Link, URL_SLOT)?.trim() ?? "";
  const texts = (link.key ?? []).map(textOfItem);
  const name = texts.join("").trim();
  const isUnnamed = !texts.includes(undefined) && (name === "" || name === address);
  return /^https?:/i.test(address) && isUnnamed ? address : undefined;
}

/** Runs at each start until all links have their title. Those whose pages tell none now wait for the next one. */
export async function nameLinks(owner: string): Promise<void> {
  if (!navigator.onLine) return;
  const waiting = { ...linksToName.getNonReactive({ owner }) };
  const failed: string[] = [];
  await someAtOnce(PAGES_AT_ONCE, Object.keys(waiting), async (id) => {
    const hasName = await nameLink(owner, id).catch(() => false);
    if (!hasName) failed.push(id);
    if (hasName || ++waiting[id]! >= MOST_TRIES) delete waiting[id];
  });
  await linksToName.set(waiting, { ...NOT_FOR_UNDO, owner });
  if (failed.length === 0) return;
  reportErrorToSentry("migrateYoutubeLinks: some link title updates failed", {
    extra: { numFailures: failed.length, firstZibIds: failed.slice(0, 10) },
  });
}

/** Answers whether it has one now, or needs none. */
async function nameLink(owner: string, id: string): Promise<boolean> {
  const links = getZibCollection(owner);
  const unnamed = await links.findOneAsync(id);
  const address = unnamed && addressInPlaceOfName(unnamed);
  if (!address) return true;
  const title = await pageTitles().titleOf(address);
  if (!title) return false;
  await writeGuarantee("migrateYoutubeLinks", { pauseUndoRedo: true }, async () => {
    const link = await links.findOneAsync(id);
    // Meanwhile somebody may have named it, or removed it.
    if (!link || addressInPlaceOfName(link) !== address) return;
    await link.setPowerupProperty(Link, Title, [title]);
    await link.update({ key: [title] });
  });
  return true;
}
