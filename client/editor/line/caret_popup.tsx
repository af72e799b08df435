import type { ReactNode } from "react";
import { createRoot, type Root } from "react-dom/client";
import { Popup } from "#client/ui/popups/popup.tsx";

let root: Root | undefined;

interface CaretPopupOptions {
  /** Where the text stands that it belongs to. */
  anchor: DOMRect;
  /** The user has pressed elsewhere. */
  onClose(): void;
  label: string;
}

/** Shows a popup under the text that somebody is typing, who keeps the caret. There is one at a time in a page. */
export function showAtCaret(content: ReactNode, { anchor, onClose, label }: CaretPopupOptions): void {
  root ??= createRoot(document.createElement("div"));
  root.render(
    <Popup
      dontTakeFocus
      role="listbox"
      anchor={{ getBoundingClientRect: () => anchor }}
      onClose={onClose}
      aria-label={label}
      className="flex flex-col"
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a press on its edge must not take the caret away */}
      <div className="flex min-h-0 flex-col" onMouseDown={(event) => event.preventDefault()}>
        {content}
      </div>
    </Popup>,
  );
}

export function hideAtCaret(): void {
  root?.render(null);
}
