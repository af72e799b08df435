import { type FindOptions, findMatches } from "#client/editor/line/find_matches.ts";

/** Where the words stand in a text on the page. */
export function rangesIn(element: HTMLElement, query: string, options: FindOptions): Range[] {
  const pieces = piecesOf(element);
  return findMatches(pieces.map(({ text }) => text).join(""), query, options).map(({ from, to }) => {
    const range = new Range();
    let at = 0;
    for (const { node, text } of pieces) {
      const end = at + text.length;
      const isText = node instanceof Text;
      if (from >= at && from < end) range.setStart(node, isText ? from - at : 0);
      if (to > at && to <= end) range.setEnd(node, isText ? to - at : node.childNodes.length);
      at = end;
    }
    return range;
  });
}

/** A formula holds its signs three times over. It is found by its source, and marked as a whole. */
function piecesOf(node: Node): { node: Node; text: string }[] {
  if (node instanceof Text) return [{ node, text: node.data }];
  if (node instanceof Element && node.classList.contains("formula")) {
    return [{ node, text: node.querySelector("annotation, .formula-source")?.textContent ?? "" }];
  }
  return [...node.childNodes].flatMap(piecesOf);
}
