import { type ReactElement, useEffect } from "react";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { openFindBars, shownOutlines } from "./open_find_bars.ts";

/** Where the find bar of an outline appears when somebody calls for it. The first thing in the element that scrolls. */
export function FindBarPlace({ outline }: { outline: HierarchyEditorTreeController }): ReactElement | null {
  const request = useReactive(() => openFindBars.get(outline), [outline], "FindBarPlace");
  useEffect(() => {
    shownOutlines.add(outline);
    return () => {
      shownOutlines.delete(outline);
      openFindBars.delete(outline);
    };
  }, [outline]);
  return request ? <request.FindBar outline={outline} request={request} /> : null;
}
