import { type ReactElement, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { translate } from "#client/runtime/translate.ts";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { CloseIcon } from "#client/ui/icons/icons.ts";
import { useFocusGivenBack } from "#client/ui/popups/layer_focus.ts";
import { writeInOpened } from "../panes/pane_carets.ts";
import type { Tab } from "../tabs/tab_store.ts";
import { panes, tabs } from "../tabs/window_tabs.ts";

const LONGEST_TITLE = 100;

/** Stands in place of the tab while it gets a title of its own. Without one it has the title of what it shows. */
export function TabRenameField({ tab, onDone }: { tab: Tab; onDone(): void }): ReactElement {
  const input = useRef<HTMLInputElement>(null);
  // Its own, because the store answers later than the next key comes.
  const [title, setTitle] = useState(tab.customTitle ?? "");
  const rename = (next: string) => {
    setTitle(next);
    tabs.renameTab(tab.id, next);
  };
  useFocusGivenBack(input);
  // Before the next key arrives.
  useLayoutEffect(() => {
    input.current?.select();
    input.current?.parentElement?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, []);
  return (
    <div className="flex h-[30px] w-[200px] shrink-0 items-center rounded-sm border zq-clr-border-accent ps-2.5 pe-1">
      <input
        ref={input}
        aria-label={translate("Title of the tab")}
        className="min-w-0 flex-1 bg-transparent font-medium outline-none"
        value={title}
        placeholder={tab.cachedTitle}
        maxLength={LONGEST_TITLE}
        onChange={(event) => rename(event.target.value)}
        onBlur={onDone}
        onKeyDown={(event) => {
          event.stopPropagation();
          if (event.nativeEvent.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
          // The text that has the focus again would get the key.
          event.preventDefault();
          flushSync(onDone);
          // The document was opened by the double click on its tab, and has waited with the caret.
          if (document.activeElement === document.body) void writeInOpened(panes.focusedPaneId);
        }}
      />
      {title && (
        <Tooltip label={translate("Remove custom title")}>
          <button
            type="button"
            aria-label={translate("Remove custom title")}
            className="grid size-[22px] place-items-center rounded-xs hover:zq-clr-background-tertiary"
            onPointerDown={(event) => event.preventDefault()}
            onClick={() => rename("")}
          >
            <CloseIcon size={12} />
          </button>
        </Tooltip>
      )}
    </div>
  );
}
