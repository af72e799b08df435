import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { FilterIcon, PlusIcon, SidebarMoreIcon, SortIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import type { TableBlock } from "../table_block.ts";
import { make } from "./cell_drawing.ts";
import { iconElement } from "./icon_element.ts";

const { Filter } = PowerupSlotCodes.SearchPortal;

/** Above a table of a tag: its name, and what is done with all of it. */
export class TableBar {
  private readonly title = make("div", "outline-table-title");
  private readonly filter = makeButton(FilterIcon, translate("Filter"));
  private readonly sort = makeButton(SortIcon, translate("Sort"));
  private readonly add = makeButton(PlusIcon);
  private readonly more = makeButton(SidebarMoreIcon);

  constructor(private readonly block: TableBlock) {
    this.more.ariaLabel = translate("Table");
    block.view.bar.append(this.title, this.filter, this.sort, this.add, this.more);
    this.add.ariaLabel = translate("New row");
    this.add.addEventListener("click", () => void block.edits.addRow(0));
    const menus = () => import("../editing/table_menus.ts");
    this.title.addEventListener("click", async () => {
      if (!block.readOnly) await (await menus()).renameTable(block);
    });
    this.sort.addEventListener("click", async () => (await menus()).showSortMenu(block, this.sort));
    this.more.addEventListener("click", async () => (await menus()).showTableMenu(block, this.more));
    this.filter.addEventListener("click", async () => {
      const { openTableFilter } = await import("../editing/table_filter.tsx");
      openTableFilter(block, this.filter);
    });
  }

  draw(): void {
    const { hasName, name, notes, readOnly } = this.block;
    this.title.textContent = this.block.isOnPageOfTag ? "" : name;
    this.title.classList.toggle("is-untitled", !hasName);
    for (const button of [this.filter, this.sort, this.add, this.more]) button.hidden = readOnly;
    const { table } = notes;
    const filter = table?.getPowerupPropertyAsRichText(BuiltInPowerupCode.SearchPortal, Filter);
    this.filter.classList.toggle("is-on", !!filter?.length);
    this.sort.classList.toggle("is-on", !!table?.[ZibFieldKeys.TABLE_SORT]?.length);
  }
}

function makeButton(icon: Icon, label = ""): HTMLButtonElement {
  const button = make("button", "outline-table-button", iconElement(icon, 16), label) as HTMLButtonElement;
  button.type = "button";
  return button;
}
