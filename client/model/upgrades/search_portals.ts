/*
 * Removes or adjusts search portals below the Zibs of built-in powerups, and carries settings that
 * portals held over to where they are kept now. The removing steps share removeBelow and differ in
 * the powerup and in the test for a child. The step for the sidebar reads its portals twice: first
 * for the statuses they list, from which configurationFor picks a layout, then for the order of
 * their documents.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { EmbeddedSearchKind, HideColumn, SearchPortalOrder } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { isSearchPortal } from "../documents/where_shown.ts";
import { keysBetween } from "../order_keys.ts";
import { findExistingZibForPowerup } from "../powerups/powerup_zibs.ts";
import { powerupOptionsByCode } from "../powerups/registry.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { forEachZibWithPowerup } from "./stored_documents.ts";
import type { UpgradeAction, UpgradeContext } from "./upgrade_step.ts";

/** The search portals below the Zibs of powerups, and how tables hide columns. */

const { Document, DocumentSidebar, EditLater, Link, SearchPortal } = BuiltInPowerupCode;
const { EMBEDDED_SEARCH_ID, HIDDEN_COLUMNS, PARENT_FRACTIONAL_INDEX, SEARCH_PORTAL_ORDER } = ZibFieldKeys;

const isEmbeddedSearch = (zib: ZibObject) => !!zib[EMBEDDED_SEARCH_ID];

/**
 * Takes every search portal directly below the powerup's Zib, whereas
 * dontShowAutomaticSearchPortals takes only children with an embedded search id.
 */
export const removeSearchPortalsOfLinks: UpgradeAction = (context) => removeBelow(context, Link, isSearchPortal);

export const dontShowAutomaticSearchPortals: UpgradeAction = async (context) => {
  for (const [code, { dontShowAutomaticSearchPortals, hasPowerupZib }] of powerupOptionsByCode) {
    // Both options must hold: a powerup without a Zib of its own has no children to look through.
    if (dontShowAutomaticSearchPortals && hasPowerupZib) await removeBelow(context, code, isEmbeddedSearch);
  }
};

/**
 * Looks at direct children only. If the powerup has no Zib yet, the list is empty and nothing
 * happens.
 */
async function removeBelow(context: UpgradeContext, code: string, isMeant: (zib: ZibObject) => boolean): Promise<void> {
  const children = (await (await findExistingZibForPowerup(code, context.knowledgeBaseId))?.childrenZibAsync()) ?? [];
  // There is nobody to ask, and they hold nothing of the user's.
  const unasked = { skipLargeDeletionConfirmation: true };
  for (const child of children.filter(isMeant)) await child.remove(RemoveReason.BAD_SEARCH_PORTAL, unasked);
}

export const editLaterCreationDate: UpgradeAction = async ({ knowledgeBaseId }) => {
  const powerupZib = await findExistingZibForPowerup(EditLater, knowledgeBaseId);
  const children = (await powerupZib?.childrenZibAsync()) ?? [];
  // Only the first list of this kind is changed, and without one the step does nothing.
  const list = children.find((child) => child[EMBEDDED_SEARCH_ID] === EmbeddedSearchKind.TYPE_CHILD);
  await list?.update({ [SEARCH_PORTAL_ORDER]: SearchPortalOrder.CREATION_DATE });
};

export const migrateHiddenColumnsToBeASearchPortalProperty: UpgradeAction = (context) =>
  forEachZibWithPowerup(context, "migrateTables", SearchPortal, async (zib) => {
    const columns = zib[HIDDEN_COLUMNS];
    // The old field is cleared at the end, so a second run stops here and does not overwrite what
    // the user has hidden or shown since.
    if (!columns?.length) return;
    // An entry without a type counts as hidden: { zibId: "a" } becomes { zibId: "a", type:
    // HideColumn.HIDE }.
    await zib.updateHiddenColumns(columns.map(({ zibId, type }) => ({ zibId, type: type ?? HideColumn.HIDE })));
    // Comes after the new property is written, so a failure in between still leaves the columns in
    // the old field.
    await zib.update({ [HIDDEN_COLUMNS]: undefined });
  });

/**
 * The sidebar's lists of documents were search portals, one for each status, in which the user sorted the documents. The
 * documents keep that order.
 */
export const migrateDocumentSidebarFractionalIndices: UpgradeAction = async ({ knowledgeBaseId }) => {
  const sidebar = await findExistingZibForPowerup(DocumentSidebar, knowledgeBaseId);
  if (!sidebar) return;
  const portals = (await sidebar.childrenZibAsync()).filter(isSearchPortal);
  // A portal in which no status is found yields undefined, and configurationFor relies on that.
  const statuses = await Promise.all(portals.map(listedStatus));
  await UserDataStore.sidebarConfiguration.set(configurationFor(statuses), { owner: knowledgeBaseId });

  await writeGuarantee("migrateDocumentSidebarFractionalIndices", { pauseUndoRedo: true }, async () => {
    // One portal after the other, since a document can be listed in several and an earlier one may
    // give it its key.
    for (const portal of portals) {
      const listed = await portal.directlyIncludedZibSortedAsync();
      // Documents inside another Zib are left out, as their index places them among the children
      // of that parent.
      const documents = listed.filter((zib) => zib.hasPowerup(Document) && !zib.parent);
      const keys = keysBetween(null, null, documents.length);
      for (const [i, document] of documents.entries()) {
        // A key that exists is kept. If the second of three documents has one, the others get
        // keys[0] and keys[2], and keys[1] goes unused.
        if (!document[PARENT_FRACTIONAL_INDEX]) await document.update({ [PARENT_FRACTIONAL_INDEX]: keys[i] });
      }
    }
  });
};

/**
 * The order of the checks matters: one portal without a status decides for the default, even
 * beside "Finished". Otherwise ["Pinned", "Finished"] gives "draft_finished_pinned", ["Pinned"]
 * gives "only_pinned", and ["Pinned", "Draft"] or an empty list gives "pinned_and_unpinned".
 */
function configurationFor(statuses: readonly (string | undefined)[]) {
  if (statuses.includes(undefined)) return "pinned_and_unpinned";
  if (statuses.includes("Finished")) return "draft_finished_pinned";
  return statuses.includes("Pinned") && !statuses.includes("Draft") ? "only_pinned" : "pinned_and_unpinned";
}

/** A query named the Zib that stood for the status. */
async function listedStatus(portal: ZibObject): Promise<string | undefined> {
  const query = portal.getPowerupPropertyAsRichText(SearchPortal, PowerupSlotCodes.SearchPortal.Query) ?? [];
  // The Zib for the status may be named in the query, in the portal's key or as a type parent, so
  // the ids of all three are looked up together.
  const ids = [...RichTextStore.getZibIdsFromRichText([...query, ...(portal.key ?? [])]), ...portal.typeParentIds()];
  const named = await getZibCollection(portal.owner).findManyAsync(ids);
  // Zibs that stand for no status are skipped, and the first status found counts for the whole
  // portal.
  return named.map((zib) => zib.getDocumentStatusThisRepresents()).find((status) => status !== undefined);
}
