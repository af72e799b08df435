/** Painted by the style sheet's rule `::highlight(name)`, over the text as it stands: no element changes. */
export function highlightNamed(name: string): Highlight {
  const highlight = CSS.highlights.get(name) ?? new Highlight();
  CSS.highlights.set(name, highlight);
  return highlight;
}

/** A text node with its place in the text of the whole element. */
export interface PlacedText {
  node: Text;
  start: number;
  end: number;
}

export function textsIn(root: Node): PlacedText[] {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  const texts: PlacedText[] = [];
  for (let start = 0; walker.nextNode(); ) {
    const node = walker.currentNode as Text;
    texts.push({ node, start, end: start + node.length });
    start += node.length;
  }
  return texts;
}
