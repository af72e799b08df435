/*
 * Tells how a search portal presents its results and how many it may hold, and switches a Zib to a
 * given view. The answers come from the stored view type, order, filter and sorting of the Zib.
 * Row and limit checks build on isTableView, and setViewType writes the fields that these methods
 * read.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import {
  EmbeddedSearchKind,
  PortalType,
  SearchPortalOrder,
  SearchPortalQueryType,
  SearchPortalViewType,
  ZibType,
} from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { dependOnFields } from "../zib/zib_lookup.ts";
import { defineZibMethods } from "../zib/zib_object.ts";

/** How a search portal shows what it finds: as a table, as a list, or in portals by document, date or property. */
export interface SearchPortalViews {
  isTableView(): boolean;
  isListView(): boolean;
  isRowInTableView(): boolean;
  isFlatListWithNoFilters(): boolean;
  isFlatListWithNoFiltersAndNoSearch(): boolean;
  /** The list that a tag shows of its own instances. */
  isTagListSearchPortal(): boolean;
  canHaveTransientPortalChildren(): boolean;
  canShowInSearchPortal(): boolean;
  getMaxSearchPortalResults(): number;
  getViewName(): string;
  /** Makes any Zib a search portal. */
  setViewType(viewType: SearchPortalViewType): Promise<void>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends SearchPortalViews {}
}

const { DOCUMENT, CREATION_DATE, FLAT_LIST, SLOT, UNSORTED } = SearchPortalOrder;
const { LIST, TABLE } = SearchPortalViewType;
const { EMBEDDED_SEARCH_ID, PORTAL_TYPE, SEARCH_PORTAL_ORDER, TABLE_SORT, TYPE, VIEW_QUERY_TYPE, VIEW_TYPE } =
  ZibFieldKeys;
/**
 * Typed as unknown so that `includes` accepts whatever the order field holds, also undefined.
 */
const groupedOrders: unknown[] = [DOCUMENT, CREATION_DATE, SLOT];

defineZibMethods<SearchPortalViews>(
  { write: ["setViewType"] },
  {
    isTableView() {
      dependOnFields(this, VIEW_TYPE);
      return this[VIEW_TYPE] === TABLE;
    },
    isListView() {
      dependOnFields(this, VIEW_TYPE);
      return this[VIEW_TYPE] === LIST;
    },
    isRowInTableView() {
      // The first ancestor that is a table supplies the context in which the row is judged.
      // Without such an ancestor the answer is false.
      const table = this.firstAncestorMatchingPredicate((zib) => zib.isTableView());
      return !!table && this.portalContext(table._id).isRowInTableOrFlatList();
    },
    isFlatListWithNoFilters() {
      const { Filter } = PowerupSlotCodes.SearchPortal;
      const filter = this.getPowerupPropertyAsRichText(BuiltInPowerupCode.SearchPortal, Filter);
      // An empty list would count as a filter here. That fits setSearchFilter, which stores
      // undefined when it is given an empty one.
      return this[SEARCH_PORTAL_ORDER] === FLAT_LIST && !filter;
    },
    isFlatListWithNoFiltersAndNoSearch() {
      // A missing list of sortings and an empty one both count as none.
      return this.isFlatListWithNoFilters() && !this[TABLE_SORT]?.length;
    },
    isTagListSearchPortal() {
      return this[EMBEDDED_SEARCH_ID] === EmbeddedSearchKind.TYPE_CHILD && this.isTagList();
    },
    canHaveTransientPortalChildren() {
      return groupedOrders.includes(this[SEARCH_PORTAL_ORDER]);
    },
    canShowInSearchPortal() {
      return !this.isPortal();
    },
    getMaxSearchPortalResults() {
      const order = this[SEARCH_PORTAL_ORDER];
      // A portal ordered by CREATION_DATE gets 1000 as a list but 3000 as a table. A flat list, or
      // a portal with no order, gets 3000 in either view.
      return order && order !== FLAT_LIST && !this.isTableView() ? 1000 : 3000;
    },
    getViewName() {
      // A view type that is neither table nor list, or none, is named "Portal".
      const name = this.isTableView() ? "Table" : this.isListView() ? "List" : "Portal";
      return translate(name, undefined, "8d699ae6");
    },
    setViewType(viewType) {
      // One update sets type, view and order together, so that no half-made search portal is
      // stored in between. With a view type the order becomes FLAT_LIST, which also lifts the
      // limit to 3000.
      return this.update({
        [TYPE]: ZibType.PORTAL,
        [PORTAL_TYPE]: PortalType.SEARCH_PORTAL,
        [VIEW_TYPE]: viewType,
        [VIEW_QUERY_TYPE]: SearchPortalQueryType.SINGLE_TAG,
        [SEARCH_PORTAL_ORDER]: viewType ? FLAT_LIST : UNSORTED,
      });
    },
  },
);
