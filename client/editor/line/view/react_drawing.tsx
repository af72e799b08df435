import type { ReactNode } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import type { RichTextElement } from "#client/records/rich_text.ts";
import type { DrawItem } from "../needs.ts";

/** A view in a place that React doesn't know. A popup needs none, and stands in no page. */
export function mountView(host: Element = document.createElement("div")) {
  const root = createRoot(host);
  return {
    show: (view: ReactNode): void => root.render(view),
    // React forbids to take a root down while it renders another.
    remove: (): void => queueMicrotask(() => root.unmount()),
  };
}

/**
 * Lets React draw the inside of an item: `provide(itemDrawings, { [RichTextElementKind.IMAGE]: drawWithReact(ImageView) })`.
 * The view is there before the line is measured or painted.
 */
export function drawWithReact<Item extends RichTextElement>(render: (item: Item) => ReactNode): DrawItem<Item> {
  return (host, item) => {
    const view = mountView(host);
    const show = (shown: Item) => {
      const draw = () => flushSync(() => view.show(render(shown)));
      if (isReactCommitting) queueMicrotask(draw);
      else draw();
    };
    show(item);
    return { update: show, remove: view.remove };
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
