import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withLock } from "#client/runtime/named_locks.ts";
import { translate } from "#client/runtime/translate.ts";
import { flushAllBackgroundJobs } from "#client/storage/jobs/background_jobs.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { toasts } from "../needs.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { dependOnFields, findZibsByField, findZibsByFieldInMemory } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { isUnmergeableByTags, type MergeOptions, planMerge } from "./merge_plan.ts";
import { runMerge } from "./merging.ts";

/** Siblings with the same text, and concepts of the same name anywhere, which the user is offered to merge. */
export interface Duplicates {
  /** From memory; what a view shows is there. */
  hasSiblingZibsWithMatchingKey(): boolean;
  siblingZibsWithMatchingKey(): Promise<ZibObject[]>;
  /** They answer whether something was merged. */
  mergeWithSiblingsWithMatchingKey(options?: MergeOptions): Promise<boolean>;
  conceptsWithMatchingKey(): Promise<ZibObject[]>;
  /** Portals to the one concept that is left take the place of each. */
  mergeWithConceptsWithMatchingKey(concepts?: ZibObject[], options?: MergeOptions): Promise<boolean>;
  mergeWithConceptsOrSiblingsWithMatchingKey(options?: MergeOptions & { dontToast?: boolean }): Promise<boolean>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends Duplicates {}
}

const { DUPLICATE_KEY_STRING, NORMALIZED_CONCEPT_DUPLICATE_KEY_STRING } = ZibFieldKeys;

defineZibMethods<Duplicates>(
  {},
  {
    hasSiblingZibsWithMatchingKey() {
      dependOnFields(this, DUPLICATE_KEY_STRING);
      const text = this[DUPLICATE_KEY_STRING];
      if (!text || RichTextStore.empty(this.key) || isUnmergeableByTags(this)) return false;
      return findZibsByFieldInMemory(this.owner, DUPLICATE_KEY_STRING, text).length > 1;
    },
    async siblingZibsWithMatchingKey() {
      return isUnmergeableByTags(this) ? [] : othersWithSame(this, DUPLICATE_KEY_STRING);
    },
    mergeWithSiblingsWithMatchingKey(options) {
      return withLock(`merge${this._id}`, async () => this.mergeAll(await this.siblingZibsWithMatchingKey(), options));
    },
    conceptsWithMatchingKey() {
      return othersWithSame(this, NORMALIZED_CONCEPT_DUPLICATE_KEY_STRING);
    },
    async mergeWithConceptsWithMatchingKey(concepts, options = {}) {
      const plan = await planMerge(this, concepts ?? (await this.conceptsWithMatchingKey()), options);
      if (!plan) return false;
      await writeGuarantee(`mergeConcepts.${this._id}`, async () => {
        for (const concept of [this, ...plan.merged]) await concept.replaceInPlaceWithPortal();
        await this.setParent(undefined);
        await runMerge(plan, { keepsPlace: true });
      });
      return true;
    },
    async mergeWithConceptsOrSiblingsWithMatchingKey({ dontToast, ...options } = {}) {
      const siblings = await this.siblingZibsWithMatchingKey();
      if (siblings.length > 0) return this.mergeWithSiblingsWithMatchingKey(options);
      const concepts = await this.conceptsWithMatchingKey();
      if (concepts.length > 0) return this.mergeWithConceptsWithMatchingKey(concepts, options);
      if (!dontToast) toasts().warning(translate("No bullet to merge"));
      return false;
    },
  },
);

async function othersWithSame(
  zib: ZibObject,
  field: typeof DUPLICATE_KEY_STRING | typeof NORMALIZED_CONCEPT_DUPLICATE_KEY_STRING,
): Promise<ZibObject[]> {
  await flushAllBackgroundJobs("duplicateKeys");
  const text = zib[field];
  const found = text ? await findZibsByField(zib.owner, field, text) : [];
  return found.filter((other) => other._id !== zib._id);
}
