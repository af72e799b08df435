import { findMatches } from "#client/editor/line/find_matches.ts";
import type { OutlineDisplay } from "#client/editor/outline/controller.ts";
import "./find_bar.css";
import type { DocumentFind } from "./document_find.ts";

const FOUND = "found-text";
const CURRENT = "current-found-text";

/** Marks what was found in the lines that are on the page, without changing them. Answers a function that ends it. */
export function paintMatches(display: OutlineDisplay, find: DocumentFind): { paint(): void; stop(): void } {
  let frame = 0;
  const paintSoon = () => {
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      paint();
    });
  };
  const paint = () => {
    const { current } = find;
    const found = new Highlight();
    const active = new Highlight();
    active.priority = 1;
    for (const node of find.foundNodes) {
      const element = display.textElementOf(node);
      if (!element) continue;
      for (const [index, range] of rangesIn(element, find.query).entries()) {
        (current?.node === node && current.index === index ? active : found).add(range);
      }
    }
    CSS.highlights.set(FOUND, found);
    CSS.highlights.set(CURRENT, active);
  };
  // Lines come and go while the outline scrolls.
  const observer = new MutationObserver(paintSoon);
  observer.observe(display.element, { childList: true, subtree: true, characterData: true });
  return {
    paint: paintSoon,
    stop() {
      observer.disconnect();
      cancelAnimationFrame(frame);
      CSS.highlights.delete(FOUND);
      CSS.highlights.delete(CURRENT);
    },
  };
}

function rangesIn(element: HTMLElement, query: string): Range[] {
  const nodes: Text[] = [];
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) nodes.push(walker.currentNode as Text);
  const text = nodes.map(({ data }) => data).join("");
  return findMatches(text, query).map(({ from, to }) => {
    const range = new Range();
    let at = 0;
    for (const node of nodes) {
      const end = at + node.length;
      if (from >= at && from < end) range.setStart(node, from - at);
      if (to > at && to <= end) range.setEnd(node, to - at);
      at = end;
    }
    return range;
  });
}
