import type { ReactElement, ReactNode, Ref } from "react";
import type { FocusId } from "#client/records/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";

interface ReadingColumnProps {
  ref: Ref<HTMLDivElement>;
  focusId: FocusId;
  children: ReactNode;
}

/** A text that is read from its top to its end, all of it in one piece. `ref` is what scrolls. */
export function ReadingColumn({ ref, focusId, children }: ReadingColumnProps): ReactElement {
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
