import { SearchPortalViewType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { isSearchPortal } from "./where_shown.ts";

/** How far to follow portals. By default one shows what is in view in it, and portals inside it are not opened. */
export interface ThroughPortalsOptions {
  /** A Zib that is stopped at is listed, what is below it is not. */
  shouldStop?(zib: ZibObject): boolean;
  ignoreSearchPortals?: boolean;
  /** Everything below the items of the first portal on each way, whether in view or not. */
  recurseAllDescendantsInPortals?: boolean;
  /** The same for tables that are open in the document `mainDocId`. */
  recurseTable?: boolean;
  mainDocId?: string;
  /** What is in view in portals inside portals. */
  recurseNestedPortals?: boolean;
}

/** What a reader finds below a Zib, also where portals show what lives elsewhere. In order, and each subtree once. */
export interface DescendantsThroughPortals {
  allDescendantIdsAndZibInDescendantPortals(visited?: Set<string>, skipSearchPortals?: boolean): string[];
  allDescendantIdsAndZibInDescendantPortalsAsync(
    visited?: Set<string>,
    options?: ThroughPortalsOptions,
  ): Promise<string[]>;
  allDescendantsAndZibInDescendantPortals(): ZibObject[];
  allDescendantsAndZibInDescendantPortalsAsync(options?: ThroughPortalsOptions): Promise<ZibObject[]>;

  /** Everything on screen below the Zib. */
  zibsVisibleInPortal(): Promise<ZibObject[]>;
  /** The same with what the portals among it show. */
  descendantsInViewRecursePortals(): Promise<string[]>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends DescendantsThroughPortals {}
}

const { VIEW_TYPE } = ZibFieldKeys;

defineZibMethods<DescendantsThroughPortals>(
  {},
  {
    allDescendantIdsAndZibInDescendantPortals(visited = new Set(), skipSearchPortals = false) {
      if (visited.has(this._id)) return [];
      visited.add(this._id);
      const below = (zib: ZibObject) => zib.allDescendantIdsAndZibInDescendantPortals(visited, skipSearchPortals);
      if (!this.isPortal()) return this.childrenZibLazy().flatMap((zib) => [zib._id, ...below(zib)]);
      if (skipSearchPortals && isSearchPortal(this)) return [];
      return this.descendantsInViewSorted().flatMap((zib) => [zib._id, ...(zib.isPortal() ? below(zib) : [])]);
    },

    async allDescendantIdsAndZibInDescendantPortalsAsync(visited = new Set(), options = {}) {
      if (visited.has(this._id)) return [];
      visited.add(this._id);
      if (options.shouldStop?.(this)) return [];
      const walk = async (
        zibs: readonly ZibObject[],
        next: ThroughPortalsOptions,
        isOpened = (_: ZibObject) => true,
      ) => {
        const below = await Promise.all(
          zibs.map((zib) => (isOpened(zib) ? zib.allDescendantIdsAndZibInDescendantPortalsAsync(visited, next) : [])),
        );
        return zibs.flatMap((zib, i) => [zib._id, ...below[i]!]);
      };
      if (!this.isPortal()) return walk(await this.childrenZibAsync(), options);
      if (options.ignoreSearchPortals && isSearchPortal(this)) return [];
      if (options.recurseAllDescendantsInPortals || (options.recurseTable && isOpenTable(this, options.mainDocId))) {
        return walk(await this.directlyIncludedZibSortedAsync(), {});
      }
      const opensPortals = !!options.recurseNestedPortals;
      const inView = await this.descendantsInViewSortedAsync();
      return walk(inView, { recurseNestedPortals: true }, (zib) => opensPortals && zib.isPortal());
    },

    allDescendantsAndZibInDescendantPortals() {
      return getZibCollection(this.owner).findMany(this.allDescendantIdsAndZibInDescendantPortals());
    },
    async allDescendantsAndZibInDescendantPortalsAsync(options) {
      const ids = await this.allDescendantIdsAndZibInDescendantPortalsAsync(new Set(), options);
      return getZibCollection(this.owner).findManyAsync(ids);
    },

    zibsVisibleInPortal() {
      return this.descendantsInViewSortedAsync();
    },
    async descendantsInViewRecursePortals() {
      const inView = await this.descendantsInViewSortedAsync();
      const shown = await Promise.all(
        inView.map((zib) => (zib.isPortal() ? zib.descendantZibIdsInViewSortedAsync() : [])),
      );
      return inView.flatMap((zib, i) => [zib._id, ...shown[i]!]);
    },
  },
);

function isOpenTable(zib: ZibObject, documentId = zib._id): boolean {
  return zib[VIEW_TYPE] === SearchPortalViewType.TABLE && !zib.portalContext(documentId).getIsCollapsed();
}
