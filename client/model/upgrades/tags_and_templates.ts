/*
 * Upgrade steps that bring tags, their properties and templates into the present form. Each walks
 * the Zibs concerned, by field or by powerup, and leaves those alone that do not have the old
 * shape. The steps for templates build on each other: tag lists become flat searches, old
 * templates move below their tags, and only then can Zibs made from a template name it as an
 * applied one. Both conversions of old templates share one helper that creates the new template
 * and moves the children into it.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { EmbeddedSearchKind, SearchPortalOrder, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { flushAllBackgroundJobs } from "#client/storage/jobs/background_jobs.ts";
import { fieldsOfCopy } from "../moves/duplication.ts";
import { getZibForPowerup } from "../powerups/powerup_zibs.ts";
import { queryOfEmbeddedSearch } from "../search_portals/queries.ts";
import { fieldPath } from "../zib/field_path.ts";
import { createChildZib } from "../zib/new_zib.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { forEachZib, forEachZibWithPowerup } from "./stored_documents.ts";
import type { UpgradeAction, UpgradeContext } from "./upgrade_step.ts";

/** Tags, the properties that they give, and templates. */

const { AutoTemplate, TagTemplate, Template, UsedAsTag } = BuiltInPowerupCode;
const {
  DEPRECATED_REPRESENTS_POWERUP_PROPERTY,
  EMBEDDED_SEARCH_ID,
  IS_COLLAPSED,
  IS_TYPE_CHANGED_BY_DESCRIPTOR_MIGRATION,
  KEY,
  SEARCH_PORTAL_ORDER,
  TEMPLATE_SOURCE_ID,
  TYPE_BEFORE_DESCRIPTOR_MIGRATION,
  TYPE_PARENT_DICT,
  VALUE,
} = ZibFieldKeys;

export const applyTagsPowerup: UpgradeAction = (context) =>
  forEachZib(context, "applyTagsPowerup", async (zib) => {
    // Powerups have tagged Zibs as well, but do not count as tags here. One tagged Zib is enough.
    const isTag = !zib.isPowerup() && zib.tagChildrenNumberIds().length > 0;
    if (isTag && !zib.hasPowerup(UsedAsTag)) await zib.addPowerupByCode(UsedAsTag);
  });

export const fixApplyTagsPowerup: UpgradeAction = (context) =>
  forEachZibWithPowerup(context, "fixApplyTagsPowerup", UsedAsTag, async (zib) => {
    // The same test as in applyTagsPowerup, turned round: whoever carries the powerup without
    // passing it loses it. The two must stay alike, or one would undo the other's work.
    const isTag = !zib.isPowerup() && zib.tagChildrenNumberIds().length > 0;
    if (!isTag) await zib.removePowerupByCode(UsedAsTag);
  });

/**
 * Tables that came with a template had their rows tagged as those of the template, and its columns as properties: they showed neither.
 */
export const repairCopiedTables: UpgradeAction = (context) => {
  const repair = async (zib: ZibObject) => {
    const tag = await zib.parentZibAsync();
    const tagInTemplate = tag?.[TEMPLATE_SOURCE_ID];
    // Goes on only for a Zib whose parent is itself a copy from a template and stands directly
    // below a table. The template's id on that parent is what the wrong references still point to.
    if (!tagInTemplate || !(await tag.parentZibAsync())?.isTableView()) return;
    const column = await zib.getSlotThisRepresentsAsync();
    // The property still represents a column of the template's tag, so that column's fields are
    // written over it. VALUE comes after the spread and wins, which keeps the column's own value
    // out.
    if (column?.parent === tagInTemplate) await zib.update({ ...fieldsOfCopy(column), [VALUE]: undefined });
    if (!zib.typeParentsInclude(tagInTemplate)) return;
    // The row changes its tag from the one in the template to the copy it stands under. If tag B
    // was copied from A, the entry of A gets `t: false` and the entry of B gets `t: true`; A's
    // entry is switched off rather than removed.
    await zib.update({
      [fieldPath(TYPE_PARENT_DICT, tagInTemplate, "t")]: false,
      [fieldPath(TYPE_PARENT_DICT, tag._id, "t")]: true,
    });
  };
  return forEachZib(context, "repairCopiedTables", repair, TEMPLATE_SOURCE_ID);
};

/** The slot for pinned tags held the name of the first column before. */
export const usedAsTag: UpgradeAction = (context) =>
  forEachZibWithPowerup(context, "usedAsTag", UsedAsTag, async (zib) => {
    const { Pinned, PrimaryColumnName } = PowerupSlotCodes.UsedAsTag;
    const pinned = zib.getPowerupProperty(UsedAsTag, Pinned);
    // Nothing, "Yes" and "No" are values of the pin itself. Any other text, such as "Status", is
    // taken for a column name and goes to the slot for it.
    if (!pinned || pinned === "Yes" || pinned === "No") return;
    await zib.setPowerupPropertyAsEnum(UsedAsTag, PrimaryColumnName, pinned);
  });

export const updateAllPropertyInstancesToBeADescriptor: UpgradeAction = (context) =>
  forEachZibWithPowerup(context, "updateAllPropertyInstancesToBeADescriptor", UsedAsTag, async (tag) => {
    for (const instance of await tag.typeChildrenZibAsync()) {
      for (const child of await instance.childrenZibAsync()) {
        // Read before setType replaces it, since the former type is recorded below. A child that
        // is a descriptor already is skipped, so a repeated run cannot overwrite that record with
        // DESCRIPTOR.
        const type = child.type;
        if (type === ZibType.DESCRIPTOR || !(await child.getSlotThisRepresentsAsync())) continue;
        await child.setType(ZibType.DESCRIPTOR);
        await child.update({
          [IS_TYPE_CHANGED_BY_DESCRIPTOR_MIGRATION]: true,
          [TYPE_BEFORE_DESCRIPTOR_MIGRATION]: type,
        });
      }
    }
  });

/** What was made from a template as a whole names it as one that is applied to it. */
export const migrateTemplates: UpgradeAction = async (context) => {
  // Has to come first: applySource accepts only a source with TagTemplate below a parent with
  // UsedAsTag, and old templates get that shape here.
  await migrateOldTagListsToFlatListsAndTemplates(context);
  const applySource = async (zib: ZibObject) => {
    const source = await getZibCollection(zib.owner).findOneAsync(zib[TEMPLATE_SOURCE_ID]);
    if (!source?.hasPowerup(TagTemplate) || !(await source.parentZibAsync())?.hasPowerup(UsedAsTag)) return;
    await zib.update({ [TEMPLATE_SOURCE_ID]: undefined });
    await zib.setAppliedTemplates([source]);
  };
  await forEachZib(context, "migrateTemplates", applySource, TEMPLATE_SOURCE_ID);
};

/** A tag showed its instances as results of a search that was tagged with it. Now that search follows from the tag. */
export async function migrateOldTagListsToFlatListsAndTemplates(context: UpgradeContext): Promise<void> {
  const options = { owner: context.knowledgeBaseId };
  const { hasRunFlatListMigration } = UserDataStore;
  // The flag is set only after all three parts have ended. A failure in between leaves it unset,
  // and the next call goes through the parts again.
  if (await hasRunFlatListMigration.getFromDb(options)) return;
  const makeFlat = async (search: ZibObject) => {
    const tag =
      search[EMBEDDED_SEARCH_ID] === EmbeddedSearchKind.TYPE_CHILD ? await search.parentZibAsync() : undefined;
    if (!tag) return;
    await search.update({ [KEY]: queryOfEmbeddedSearch(EmbeddedSearchKind.TYPE_CHILD, tag) });
    await search.removeTypeParent(tag);
    // Searches that are flat already, and those of powerups, keep their order and their collapsed
    // state. Their query and their tag have been changed above all the same.
    if (search[SEARCH_PORTAL_ORDER] === SearchPortalOrder.FLAT_LIST || tag.isPowerup()) return;
    await search.update({ [SEARCH_PORTAL_ORDER]: SearchPortalOrder.FLAT_LIST, [IS_COLLAPSED]: false });
  };
  await forEachZib(context, "migrateOldTagListsToFlatLists", makeFlat, EMBEDDED_SEARCH_ID);
  await migrateOldTemplatesToTags(context);
  await migrateAutoTemplateToNewSystem(context);
  await hasRunFlatListMigration.set(true, options);
}

/** A template was a Zib of its own. Now it stands below the tag whose instances it is for. */
export async function migrateOldTemplatesToTags(context: UpgradeContext): Promise<void> {
  let isAny = false;
  await forEachZibWithPowerup(context, "migrateOldTemplatesToTags", Template, async (zib) => {
    if (zib[DEPRECATED_REPRESENTS_POWERUP_PROPERTY]) return;
    isAny = true;
    // The searches that a tag shows about itself are none of its template's.
    await makeDefaultTemplate(
      zib,
      (await zib.childrenZibAsync()).filter((child) => !child[EMBEDDED_SEARCH_ID]),
    );
    await zib.addPowerupByCode(UsedAsTag);
    // Comes last because Template is what this walk finds the Zib by: as long as it is there, the
    // conversion counts as still to be done.
    await zib.removePowerupByCode(Template);
  });
  if (!isAny) return;
  await flushAllBackgroundJobs("migrateOldTemplatesToTags");
  await (await getZibForPowerup(UsedAsTag, context.knowledgeBaseId))?.setIsDocument(true);
}

/** The same for templates that only gave properties. */
export async function migrateAutoTemplateToNewSystem(context: UpgradeContext): Promise<void> {
  await forEachZibWithPowerup(context, "migrateAutoTemplateToNewSystem", AutoTemplate, async (zib) => {
    const slots = (await zib.childrenZibAsync()).filter((child) => child.getIsSlot());
    // Without slots no template is created, but the Zib still becomes a tag. Children that are no
    // slots stay where they are.
    if (slots.length > 0) await makeDefaultTemplate(zib, slots);
    await zib.addPowerupByCode(UsedAsTag);
    await zib.removePowerupByCode(AutoTemplate);
  });
  await flushAllBackgroundJobs("migrateAutoTemplateToNewSystem");
}

/**
 * The children are moved, not copied. The first goes to the top of the new template and takes the
 * others along as following siblings, so that one call keeps their order. With no children at all
 * the template stays empty.
 */
async function makeDefaultTemplate(tag: ZibObject, [first, ...others]: ZibObject[]): Promise<void> {
  const template = await createChildZib(tag, { [KEY]: ["Default Template"] });
  await template.addPowerupByCode(TagTemplate);
  await template.setIsDocument(true);
  await first?.setParent(template, 0, { extraFollowingSiblings: others });
}
