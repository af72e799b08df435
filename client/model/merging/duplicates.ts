/*
 * Finds the Zibs that could become one with a given Zib and hands them to the merge. Both lookups,
 * among siblings and among concepts, ask for an equal stored name and then let `isTwinOf` decide,
 * since equal names alone prove too little. The merging methods pass on what was found, and
 * siblings go before concepts.
 */
import type { RichTextItem } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { flushAllBackgroundJobs } from "#client/storage/jobs/background_jobs.ts";
import { toasts } from "../needs.ts";
import { duplicateKeyStringFor } from "../zib/derived_fields.ts";
import { findZibsByField } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { isTwinOf, isUnmergeableByTags } from "./known_duplicates.ts";
import type { MergeOptions } from "./merge_plan.ts";

/** Siblings with the same text, and concepts of the same name anywhere, which the user is offered to merge. */
export interface Duplicates {
  hasDuplicateChildrenWithKeyAsync(): Promise<boolean>;
  siblingZibsWithMatchingKey(): Promise<ZibObject[]>;
  /** The children whose key is just this. */
  childrenZibsWithKeyAsync(item: RichTextItem): Promise<ZibObject[]>;
  /** They answer whether something was merged. */
  mergeWithSiblingsWithMatchingKey(options?: MergeOptions): Promise<boolean>;
  conceptsWithMatchingKey(): Promise<ZibObject[]>;
  mergeWithConceptsOrSiblingsWithMatchingKey(options?: MergeOptions & { dontToast?: boolean }): Promise<boolean>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends Duplicates {}
}

const { DUPLICATE_KEY_STRING, NORMALIZED_CONCEPT_DUPLICATE_KEY_STRING } = ZibFieldKeys;

defineZibMethods<Duplicates>(
  {},
  {
    async hasDuplicateChildrenWithKeyAsync() {
      return (await this.siblingZibsWithMatchingKey()).length > 0;
    },
    async siblingZibsWithMatchingKey() {
      return isUnmergeableByTags(this) ? [] : othersWithSame(this, DUPLICATE_KEY_STRING);
    },
    // Compares names computed on the spot, so it need not wait for the stored ones as
    // `othersWithSame` does. An item that yields no name matches no child.
    async childrenZibsWithKeyAsync(item) {
      const wanted = duplicateKeyStringFor([item], this._id);
      const children = wanted ? await this.childrenZibAsync() : [];
      return children.filter((child) => duplicateKeyStringFor(child.key, this._id) === wanted);
    },
    // The search belongs inside the lock: a second call for the same Zib then looks again after
    // the first merge, instead of using a list from before it.
    mergeWithSiblingsWithMatchingKey(options) {
      return withLock(`merge${this._id}`, async () => this.mergeAll(await this.siblingZibsWithMatchingKey(), options));
    },
    conceptsWithMatchingKey() {
      return othersWithSame(this, NORMALIZED_CONCEPT_DUPLICATE_KEY_STRING);
    },
    // The siblings found here only decide the way, and are searched again under the lock.
    // `dontToast` silences just the notice that nothing was found.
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
  // Comes before both the read of the own name and the query, so that neither sees a name from
  // before these jobs ran.
  await flushAllBackgroundJobs("duplicateKeys");
  const text = zib[field];
  const found = text ? await findZibsByField(zib.owner, field, text) : [];
  return found.filter(isTwinOf(zib));
}
