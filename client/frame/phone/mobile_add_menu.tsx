import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { PlusIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import { createMenu } from "../documents/create_menu.ts";

/** What can be begun, the same as in the sidebar of a computer. */
export function MobileAddMenu(): ReactElement {
  return (
    <Menu options={createMenu} placement="top">
      <button
        type="button"
        aria-label={translate("Create")}
        className="grid size-11 place-items-center rounded-full bg-(--content-accent) zq-clr-content-on-accent"
      >
        <PlusIcon size={22} />
      </button>
    </Menu>
  );
}
