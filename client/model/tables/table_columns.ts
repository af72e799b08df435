/*
 * Gives note objects the methods by which a table keeps the names, the order and the hiding of its
 * columns. The order maps column ids to string keys and is stored on the table or on its tag; a
 * flat list without filters looks at its tag first. Reading goes through orderStoredOn and writing
 * through storeOrder, which also clears the keys of columns left out. Hidden columns are a
 * separate list, kept as references in a property of the search portal powerup.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { FieldType, HideColumn } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { keysBetween } from "../order_keys.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { fieldPath } from "../zib/field_path.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/**
 * A column with HIDE_IF_EMPTY shows as soon as one row holds something for it, so an entry here
 * does not by itself mean that the column is out of sight.
 */
export interface HiddenColumn {
  zibId: string;
  type: HideColumn;
}

type ColumnOrder = Record<string, { f: string }>;

/**
 * A table lists the instances of a tag. Its columns are the tag itself, which holds the names of the rows, and the tag's
 * properties.
 */
export interface TableColumns {
  /** Called on a column. */
  getColumnDisplayName(): RichText;

  /** Order keys by the ids of columns. All tables of a tag that show everything share one order. */
  getTableColumnOrder(): ColumnOrder;
  setSearchPortalColumnOrder(order: ColumnOrder): Promise<void>;
  /** Columns that are not named have no place of their own any more. */
  setColumnOrderInTable(columns: readonly ZibObject[]): Promise<void>;

  getTableHiddenColumns(): HiddenColumn[];
  updateHiddenColumns(columns: readonly HiddenColumn[]): Promise<void>;
  /** The column with the names of the rows. */
  setShowHeaderColumn(isShown: boolean): Promise<void>;
}

/**
 * Only the type is widened here. The bodies come from the defineZibMethods call below, so a new
 * method needs its place in both.
 */
declare module "../zib/zib_object.ts" {
  interface ZibObject extends TableColumns {}
}

const { FIELD_TYPE, SIMPLE_TABLE_SHOW_HEADER_COLUMN, TABLE_COLUMN_ORDER } = ZibFieldKeys;
const { SearchPortal, UsedAsTag } = BuiltInPowerupCode;
const { HiddenColumns } = PowerupSlotCodes.SearchPortal;
const named = (text: string): RichText => [translate(text, undefined, "8d699ae6")];

defineZibMethods<TableColumns>(
  {
    write: ["setSearchPortalColumnOrder", "setColumnOrderInTable", "updateHiddenColumns", "setShowHeaderColumn"],
  },
  {
    // The definition type is asked for before the key, so a key on such a column is ignored.
    getColumnDisplayName() {
      if (this.getIsSlot()) {
        if (this[FIELD_TYPE] === FieldType.DEFINITION) return named("Definition");
        return RichTextStore.empty(this.key) ? named("Untitled Property") : this.key!;
      }
      const name = this.getPowerupPropertyAsRichText(UsedAsTag, PowerupSlotCodes.UsedAsTag.PrimaryColumnName);
      return RichTextStore.empty(name) ? named("Name") : [...name!, translate(" (Name)")];
    },

    // The two orders are not merged: one key on the first note is enough to hide all those on the
    // second.
    getTableColumnOrder() {
      const tag = this.getTagForSearchPortal()?.refind();
      const [first, second] = this.isFlatListWithNoFilters() ? [tag, this] : [this, tag];
      return orderStoredOn(first) ?? orderStoredOn(second) ?? {};
    },
    async setSearchPortalColumnOrder(order) {
      const tag = this.isFlatListWithNoFilters() ? await this.getTagForSearchPortalAsync() : undefined;
      await storeOrder(tag ?? this, order);
    },
    setColumnOrderInTable(columns) {
      const keys = keysBetween(null, null, columns.length);
      return storeOrder(this, Object.fromEntries(columns.map(({ _id }, i) => [_id, { f: keys[i]! }])));
    },

    getTableHiddenColumns() {
      const value = this.getPowerupPropertyAsRichText(SearchPortal, HiddenColumns) ?? [];
      const references = value.filter(RichTextStore.isRichTextZibReferenceItem);
      return references.flatMap(({ _id, _hct }) => (_hct ? { zibId: _id, type: _hct as HideColumn } : []));
    },
    // Replaces the whole list, so entries that should stay have to be passed again.
    updateHiddenColumns(columns) {
      const references = columns.map(({ zibId, type }) => ({ i: RichTextElementKind.ZIB, _id: zibId, _hct: type }));
      return this.setPowerupProperty(SearchPortal, HiddenColumns, references);
    },
    async setShowHeaderColumn(isShown) {
      await this.update({ [SIMPLE_TABLE_SHOW_HEADER_COLUMN]: isShown });
      const tag = await this.getTagForSearchPortalAsync();
      // The tag stands for the column of names. Without one there is no entry to change, and only
      // the flag above is stored.
      if (!tag) return;
      const others = this.getTableHiddenColumns().filter(({ zibId }) => zibId !== tag._id);
      await this.updateHiddenColumns(isShown ? others : [{ zibId: tag._id, type: HideColumn.HIDE }]);
    },
  },
);

/**
 * Answers undefined rather than an empty map when no entry has a key, because only then does
 * getTableColumnOrder go on to the other note.
 */
function orderStoredOn(zib: ZibObject | undefined): ColumnOrder | undefined {
  const entries = Object.entries(zib?.[TABLE_COLUMN_ORDER] ?? {}).filter(([, entry]) => entry?.f);
  return entries.length > 0 ? Object.fromEntries(entries.map(([id, { f }]) => [id, { f }])) : undefined;
}

/**
 * With a and b stored and an order that names only b, both paths are written: b gets its key and a
 * gets undefined, which orderStoredOn skips when reading.
 */
function storeOrder(zib: ZibObject, order: ColumnOrder): Promise<void> {
  const columnIds = new Set([...Object.keys(zib[TABLE_COLUMN_ORDER] ?? {}), ...Object.keys(order)]);
  return zib.update(
    Object.fromEntries([...columnIds].map((id) => [fieldPath(TABLE_COLUMN_ORDER, id, "f"), order[id]?.f])),
  );
}
