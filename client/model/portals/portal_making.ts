import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { PortalHiddenState, PortalType, SearchPortalOrder, ZibType } from "#client/records/stored_codes.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { copySubtree, fieldsOfCopy } from "../moves/duplication.ts";
import { outlineViews } from "../needs.ts";
import { FIRST_ORDER_KEY } from "../order_keys.ts";
import { fieldPath } from "../zib/field_path.ts";
import { createChildZib } from "../zib/new_zib.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

interface ShowOptions {
  /** Below the anchor instead of beside it. */
  addAsChildOfSourceId?: boolean;
  /** Use the last line of the document if it is a portal. */
  tryPutAtLastPortalInDoc?: boolean;
  forceInsertPosition?: number;
  /** A portal also where the Zib could be shown as a line of the document. */
  forceAddPortal?: boolean;
}

/** Making portals, and showing Zibs in outlines where they are not at home. */
export interface PortalMaking {
  /**
   * Called on the root of an outline: shows the Zib there, in its own place if it has one, else in a portal beside the
   * anchor. Answers the outline in which it is to be seen: this one, or the portal.
   */
  makeVisibleInDocumentOrCreatePortal(
    anchorId: string | undefined,
    zib: ZibObject | undefined,
    offset?: number,
    options?: ShowOptions,
  ): Promise<ZibObject | undefined>;
  /** Puts a portal to this Zib directly behind it. Nothing for a top-level Zib, which has no place among lines. */
  replaceInPlaceWithPortal(): Promise<ZibObject | undefined>;
  changePortalType(portalType: PortalType): Promise<void>;
  /** Called on a portal: shows what the other one shows, in the same way. A simple table gets rows and columns of its own. */
  copyOtherPortal(other: ZibObject, options?: { cloneSimpleTable?: boolean }): Promise<void>;
  copyViewFromOtherPortal(other: ZibObject): Promise<void>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends PortalMaking {}
}

const {
  COLLAPSED_PORTAL,
  EMBEDDED_SEARCH_ID,
  PORTAL_DIRECTLY_INCLUDED_ZIB,
  PORTAL_EXPANDED_ZIB,
  PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE,
  PORTAL_TYPE,
  SEARCH_PORTAL_ORDER,
  TABLE_COLUMN_ORDER,
  TABLE_WIDTH,
  TYPE,
  VIEW_TYPE,
} = ZibFieldKeys;

/** How a search portal shows its results. */
const viewFields = (
  [
    "PORTAL_TYPE",
    "VIEW_TYPE",
    "SIMPLE_TABLE",
    "SIMPLE_TABLE_SHOW_HEADER_ROW",
    "SIMPLE_TABLE_SHOW_HEADER_COLUMN",
    "SIMPLE_TABLE_CELL_TEXT_ALIGNMENT",
    "SIMPLE_TABLE_COL_TEXT_ALIGNMENT",
    "SIMPLE_TABLE_ROW_TEXT_ALIGNMENT",
    "SIMPLE_TABLE_COL_TEXT_COLOR",
    "SIMPLE_TABLE_ROW_TEXT_COLOR",
    "SIMPLE_TABLE_COL_CELL_FILL_COLOR",
    "SIMPLE_TABLE_COL_TEXT_FORMATTING",
    "SIMPLE_TABLE_ROW_CELL_FILL_COLOR",
    "SIMPLE_TABLE_COL_HIGHLIGHT_COLOR",
    "SIMPLE_TABLE_ROW_HIGHLIGHT_COLOR",
    "SIMPLE_TABLE_ROW_TEXT_FORMATTING",
    "VIEW_QUERY_TYPE",
    "TABLE_SORT",
    "DEPRECATED_TABLE_SHOW_VERTICAL_LINES",
    "DEPRECATED_TABLE_HIDE_CONFIGURATION",
    "HIDDEN_COLUMNS",
    "TABLE_CELL_HEIGHT",
    "SEARCH_PORTAL_ORDER",
    "IS_COLLAPSED",
  ] as const
).map((name) => ZibFieldKeys[name]);

defineZibMethods<PortalMaking>(
  {
    write: [
      "makeVisibleInDocumentOrCreatePortal",
      "replaceInPlaceWithPortal",
      "changePortalType",
      "copyOtherPortal",
      "copyViewFromOtherPortal",
    ],
  },
  {
    async makeVisibleInDocumentOrCreatePortal(anchorId, zib, offset = 1, options = {}) {
      if (!zib) return undefined;
      const anchor = await getZibCollection(this.owner).findOneAsync(anchorId);
      await anchor?.parentZibAsync();
      const beside = anchor ? (anchor.portalContext(this._id).positionAmongstSiblings() ?? 0) + offset : 0;
      const position = options.forceInsertPosition ?? beside;
      const listsItems = this.type === ZibType.PORTAL || !!outlineViews().filteredView(this._id);
      if (!options.forceAddPortal && listsItems) {
        await zib.addToPortal(this._id, { position });
        await zib.addEmptyNeighboringSiblingsToPortal(this);
        return this;
      }
      if (!options.forceAddPortal && (await zib.isDescendantOfAsync(this))) {
        await openWayTo(zib, this);
        return this;
      }
      const last = options.tryPutAtLastPortalInDoc ? (await this.childrenZibAsync()).at(-1) : undefined;
      if (last?.type === ZibType.PORTAL) {
        await zib.addToPortal(last._id, { position: Number.POSITIVE_INFINITY, placeAmongItems: true });
        return last;
      }
      if (anchor && options.addAsChildOfSourceId) return createPortal(anchor, zib, 0);
      // Where a portal shows it, the anchor has another place than at home.
      const atHome = anchor ? (anchor.positionAmongSiblings() ?? 0) + offset : 0;
      const parent = (await anchor?.parentZibAsync()) ?? this;
      return createPortal(parent, zib, options.forceInsertPosition ?? atHome);
    },

    async replaceInPlaceWithPortal() {
      const parent = await this.parentZibAsync();
      return parent && createPortal(parent, this, (this.positionAmongSiblings() ?? 0) + 1);
    },

    async changePortalType(portalType) {
      if (!this.isPortal()) throw new Error("Must be a portal");
      const order = this[SEARCH_PORTAL_ORDER];
      const isSorted =
        this[PORTAL_TYPE] === PortalType.SEARCH_PORTAL && !!order && order !== SearchPortalOrder.UNSORTED;
      await this.update({
        ...(isSorted && { [SEARCH_PORTAL_ORDER]: SearchPortalOrder.UNSORTED }),
        [PORTAL_TYPE]: portalType,
        [COLLAPSED_PORTAL]: false,
        [EMBEDDED_SEARCH_ID]: undefined,
      });
      // Its results stood in groups until now.
      if (isSorted) await this.runSearchPortalQuery({ forceRun: true });
    },

    async copyOtherPortal(other, { cloneSimpleTable = true } = {}) {
      if (!this.isPortal() || !other.isPortal()) return;
      if (cloneSimpleTable && other[ZibFieldKeys.SIMPLE_TABLE] && other.isTableView()) {
        return this.update(fieldsOfCopy(other, await copySubtree(other, this)));
      }
      await this.update({
        ...entriesOf(other, PORTAL_DIRECTLY_INCLUDED_ZIB, "d"),
        ...entriesOf(other, PORTAL_EXPANDED_ZIB, "e"),
        ...entriesOf(other, PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE, "h"),
      });
      await this.copyViewFromOtherPortal(other);
    },
    async copyViewFromOtherPortal(other) {
      const hasView = other[PORTAL_TYPE] === PortalType.SEARCH_PORTAL && !!other[VIEW_TYPE];
      if (!this.isPortal() || !other.isPortal() || !hasView) return;
      await this.update({
        ...entriesOf(other, TABLE_WIDTH, "w"),
        ...entriesOf(other, TABLE_COLUMN_ORDER, "f"),
        ...Object.fromEntries(viewFields.map((field) => [field, other[field] ?? undefined])),
      });
      const { Filter, Query } = PowerupSlotCodes.SearchPortal;
      for (const slot of [Filter, Query]) {
        const stored = other.getPowerupPropertyAsRichText(BuiltInPowerupCode.SearchPortal, slot);
        // The query of an embedded search follows from where it stands.
        const implied = slot === Query ? other.getSearchPortalQuery(undefined, { dontIncludeFilter: true }).query : [];
        const value = stored ?? implied;
        if (value.length > 0) await this.setPowerupProperty(BuiltInPowerupCode.SearchPortal, slot, value);
      }
    },
  },
);

function createPortal(parent: ZibObject, shown: ZibObject, position: number): Promise<ZibObject> {
  const fields: Partial<ZibDocument> = {
    [TYPE]: ZibType.PORTAL,
    [PORTAL_TYPE]: PortalType.PORTAL,
    [PORTAL_DIRECTLY_INCLUDED_ZIB]: { [shown._id]: { d: FIRST_ORDER_KEY } },
  };
  return createChildZib(parent, fields, position);
}

async function openWayTo(zib: ZibObject, root: ZibObject): Promise<void> {
  const path = await zib.getAncestorsAsync();
  const below = path.slice(path.indexOf(root) + 1);
  for (const each of below) {
    const view = each.portalContext(root._id);
    const isHidden = view.getHiddenExplicitlyIncludedState() === PortalHiddenState.HIDDEN;
    if (isHidden) await view.setHiddenExplicitlyIncludedState(PortalHiddenState.NONE);
    if (each !== zib && view.getIsCollapsed()) await view.setIsCollapsed(false);
  }
}

function entriesOf(zib: ZibObject, field: Parameters<typeof fieldPath>[0], name: string): ChangeSet {
  const entries = Object.entries((zib as Record<string, any>)[field] ?? {}) as [string, any][];
  return Object.fromEntries(entries.map(([id, entry]) => [fieldPath(field, id, name), entry?.[name]]));
}
