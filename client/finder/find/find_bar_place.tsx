import { type ReactElement, useEffect } from "react";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { openFindBars, shownOutlines } from "./open_find_bars.ts";

interface FindBarPlaceProps {
  outline: HierarchyEditorTreeController;
  /** It is the one to search only while it has the caret. */
  isPart?: boolean;
}

/** Where the find bar of an outline appears when somebody calls for it. The first thing in the element that scrolls. */
export function FindBarPlace({ outline, isPart = false }: FindBarPlaceProps): ReactElement | null {
  const request = useReactive(() => openFindBars.get(outline), [outline], "FindBarPlace");
  useEffect(() => {
    shownOutlines.set(outline, { isPart });
    return () => {
      shownOutlines.delete(outline);
      openFindBars.delete(outline);
    };
  }, [outline, isPart]);
  return request ? <request.FindBar outline={outline} request={request} /> : null;
}
