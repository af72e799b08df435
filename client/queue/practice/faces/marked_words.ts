/*
 * Finds words in the rendered text of an element and paints them as named highlights, without
 * changing the DOM. The two finders return ranges; paintRanges adds such ranges to the highlight
 * of that name and returns a function that removes just those.
 */
import { diffArrays } from "diff";
import { highlightNamed, textsIn } from "#client/ui/display/painted_text.ts";

/** Paints over text as it stands. Answers what takes that away. */
export function paintRanges(name: "queue-key-words" | "queue-new-words", ranges: readonly Range[]): () => void {
  const highlight = highlightNamed(name);
  for (const range of ranges) highlight.add(range);
  return () => {
    for (const range of ranges) highlight.delete(range);
  };
}

/** Where an element says these words. Lines may break between them. */
export function findQuote(root: Node, quote: string): Range | undefined {
  const signs = textsIn(root).flatMap(({ node }) => [...node.data].map((sign, offset) => ({ node, offset, sign })));
  const letters = signs.filter(({ sign }) => sign.trim() !== "");
  // Whitespace is dropped on both sides, so "New York" also matches across a line break or two
  // text nodes. An empty quote gives -1 and hence undefined.
  const wanted = quote.replace(/\s/g, "");
  const text = letters.map(({ sign }) => sign).join("");
  const start = wanted ? text.toLowerCase().indexOf(wanted.toLowerCase()) : -1;
  const [first, last] = [letters[start], letters[start + wanted.length - 1]];
  return first && last && rangeBetween(first, last);
}

/** The words of an element that the text before did not have. */
export function findNewWords(root: Node, before: string): Range[] {
  const words = textsIn(root).flatMap(({ node }) =>
    [...node.data.matchAll(/\S+/g)].map(({ 0: word, index }) => ({
      word,
      range: rangeBetween({ node, offset: index }, { node, offset: index + word.length - 1 }),
    })),
  );
  let at = 0;
  return diffArrays(
    before.match(/\S+/g) ?? [],
    words.map(({ word }) => word),
  ).flatMap(({ added, count, removed }) => {
    // Removed words stand only in the old text, so they do not move at. From "a b" to "a x b", x
    // brings at to 2, and slice(1, 2) yields it.
    if (removed) return [];
    at += count;
    return added ? words.slice(at - count, at).map(({ range }) => range) : [];
  });
}

interface Place {
  node: Text;
  offset: number;
}

function rangeBetween(first: Place, last: Place): Range {
  const range = document.createRange();
  range.setStart(first.node, first.offset);
  // The last place is the final character itself, but the end of a range is exclusive.
  range.setEnd(last.node, last.offset + 1);
  return range;
}
