/*
 * Sends menus to where they take effect: the application menu goes to the windows as a map from
 * accelerator to item, the editable items go to the companion as ids and labels. A click comes
 * back as an id and is matched with the list kept here, which still has the functions.
 */
import type { Companion } from "./companion.ts";
import type { EditableMenuItem, MenuItem, ShellMenus } from "./shell.ts";
import type { Windows } from "./windows.ts";

/** There is no menu bar: of the application menu only the accelerators are felt. */
export class Menus implements ShellMenus {
  private editableItems: EditableMenuItem[] = [];

  constructor(
    private windows: Windows,
    private companion: Companion,
  ) {
    companion.on("ready", () => this.showEditableItems());
    companion.on("menu-item", (itemId, browserId) => {
      // The click is dropped when its window is gone or the list no longer has the item.
      const window = windows.all().find((window) => window.browserId === browserId);
      const item = this.editableItems.find(({ id }) => id === itemId);
      if (window) item?.click(window);
    });
  }

  setApplication(items: MenuItem[]) {
    this.windows.setMenuItems(withAccelerators(items));
  }

  setDock() {}

  setEditableItems(items: EditableMenuItem[]) {
    this.editableItems = items;
    this.showEditableItems();
  }

  private showEditableItems() {
    const items = this.editableItems.map(({ id, label }) => ({ id, label }));
    // Before the browser has started there is nobody to tell; then it happens at "ready".
    this.companion.setEditableItems(items).catch(() => {});
  }
}

function withAccelerators(items: MenuItem[]): Map<string, MenuItem> {
  const itemsByAccelerator = new Map<string, MenuItem>();
  for (const item of items) {
    const { accelerator, registerAccelerator = true, enabled = true, submenu = [] } = item;
    // An item that fails this test is left out alone: its submenu is still searched below. Where
    // two items share an accelerator, the later one replaces the earlier.
    if (accelerator && registerAccelerator && enabled && item.click) itemsByAccelerator.set(accelerator, item);
    for (const [text, inner] of withAccelerators(submenu)) itemsByAccelerator.set(text, inner);
  }
  return itemsByAccelerator;
}
