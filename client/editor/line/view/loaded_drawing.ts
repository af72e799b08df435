import type { RichTextElement } from "#client/records/rich_text.ts";
import type { DrawItem } from "../needs.ts";

interface LoadedDrawing<Item> {
  update(item: Item): void;
  dispose(): void;
}

/** Draws items with code that loads with the first of them. What changes meanwhile is drawn as it then is. */
export function drawWhenLoaded<Item extends RichTextElement>(
  load: () => Promise<new (host: HTMLElement, item: Item) => LoadedDrawing<Item>>,
): DrawItem<Item> {
  return (host, item) => {
    let latest = item;
    let isGone = false;
    const drawing = load().then((Drawing) => (isGone ? undefined : new Drawing(host, latest)));
    return {
      update(next) {
        latest = next;
        void drawing.then((shown) => shown?.update(next));
      },
      remove() {
        isGone = true;
        void drawing.then((shown) => shown?.dispose());
      },
    };
  };
}
