/*
 * Turns the matches of a find into ranges and puts them into two shared highlights, one for the
 * current match and one for the rest. Calls to paint, and changes seen in the outline, are
 * gathered into one animation frame, which takes out the earlier ranges before it adds new ones.
 * The highlights outlive this painter, so it has to be stopped for its ranges to go.
 */
import type { OutlineDisplay } from "#client/editor/outline/controller.ts";
import { currentFoundText, foundText } from "#client/ui/display/found_text.ts";
import type { DocumentFind } from "./document_find.ts";
import { rangesIn } from "./match_ranges.ts";

/** Marks what was found in the lines that are on the page, without changing them. */
export function paintMatches(
  display: OutlineDisplay,
  find: DocumentFind,
  bar: HTMLElement,
): { paint(): void; stop(): void } {
  // Zero means that no frame is due. Request ids are never zero, so `||=` asks for a single frame
  // however many calls come before it runs.
  let frame = 0;
  const paintSoon = () => {
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      paint();
    });
  };
  let painted: Range[] = [];
  const wipe = () => {
    for (const range of painted) for (const highlight of [foundText, currentFoundText]) highlight.delete(range);
    painted = [];
  };
  const paint = () => {
    const { current } = find;
    wipe();
    for (const { node, zibId } of find.foundTexts) {
      const element = display.textElementOf(node, zibId);
      if (!element) continue;
      for (const [index, range] of rangesIn(element, find.query, find).entries()) {
        const isCurrent = current?.node === node && current.zibId === zibId && current.index === index;
        (isCurrent ? currentFoundText : foundText).add(range);
        painted.push(range);
        if (isCurrent && find.takeWishToBeSeen()) uncover(range, bar);
      }
    }
  };
  // Lines come and go while the outline scrolls.
  const observer = new MutationObserver(paintSoon);
  observer.observe(display.element, { childList: true, subtree: true, characterData: true });
  return {
    paint: paintSoon,
    stop() {
      observer.disconnect();
      cancelAnimationFrame(frame);
      wipe();
    },
  };
}

/** The line is in view, but the bar may stand over it. */
function uncover(match: Range, bar: HTMLElement): void {
  const [place, cover] = [match.getBoundingClientRect(), bar.getBoundingClientRect()];
  const isCovered = place.top < cover.bottom && place.right > cover.left && place.left < cover.right;
  // With a match at 90, 20 high, under a bar that ends at 100, this scrolls by 90 - 100 - 20 =
  // -30. The match then stands at 120, its own height below the bar.
  if (isCovered) bar.closest(".tile__document")?.scrollBy(0, place.top - cover.bottom - place.height);
}
