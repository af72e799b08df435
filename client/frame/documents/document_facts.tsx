import type { ReactElement } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronRightIcon } from "#client/ui/icons/icons.ts";
import { findZib, iconOf, openDocument, titleOf } from "./documents.ts";

/** The line under the title: where the document stands. */
export function DocumentFacts({ zibId }: { zibId: string }): ReactElement {
  const above = useReactive(() => placesAbove(zibId), [zibId], "facts");
  return (
    <nav className="mt-1.5 mb-[22px] flex min-h-6 flex-wrap items-center gap-1 text-ui zq-clr-content-tertiary">
      {above.map((zib, i) => {
        const ParentIcon = iconOf(zib);
        return (
          <span key={zib._id} className="flex min-w-0 items-center gap-1">
            {i > 0 && <ChevronRightIcon size={12} />}
            <button
              type="button"
              className="flex min-w-0 items-center gap-1.5 rounded-xs hover:zq-clr-content-primary"
              onClick={() => openDocument(zib)}
            >
              {i === 0 && <ParentIcon size={14} />}
              <span className="truncate">{titleOf(zib)}</span>
            </button>
          </span>
        );
      })}
    </nav>
  );
}

/** Zibs that stand for a powerup hold things together behind the scenes. */
function placesAbove(zibId: string): ZibObject[] {
  const path = findZib(zibId)?.getAncestorsAsyncReactive() ?? [];
  return path.slice(0, -1).filter((zib) => !zib.isPowerup());
}
