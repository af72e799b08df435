import type { ReactElement, ReactNode, RefObject } from "react";
import type { FocusId } from "#client/records/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { useKeysOnceOpened } from "#client/ui/focus/use_keys_once_opened.ts";
import type { SourceViewProps } from "#client/ui/registries/source_views.ts";

interface ReadingColumnProps extends Pick<SourceViewProps, "takesFocus"> {
  ref: RefObject<HTMLDivElement | null>;
  focusId: FocusId;
  children: ReactNode;
}

/** A text that is read from its top to its end, all of it in one piece. `ref` is what scrolls. */
export function ReadingColumn({ ref, focusId, takesFocus, children }: ReadingColumnProps): ReactElement {
  useKeysOnceOpened(ref, takesFocus);
  return (
    <div
      ref={ref}
      role="document"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: keys scroll it
      tabIndex={0}
      onFocus={() => FocusManager.takeFocus(focusId)}
      className="h-full overflow-y-auto px-6 pt-11 outline-none [scrollbar-gutter:stable]"
    >
      {children}
    </div>
  );
}
