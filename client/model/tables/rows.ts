/*
 * Gives every zib the methods that treat a table's rows and cells: turning rows into documents,
 * dating a row by its latest write, and listing what a card for the whole table shows. The time is
 * worked out synchronously, so its async form first loads the cells, their properties and their
 * lines, then calls the other. The walk for the card goes depth first and shares one `seen` set
 * among all its calls.
 */
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { LastUpdatedTimeFields } from "#client/records/document_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { murmurHash3 } from "#client/runtime/values/murmur_hash.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { JobCategory } from "#client/storage/jobs/job_categories.ts";
import { runJob } from "#client/storage/jobs/run_job.ts";
import { toDayText } from "../todos/calendar_days.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/** The rows of a table are the instances of its tag. A cell is the row's value of a property. */
export interface TableRows {
  /**
   * Called on a table. It reaches every instance of the tag that is no portal, whether or not this
   * table lists it; without a tag only the flag is written.
   */
  tableSetTurnEveryRowIntoADocument(areDocuments: boolean): Promise<void>;
  /** Called on a row: when it, one of its cells or a line in one was written last. */
  getTableRowLastUpdatedTime(): number | undefined;
  getTableRowLastUpdatedTimeAsync(): Promise<number | undefined>;
  /** Called on a cell: whether it holds lines of its own. */
  isCellInListMode(): boolean;
  /** What a card that tests the whole table shows, in order. The rows are shuffled anew each day. */
  allDescendantsAsyncForTableCluster(table: ZibObject, seen?: Set<string>): Promise<ZibObject[]>;
}

/**
 * Merged into the class's type, so that callers see these methods; the bodies come from
 * `defineZibMethods` below.
 */
declare module "../zib/zib_object.ts" {
  interface ZibObject extends TableRows {}
}

const { CREATED_AT, TABLE_TURN_EVERY_ROW_INTO_A_DOCUMENT } = ZibFieldKeys;
const { KEY_LAST_UPDATED_TIME, VALUE_LAST_UPDATED_TIME } = LastUpdatedTimeFields;
const { Document } = BuiltInPowerupCode;

defineZibMethods<TableRows>(
  { write: ["tableSetTurnEveryRowIntoADocument"] },
  {
    async tableSetTurnEveryRowIntoADocument(areDocuments) {
      const instances = (await (await this.getTagForSearchPortalAsync())?.typeChildrenZibAsync()) ?? [];
      const rows = instances.filter((zib) => !zib.isPortal());
      await this.update({ [TABLE_TURN_EVERY_ROW_INTO_A_DOCUMENT]: areDocuments });
      await Promise.all(
        rows.map((row) => (areDocuments ? row.addPowerupByCode(Document) : row.removePowerupByCode(Document))),
      );
    },
    getTableRowLastUpdatedTime() {
      // A child that stands for no property is no cell, and its time doesn't count.
      const cells = this.childrenZibLazy().filter((child) => child.getSlotThisRepresentsId());
      const lines = cells.flatMap((cell) => (cell.isCellInListMode() ? cell.childrenZibLazy() : []));
      return latestTimeOf([this, ...cells, ...lines]);
    },
    async getTableRowLastUpdatedTimeAsync() {
      const children = await this.childrenZibAsync();
      // Both results are dropped: the calls only load what the synchronous reading asks of each
      // child.
      await Promise.all(children.map((child) => child.getSlotThisRepresentsAsync()));
      await Promise.all(children.map((child) => child.childrenZibAsync()));
      return this.getTableRowLastUpdatedTime();
    },
    isCellInListMode() {
      return this.numOfNonPowerupPropertyAndNonEmbeddedSearchAndNonDrawingItemsChildren() > 0;
    },

    async allDescendantsAsyncForTableCluster(table, seen = new Set()) {
      if (seen.has(this._id) || this.portalContext(table._id).getIsCollapsed()) return [];
      // Marked before the first wait, so that branches running side by side can't both go below
      // the same zib. One that is met again, or is collapsed in this table, is still listed by its
      // parent, but nothing below it.
      seen.add(this._id);
      return runJob(JobCategory.READING, `allDescendantsAsyncForTableCluster.${this._id}`, async () => {
        const withBelow = async (zibs: readonly ZibObject[]) => {
          const below = await Promise.all(zibs.map((zib) => zib.allDescendantsAsyncForTableCluster(table, seen)));
          // Each zib stands right before what lies below it: [a, b] with a1 below a gives [a, a1,
          // b].
          return zibs.flatMap((zib, i) => [zib, ...below[i]!]);
        };
        // A table inside the table is walked by its own rows and columns, while collapsing is
        // still looked up for the outer `table`.
        if (!this.isTableView()) return withBelow(await this.childrenZibAsync());
        const rows = await rowsInOrderOfToday(this);
        const cells = await Promise.all(rows.map(async (row) => withBelow(await cellsInOrder(row, this))));
        return rows.flatMap((row, i) => [row, ...cells[i]!]);
      });
    },
  },
);

function latestTimeOf(zibs: readonly ZibObject[]): number | undefined {
  const fields = [CREATED_AT, KEY_LAST_UPDATED_TIME, VALUE_LAST_UPDATED_TIME] as const;
  // A missing time becomes an empty array, which `flatMap` drops: 5, undefined and 9 leave 5 and
  // 9, so the answer is 9.
  const times = zibs.flatMap((zib) => fields.flatMap((field) => (zib as Record<string, any>)[field] || []));
  // `Math.max` of nothing would be -Infinity.
  return times.length > 0 ? Math.max(...times) : undefined;
}

async function cellsInOrder(row: ZibObject, table: ZibObject): Promise<ZibObject[]> {
  const order = table.getTableColumnOrder();
  const children = await row.childrenZibAsync();
  const slots = await Promise.all(children.map((child) => child.getSlotThisRepresentsAsync()));
  // "~" sorts after letters and digits, so a column without a key comes last: "a1", none, "a0" end
  // as "a0", "a1", none.
  const cells = children.flatMap((cell, i) => (slots[i] ? { cell, key: order[slots[i]._id]?.f ?? "~" } : []));
  return cells.sort((a, b) => (a.key < b.key ? -1 : a.key > b.key ? 1 : 0)).map(({ cell }) => cell);
}

/** In which a table is practised: anew each day, and the same on every device. */
export async function rowsInOrderOfToday(table: ZibObject): Promise<ZibObject[]> {
  const rows = await table.directlyIncludedZibSortedAsync();
  const today = toDayText(new Date(currentTimeMs()));
  // The key depends on the day and the row's own id alone, so a row added or removed doesn't
  // reorder the others that day.
  const keyed = rows.map((row) => ({ row, key: murmurHash3(today + row._id) }));
  return keyed.sort((a, b) => a.key - b.key).map(({ row }) => row);
}
