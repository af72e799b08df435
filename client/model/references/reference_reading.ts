/*
 * Follows the links between Zibs in both directions. Forward links are read from the key and value
 * at the time of the call, while backward links come from two caches on the Zib, one for
 * references from keys and one for those from values. Most methods build a list of ids and let the
 * collection find the Zibs; the reactive ones also declare the fields that the ids were read from.
 * The deep backward walks go breadth first and remember what they have met, so circles of
 * references come to an end. The backlink indicator starts from portals instead of texts.
 */
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { PortalType } from "#client/records/stored_codes.ts";
import { LazyCacheFields, ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { FindOptions } from "#client/storage/documents/document_collection.ts";
import { deepGetZibIdsFromRichText } from "../rich_text/plain_text.ts";
import { getZibIdsFromRichText } from "../rich_text/zib_references.ts";
import { dependOnFields, getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/**
 * Links between texts. `zibsBeingReferenced...` are the Zibs that this one's key and value name; `reference...` and
 * `referenced...` are those whose texts name this one.
 */
export interface ReferenceReading {
  /** Those of the key, then those of the value, as often as they are named. */
  zibsBeingReferencedIds(): string[];
  zibsBeingReferencedAsync(): Promise<ZibObject[]>;
  zibsBeingReferencedAsyncReactive(options?: FindOptions): ZibObject[];
  /** Also those that the named ones name. */
  deepZibsBeingReferencedIds(): string[];
  deepZibsBeingReferencedAsync(): Promise<ZibObject[]>;
  deepZibsBeingReferencedAsyncReactive(options?: FindOptions): ZibObject[];

  referencedZibIdsAsync(): Promise<string[]>;
  referencedZibIdsAsyncReactive(): string[];
  referencedZibsAsync(): Promise<ZibObject[]>;
  referenceZibsAsync(): Promise<ZibObject[]>;
  referenceZibsAsyncReactive(options?: FindOptions): ZibObject[];
  /** Also through chains of references. */
  deepReferenceZibsIdsAsync(): Promise<string[]>;
  deepReferenceZibsAsync(): Promise<ZibObject[]>;
  deepReferenceZibsIdsAsyncReactive(): string[];
  /** Only the last step of a chain may come from a value. */
  deepReferenceZibsIdsAsyncReactiveKeysOnly(): string[];
  deepReferenceZibsAsyncReactiveKeysOnly(): ZibObject[];

  /** The documents elsewhere that show the Zib in a portal of their own, with the first such portal in each. */
  documentsInBacklinkIndicatorAsyncReactive(): { zib: ZibObject; portal: ZibObject }[];
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends ReferenceReading {}
}

const { IS_COLLAPSED, KEY, PORTAL_TYPE, TRANSIENT_PORTAL_BUNDLE_ID_IN_SEARCH_PORTAL: TRANSIENT, VALUE } = ZibFieldKeys;
const { KEY_REFERENCES_LAZY_CACHE, VALUE_REFERENCES_LAZY_CACHE } = LazyCacheFields;

defineZibMethods<ReferenceReading>(
  {},
  {
    zibsBeingReferencedIds() {
      // Repeats are kept: a Zib named twice in the key and once in the value appears three times.
      return [...getZibIdsFromRichText(this.key), ...getZibIdsFromRichText(this.value)];
    },
    zibsBeingReferencedAsync() {
      return getZibCollection(this.owner).findManyAsync(this.zibsBeingReferencedIds());
    },
    zibsBeingReferencedAsyncReactive(options) {
      // The collection only receives ids and can't know which texts they came from, so the
      // dependence on both texts is declared here.
      dependOnFields(this, KEY, VALUE);
      return getZibCollection(this.owner).findManyAsyncReactive(this.zibsBeingReferencedIds(), options);
    },
    deepZibsBeingReferencedIds() {
      return [this.key, this.value].flatMap((text) => deepGetZibIdsFromRichText(text, this.owner));
    },
    deepZibsBeingReferencedAsync() {
      return getZibCollection(this.owner).findManyAsync(this.deepZibsBeingReferencedIds());
    },
    deepZibsBeingReferencedAsyncReactive(options) {
      dependOnFields(this, KEY, VALUE);
      return getZibCollection(this.owner).findManyAsyncReactive(this.deepZibsBeingReferencedIds(), options);
    },

    async referencedZibIdsAsync() {
      // The reader below spreads both caches at once, so they have to be loaded before it runs.
      await this.ensureLoadReferencesAsync();
      return this.referencedZibIdsAsyncReactive();
    },
    referencedZibIdsAsyncReactive() {
      dependOnFields(this, KEY_REFERENCES_LAZY_CACHE, VALUE_REFERENCES_LAZY_CACHE);
      // References from keys come first. An id that is in both caches is listed twice.
      return [...this[KEY_REFERENCES_LAZY_CACHE], ...this[VALUE_REFERENCES_LAZY_CACHE]];
    },
    async referencedZibsAsync() {
      return getZibCollection(this.owner).findManyAsync(await this.referencedZibIdsAsync());
    },
    async referenceZibsAsync() {
      // Unlike `referencedZibsAsync`, this asks for each Zib once, even if it names this one in
      // both key and value.
      return getZibCollection(this.owner).findManyAsync([...new Set(await this.referencedZibIdsAsync())]);
    },
    referenceZibsAsyncReactive(options) {
      const ids = [...new Set(this.referencedZibIdsAsyncReactive())];
      return getZibCollection(this.owner).findManyAsyncReactive(ids, options);
    },
    async deepReferenceZibsIdsAsync() {
      // The starting Zib isn't entered here, so a circle lists it as well: if a and b name each
      // other, the walk from a gives b, then a.
      const found = new Set<string>();
      for (const queue: ZibObject[] = [this]; queue.length > 0; ) {
        for (const zib of await queue.shift()!.referenceZibsAsync()) {
          // Without this check a circle of references would fill the queue forever.
          if (found.has(zib._id)) continue;
          found.add(zib._id);
          queue.push(zib);
        }
      }
      return [...found];
    },
    async deepReferenceZibsAsync() {
      return getZibCollection(this.owner).findManyAsync(await this.deepReferenceZibsIdsAsync());
    },
    deepReferenceZibsIdsAsyncReactive() {
      // Key and value references both lead further here, as in the async walk.
      return idsReferringTo(this, (zib) => zib.referencedZibIdsAsyncReactive());
    },
    deepReferenceZibsIdsAsyncReactiveKeysOnly() {
      // The first function gives the steps that the walk continues from, the second those at which
      // it stops.
      return idsReferringTo(
        this,
        (zib) => {
          dependOnFields(zib, KEY_REFERENCES_LAZY_CACHE);
          return zib[KEY_REFERENCES_LAZY_CACHE];
        },
        (zib) => {
          dependOnFields(zib, VALUE_REFERENCES_LAZY_CACHE);
          return zib[VALUE_REFERENCES_LAZY_CACHE];
        },
      );
    },
    deepReferenceZibsAsyncReactiveKeysOnly() {
      return getZibCollection(this.owner).findManyAsyncReactive(this.deepReferenceZibsIdsAsyncReactiveKeysOnly());
    },

    documentsInBacklinkIndicatorAsyncReactive() {
      // Portals that show the parent show this one with it.
      const withParent = new Set(this.parentZib()?.directlyIncludedPortalsIn() ?? []);
      // A map keeps the order of entry, so documents come out in the order in which their first
      // portals were met. Zibs are compared as objects here and in `withParent`, not by their ids.
      const portalsByDocument = new Map<ZibObject, ZibObject>();
      for (const portal of this.directlyIncludedPortalsIn()) {
        // Portals that list what a search finds don't count, nor do those that carry the transient
        // mark.
        const isSearch = portal[PORTAL_TYPE] === PortalType.SEARCH_PORTAL || !!portal[TRANSIENT];
        if (isSearch || withParent.has(portal)) continue;
        // The path can be empty once its last entry is cut off; then there is no document and the
        // portal is passed over.
        const path = portal.getAncestorsAsyncReactive().slice(0, -1);
        const isShownAlone = (zib: ZibObject) => zib.hasPowerup(BuiltInPowerupCode.Document) || !!zib[IS_COLLAPSED];
        // The last document or collapsed Zib on the path wins. If there is neither, the first
        // entry stands in.
        const document = path.findLast(isShownAlone) ?? path[0];
        // Later portals in the same document don't replace the first.
        if (document && !portalsByDocument.has(document)) portalsByDocument.set(document, portal);
      }
      return [...portalsByDocument].map(([zib, portal]) => ({ zib, portal }));
    },
  },
);

/** Breadth first. What `lastSteps` gives is listed but leads no further. */
function idsReferringTo(
  zib: ZibObject,
  steps: (zib: ZibObject) => string[],
  lastSteps: (zib: ZibObject) => string[] = () => [],
): string[] {
  // `found` is the result, `visited` what the walk has already gone on from. They are kept apart
  // because an id first met as a last step may later be reached by a normal step, and then it
  // still has to lead further.
  const found = new Set<string>();
  const visited = new Set<string>();
  const queue = [zib];
  while (queue.length > 0) {
    const next = queue.shift()!;
    const ids = steps(next);
    // In the test b is named by a's key and a by c's value. From b the walk finds a and goes on;
    // from a it finds c only as a last step. So d, whose key names c, is never reached and the
    // result is a, c.
    for (const id of [...ids, ...lastSteps(next)]) found.add(id);
    const unvisited = ids.filter((id) => !visited.has(id));
    // Marked before they are queued, so a later step that meets the same id doesn't queue it
    // again.
    for (const id of unvisited) visited.add(id);
    // Only `_id` is asked for, since the step functions themselves declare the cache fields that
    // they read.
    queue.push(...getZibCollection(zib.owner).findManyAsyncReactive(unvisited, { fields: { _id: 1 } }));
  }
  return [...found];
}
