import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { GenerateCards } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { toasts } from "../needs.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/** A table can be a card as a whole, or its cells can be cards. */
export interface TableCards {
  /** The tag of a table that was made in a document, for that document. */
  isSimpleTableTag(): boolean;
  /** Called on a tag: whether it stands directly in a table of its instances. */
  isTagStoredInTable(): boolean;
  /** The table in which the tag itself stands. Others only show the same rows. */
  isPrimaryTable(): boolean;
  /** Whether the table as a whole can be a card. */
  canEnableTableTestShowEntireTable(): boolean;
  /**
   * Called on a table. The first column with cards decides that its cards show the whole table, as far as that can be: then
   * the other rows are there to compare.
   */
  setCardsOfTableColumn(column: ZibObject, cards: GenerateCards | undefined): Promise<void>;
  setTableTestShowEntireTable(mode: "none" | "show_entire_table" | "test_cells"): Promise<void>;
  /** Called on a tag, a column or a cell. */
  getAssociatedTableForTableCell(): Promise<ZibObject | undefined>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends TableCards {}
}

const { GENERATE_CARDS_FOR_COLUMN, TABLE_TEST_INDIVIDUAL_CELLS } = ZibFieldKeys;
const { CardCluster, UsedAsTag } = BuiltInPowerupCode;

defineZibMethods<TableCards>(
  { write: ["setCardsOfTableColumn", "setTableTestShowEntireTable"] },
  {
    isSimpleTableTag() {
      return this.getPowerupPropertyBoolean(UsedAsTag, PowerupSlotCodes.UsedAsTag.IsSimpleTableTag);
    },
    isTagStoredInTable() {
      const parent = this.parentZib();
      return !!parent?.isTableView() && parent.getTagForSearchPortal()?._id === this._id;
    },
    isPrimaryTable() {
      return this.isTableView() && !!this.getTagForSearchPortal()?.isGrandChildOf(this);
    },
    canEnableTableTestShowEntireTable() {
      return this.isPrimaryTable();
    },
    async setCardsOfTableColumn(column, cards) {
      const tag = await this.getTagForSearchPortalAsync();
      await Promise.all([this, tag].map((zib) => zib?.getAncestorsAsync()));
      if (cards && !this[TABLE_TEST_INDIVIDUAL_CELLS] && !clusterAround(this)) {
        if (this.canEnableTableTestShowEntireTable()) await this.addPowerupByCode(CardCluster);
        else await this.update({ [TABLE_TEST_INDIVIDUAL_CELLS]: true });
      }
      await column.setColumnGenerateCardsDirection(cards);
    },
    async setTableTestShowEntireTable(mode) {
      const tag = await this.getTagForSearchPortalAsync();
      await tag?.getAncestorsAsync();
      const isWhole = mode === "show_entire_table";
      if (isWhole && !this.canEnableTableTestShowEntireTable()) {
        const text = 'This is not the primary table for this tag, so "Show Entire Table" cannot be enabled';
        toasts().error(translate(text));
        return;
      }
      await (isWhole ? this.addPowerupByCode(CardCluster) : this.removePowerupByCode(CardCluster));
      await this.update({ [TABLE_TEST_INDIVIDUAL_CELLS]: mode === "test_cells" });
      if (mode === "none") await clusterAround(this)?.removePowerupByCode(CardCluster);

      const columns = (await tag?.slotsOfThisTagAsync()) ?? [];
      const generating = columns.filter((column) => column[GENERATE_CARDS_FOR_COLUMN]);
      if (mode === "none") for (const column of generating) await column.setColumnGenerateCardsDirection(undefined);
      else if (generating.length === 0) {
        for (const column of columns) await column.setColumnGenerateCardsDirection(GenerateCards.FORWARD);
      }
    },
    async getAssociatedTableForTableCell() {
      const column = this.getIsSlot() ? this : await this.getSlotThisRepresentsAsync();
      await column?.getAncestorsAsync();
      const tag = this.hasPowerup(UsedAsTag) ? this : column?.getTagForSlot();
      const table = await tag?.firstAncestorMatchingPredicateAsync(
        async (zib) => zib.isTableView() && (await zib.getTagForSearchPortalAsync())?._id === tag._id,
      );
      return table ?? undefined;
    },
  },
);

const clusterAround = (table: ZibObject) => table.firstAncestorMatchingPredicate((zib) => zib.hasPowerup(CardCluster));
