/*
 * Fills the bar above a table and keeps it in line with the notes of its block. The constructor
 * makes all elements once and connects their clicks, while the code of each menu is imported only
 * when it is asked for. `draw` follows a change of the table and ends in `showSelection`, which
 * swaps the title for the row actions and can also be called alone. The chips come a moment later
 * than the rest, as their code is imported too.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { doInTurn, holdingKeys } from "#client/ui/focus/held_keys.ts";
import { FilterIcon, PlusIcon, SidebarMoreIcon, SortIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import type { TableBlock } from "../table_block.ts";
import { make } from "./cell_drawing.ts";
import { iconElement } from "./icon_element.ts";

const { Filter } = PowerupSlotCodes.SearchPortal;

/** Above a table of a tag: its name, and what is done with all of it. While rows are selected, what is done with those. */
export class TableBar {
  private readonly title = make("div", "outline-table-title");
  private readonly chips = make("div", "outline-table-chips");
  private readonly filter = makeButton(FilterIcon, translate("Filter"));
  private readonly sort = makeButton(SortIcon, translate("Sort"));
  private readonly add = makeButton(PlusIcon);
  private readonly more = makeButton(SidebarMoreIcon);
  private readonly count = make("span", "outline-table-count");
  /**
   * Has to stand after `count`, which it takes in: fields are set up in the order in which they
   * are written.
   */
  private readonly rowActions = make("div", "outline-table-row-actions", this.count);
  private isFiltered = false;

  /**
   * The view of the block must exist by now, because its bar is filled here.
   */
  constructor(private readonly block: TableBlock) {
    this.more.ariaLabel = translate("Table");
    const { bar } = block.view;
    bar.append(this.title, this.rowActions, this.chips, this.filter, this.sort, this.add, this.more);
    this.add.ariaLabel = translate("New row");
    // What was typed before may still wait for its row.
    const onClick = (button: HTMLElement, act: () => Promise<void>) =>
      button.addEventListener("click", () => doInTurn(() => void act()));
    // The first column is looked up at the click, not when the bar is made, so it is the one that
    // stands first at that time.
    onClick(this.add, () => block.edits.addRow(0, block.notes.grid.columns[0]));
    // The next keys are meant for what opens, not for the cell where the user was.
    const opens = (button: HTMLElement, open: () => Promise<void>) => onClick(button, () => holdingKeys(open));
    // Renaming isn't awaited: the promise given to `opens` is done once it has started, however
    // long the user then takes.
    opens(this.title, async () => {
      if (block.readOnly) return;
      const { renameTable } = await import("../menus/names.ts");
      void renameTable(block);
    });
    opens(this.sort, async () => {
      const { showSortMenu } = await import("../menus/sorting.ts");
      showSortMenu(block, this.sort);
    });
    opens(this.more, async () => {
      const { showTableMenu } = await import("../menus/table_menu.ts");
      showTableMenu(block, this.more);
    });
    opens(this.filter, () => this.openFilter());
    const rows = () => import("../menus/many_rows.ts");
    this.addRowAction(translate("Set a value"), async (button) => (await rows()).setValueOfRows(block, button));
    this.addRowAction(translate("Tag"), async (button) => (await rows()).tagRows(block, button));
    // `selectedRows` is read only after the import has arrived, so the rows selected at that
    // moment are the ones that go.
    this.addRowAction(translate("Delete"), async () => {
      await (await import("../menus/row_menu.ts")).removeRows(block, block.selectedRows);
    });
  }

  private addRowAction(label: string, act: (button: HTMLElement) => Promise<void>): void {
    const button = make("button", "outline-table-button", label);
    // The rows stay selected.
    button.addEventListener("mousedown", (event) => event.preventDefault());
    button.addEventListener("click", () => void act(button));
    this.rowActions.append(button);
  }

  private async openFilter(): Promise<void> {
    const { openTableFilter } = await import("../menus/table_filter.tsx");
    openTableFilter(this.block, this.block.notes.isSimple ? this.chips : this.filter);
  }

  draw(): void {
    const { hasName, isOnPageOfTag, name, notes, readOnly } = this.block;
    this.title.textContent = isOnPageOfTag ? "" : name;
    this.title.classList.toggle("is-untitled", !hasName);
    // Without data there is nothing yet to filter, sort or add to. The menu button depends on
    // `readOnly` alone.
    for (const button of [this.filter, this.sort, this.add]) button.hidden = readOnly || !notes.data;
    this.more.hidden = readOnly;
    const { table } = notes;
    const filter = table?.getPowerupPropertyAsRichText(BuiltInPowerupCode.SearchPortal, Filter);
    const wasFiltered = this.isFiltered;
    // An empty filter and an empty sort order count as none, and so does a table that isn't there
    // yet.
    this.isFiltered = !!filter?.length || !!table?.[ZibFieldKeys.TABLE_SORT]?.length;
    // The chips are drawn once more after the last filter or sort order is gone, or they would
    // stay behind. A table that has neither and had neither doesn't load their code.
    if (this.isFiltered || wasFiltered) void this.drawChips();
    this.showSelection();
  }

  private async drawChips(): Promise<void> {
    const { drawChips } = await import("../menus/bar_chips.ts");
    drawChips(this.block, this.chips, () => void this.openFilter());
    // What doesn't fit beside the title goes to a line below it.
    this.chips.classList.remove("is-below");
    // Measured with the chips back in the first line, or the class from last time would distort
    // the answer. The last button tells whether the bar has wrapped: if it is 28px high, standing
    // 2px below the top of the bar is still the first line, and 32px is the next one.
    const isWrapped = this.more.offsetTop - this.block.view.bar.offsetTop > this.more.offsetHeight / 2;
    this.chips.classList.toggle("is-below", isWrapped);
  }

  /** Whole rows, so that nobody takes cells for them. */
  showSelection(): void {
    const { readOnly, selectedRows } = this.block;
    // A single selected row leaves the title in place, and so does any selection in a table that
    // is read-only.
    const areMany = selectedRows.length > 1 && !readOnly;
    this.title.hidden = areMany;
    this.rowActions.hidden = !areMany;
    if (areMany) this.count.textContent = translate("{{count, number}} rows", { count: selectedRows.length });
  }
}

/**
 * The label is both the visible text and the name for screen readers. A button made without one
 * shows only its icon, which is hidden from them, so the caller has to set `ariaLabel`.
 */
function makeButton(icon: Icon, label?: string): HTMLButtonElement {
  const parts = label ? [make("span", "outline-table-button-label", label)] : [];
  const button = make("button", "outline-table-button", iconElement(icon, 16), ...parts) as HTMLButtonElement;
  if (label) button.ariaLabel = label;
  // A button is of type "submit" by default and would send a form around it.
  button.type = "button";
  return button;
}
