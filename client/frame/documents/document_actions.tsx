import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { SidebarMoreIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import { panes } from "../tabs/window_tabs.ts";
import { documentMenu } from "./document_menu.ts";
import { findZib } from "./documents.ts";

/** At the right end of the top bar: what can be done with the document in the focused pane. */
export function DocumentActions(): ReactElement | null {
  const zib = useReactive(
    () => {
      const pane = panes.panes.get(panes.focusedPaneId ?? "");
      return pane && findZib(pane.zibId);
    },
    [],
    "focusedDocument",
  );
  if (!zib) return null;
  return (
    <Menu options={() => documentMenu(zib)} placement="bottom-end">
      <IconButton icon={SidebarMoreIcon} label={translate("More")} />
    </Menu>
  );
}
