import { highlightNamed } from "#client/ui/display/painted_text.ts";
import { ShownText } from "../../plan/state/shown_text.ts";
import "./quoted_passages.css";

/** Steps of an explanation take turns with these. */
const COLORS = ["blue", "green", "orange", "purple"] as const;
/** A single word stands in too many places. */
const QUOTE = /“([^”]{8,})”|"([^"\n]{8,})"/g;

const quotesIn = (text: string): string[] => [...text.matchAll(QUOTE)].map(([, curly, straight]) => curly ?? straight!);

/**
 * Paints what each step quotes over the question that it explains, in a colour of its own. Those of the active step stand out.
 * Answers what takes them away.
 */
export function showQuotedPassages(question: Element, steps: readonly string[], active?: number): () => void {
  const text = new ShownText(question);
  const painted = steps.flatMap((step, n) => {
    const name = `quiz-quote-${COLORS[n % COLORS.length]}${n === active ? "-active" : ""}`;
    return quotesIn(step).flatMap((quote) => {
      const range = text.findQuote(quote);
      return range ? [{ highlight: highlightNamed(name), range }] : [];
    });
  });
  for (const { highlight, range } of painted) highlight.add(range);
  return () => {
    for (const { highlight, range } of painted) highlight.delete(range);
  };
}
