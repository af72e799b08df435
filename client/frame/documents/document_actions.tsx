import { type ReactElement, useEffect, useState } from "react";
import { Cards } from "#client/cards/card/card_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { LayersIcon, SidebarMoreIcon } from "#client/ui/icons/icons.ts";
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
    <>
      <PractiseButton zib={zib} />
      <Menu options={() => documentMenu(zib)} placement="bottom-end">
        <IconButton icon={SidebarMoreIcon} label={translate("More")} />
      </Menu>
    </>
  );
}

function PractiseButton({ zib }: { zib: ZibObject }): ReactElement | null {
  const count = useDueCards(zib);
  if (count === 0) return null;
  return (
    <Button startEnhancer={LayersIcon} onClick={() => zib.practiceWithSRS()}>
      {translate("Practise {{count, number}}", { count })}
    </Button>
  );
}

/** Cards come and go in bursts, while somebody writes or practises. */
const RECOUNT_DELAY_MS = 1000;

function useDueCards(zib: ZibObject): number {
  const [due, setDue] = useState({ zibId: zib._id, count: 0 });
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isOver = false;
    const count = async () => {
      timer = undefined;
      const next = await zib.allCramItemsCount();
      if (!isOver) setDue({ zibId: zib._id, count: next });
    };
    const stopListening = Cards(zib.owner).ReactiveStore.changes.addListener(() => {
      timer ??= setTimeout(count, RECOUNT_DELAY_MS);
    });
    void count();
    return () => {
      isOver = true;
      clearTimeout(timer);
      stopListening();
    };
  }, [zib]);
  return due.zibId === zib._id ? due.count : 0;
}
