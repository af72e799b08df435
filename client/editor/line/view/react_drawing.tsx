import type { ReactNode } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import type { RichTextElement } from "#client/records/rich_text.ts";
import type { DrawItem } from "../needs.ts";

/**
 * Lets React draw the inside of an item: `provide(itemDrawings, { [RichTextElementKind.IMAGE]: drawWithReact(ImageView) })`.
 * The view is there before the line is measured or painted.
 */
export function drawWithReact<Item extends RichTextElement>(render: (item: Item) => ReactNode): DrawItem<Item> {
  return (host, item) => {
    const root = createRoot(host);
    const show = (shown: Item) => {
      const draw = () => flushSync(() => root.render(render(shown)));
      if (isReactCommitting) queueMicrotask(draw);
      else draw();
    };
    show(item);
    return {
      update: show,
      // React forbids to take a root down while it renders another.
      remove: () => queueMicrotask(() => root.unmount()),
    };
  };
}

let isReactCommitting = false;

/** For effects that draw a line: React cannot draw items while it is at work, but will right after, before the paint. */
export function duringReactCommit(action: () => void): void {
  isReactCommitting = true;
  try {
    action();
  } finally {
    isReactCommitting = false;
  }
}
