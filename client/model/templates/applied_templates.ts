import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { FieldLocation } from "#client/records/stored_codes.ts";
import { LazyCacheFields, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { toasts } from "../needs.ts";
import { setZibsInSlot, type ZibList } from "../powerups/zibs_in_slot.ts";
import { createChildZib } from "../zib/new_zib.ts";
import { dependOnFields, getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

interface SetTemplateOptions {
  dontShowEmptyWarning?: boolean;
  /** The outline in which the user chose it. There the properties that show elsewhere are no content. */
  contextRootZibId?: string;
}

/** A template stands below its tag and says what an instance begins with. */
export interface AppliedTemplates {
  /** Called on a tag, as the next four. */
  getAllTemplatesForTagAsync(): Promise<ZibObject[]>;
  getAllTemplatesForTagAsyncReactive(): ZibObject[];
  createTemplateForTag(): Promise<ZibObject>;
  setAutoActivateTemplateForTag(templateId: string | undefined): Promise<void>;
  getAutoApplyTemplateForTag(): Promise<ZibObject | undefined>;

  getAppliedTemplatesAsync(): Promise<ZibObject[]>;
  getAppliedTemplatesAsyncReactive(): ZibObject[];
  /** Only the list: nothing is copied or removed. An emptied one goes altogether, unless `keepEmpty`. */
  setAppliedTemplates(next: ZibList | ((current: ZibObject[]) => ZibList), keepEmpty?: boolean): Promise<ZibList>;
  /** The templates of the Zib's tags that it could have too. */
  potentialTemplates(): ZibObject[];
  /** In place of another one. Taken off again, it leaves what the user has changed or added. */
  setTemplate(template: ZibObject, isApplied: boolean, options?: SetTemplateOptions): Promise<void>;
  getTemplateNameAsString(withTagName?: boolean): string;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends AppliedTemplates {}
}

const { EMBEDDED_SEARCH_ID, TEMPLATE_ITEM_CHANGED_AFTER_CREATION, TEMPLATE_SOURCE_ID } = ZibFieldKeys;
const { AppliedTemplates: AppliedTemplateList, Callout, TagTemplate, UsedAsTag } = BuiltInPowerupCode;
const { Templates } = PowerupSlotCodes.AppliedTemplates;
const { AutoActivate } = PowerupSlotCodes.UsedAsTag;

defineZibMethods<AppliedTemplates>(
  { write: ["createTemplateForTag", "setAutoActivateTemplateForTag", "setAppliedTemplates", "setTemplate"] },
  {
    async getAllTemplatesForTagAsync() {
      const graph = await this.getTinyGraphAsync();
      const numberId = this[X_NUMBER_ID];
      const ids = numberId ? await graph.getTemplatesForTag(numberId) : [];
      return getZibCollection(this.owner).findManyAsync(ids);
    },
    getAllTemplatesForTagAsyncReactive() {
      dependOnFields(this, LazyCacheFields.CHILDREN_LAZY_CACHE);
      return this.childrenZibAsyncReactive().filter((child) => child.hasPowerup(TagTemplate));
    },
    async createTemplateForTag() {
      const template = await createChildZib(this);
      await template.addPowerupByCode(TagTemplate);
      return template;
    },
    async setAutoActivateTemplateForTag(templateId) {
      await this.setPowerupPropertyAsId(UsedAsTag, AutoActivate, templateId);
      // Afterwards: clearing its last slot takes a powerup off.
      await this.addPowerupByCode(UsedAsTag);
    },
    getAutoApplyTemplateForTag() {
      return getZibCollection(this.owner).findOneAsync(this.getPowerupPropertyReferencedZibId(UsedAsTag, AutoActivate));
    },

    getAppliedTemplatesAsync() {
      return getZibCollection(this.owner).findManyAsync(appliedIds(this));
    },
    getAppliedTemplatesAsyncReactive() {
      return getZibCollection(this.owner).findManyAsyncReactive(appliedIds(this));
    },
    setAppliedTemplates(next, keepEmpty) {
      return setZibsInSlot(this, AppliedTemplateList, Templates, next, keepEmpty);
    },
    potentialTemplates() {
      const applied = appliedIds(this);
      const templates = this.typeParentZibAsyncReactive().flatMap((tag) => tag.getAllTemplatesForTagAsyncReactive());
      return templates.filter((template) => !applied.includes(template._id));
    },

    async setTemplate(template, isApplied, options = {}) {
      const [before] = await this.getAppliedTemplatesAsync();
      const isRenewed = isApplied && before?._id === template._id;
      if (isApplied && !isRenewed) await keepWrittenHeadings(this);
      if (before && !isRenewed) await this.updateThisInstanceToMatchTemplate(before, false);
      await this.setAppliedTemplates(isApplied ? [template] : []);
      if (isApplied) await takeLookFrom(template, this);
      await this.updateThisInstanceToMatchTemplate(template, isApplied);
      if (!isApplied || options.dontShowEmptyWarning) return;
      await warnIfEmpty(template, options.contextRootZibId === this._id);
    },
    getTemplateNameAsString(withTagName = false) {
      const name = this.getKeyAsString() || translate("Untitled Template");
      return withTagName ? `${this.parentZib()?.getTagNameAsString() ?? translate("Untitled Tag")} - ${name}` : name;
    },
  },
);

const appliedIds = (zib: ZibObject) => zib.getPowerupPropertyReferencedZibIds(AppliedTemplateList, Templates);

/**
 * What somebody has written below the headings of one template says nothing among those of the next one: such a heading is theirs from now
 * on. Answers whether there is anything of theirs below the note.
 */
async function keepWrittenHeadings(zib: ZibObject): Promise<boolean> {
  let isWritten = false;
  for (const child of await zib.childrenZibAsync()) {
    if (child[EMBEDDED_SEARCH_ID]) continue;
    if (child.isTableView()) {
      isWritten ||= await (await import("./template_plan.ts")).isChangedTable(child);
      continue;
    }
    const isWrittenBelow = await keepWrittenHeadings(child);
    if (isWrittenBelow && child[TEMPLATE_SOURCE_ID]) await child.markTemplateInstanceAsChangedAfterCreation();
    const isOfUser = !child[TEMPLATE_SOURCE_ID] || !!child[TEMPLATE_ITEM_CHANGED_AFTER_CREATION];
    isWritten ||= isWrittenBelow || (isOfUser && !child.isEmpty());
  }
  return isWritten;
}

async function takeLookFrom(template: ZibObject, instance: ZibObject): Promise<void> {
  if (template.hasPowerup(Callout)) {
    const { BulletIcon } = PowerupSlotCodes.Callout;
    const icon = template.getPowerupProperty(Callout, BulletIcon);
    await instance.setIsCallout(true);
    if (icon) await instance.setPowerupPropertyAsEnum(Callout, BulletIcon, icon);
  }
  const color = template.getHighlightColor();
  if (color) await instance.setHighlightColor(color);
}

/** Properties that show elsewhere than in the outline are content too. */
async function warnIfEmpty(template: ZibObject, isOwnOutline: boolean): Promise<void> {
  if ((await template.portalContext(template._id).visibleChildrenZibAsync()).length > 0) return;
  const slots = (await (await template.parentZibAsync())?.slotsOfThisTagAsync()) ?? [];
  const shownElsewhere: unknown[] = [FieldLocation.BELOW, FieldLocation.RIGHT];
  if (!isOwnOutline && slots.some((slot) => shownElsewhere.includes(slot[ZibFieldKeys.FIELD_LOCATION]))) return;
  const templateName = template.getTemplateNameAsString();
  toasts().warning(translate('The template "{{templateName}}" has no content to apply.', { templateName }));
}
