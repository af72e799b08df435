import { afterNextPaint } from "#client/runtime/waiting/sleep.ts";
import { highlightNamed, textsIn } from "../display/painted_text.ts";
import "./code.css";
import { ensureCodeGrammars, highlighterFor } from "./code_grammars.ts";

/** More of it gets its colours when the card is on screen, in characters. */
const SHORT_CODE = 2000;
const LONGEST_CODE = 20_000;

/** What the highlighter finds, in as few colours as can be told apart. The rest stays as it is. */
const lookByKind: Readonly<Record<string, string | undefined>> = {
  comment: "code-comment",
  quote: "code-comment",
  built_in: "code-keyword",
  keyword: "code-keyword",
  literal: "code-keyword",
  name: "code-keyword",
  "selector-tag": "code-keyword",
  type: "code-keyword",
  attr: "code-name",
  attribute: "code-name",
  section: "code-name",
  title: "code-name",
  variable: "code-name",
  number: "code-number",
  symbol: "code-number",
  regexp: "code-string",
  string: "code-string",
};

/** Colours the code that stands in the element, without touching that. Answers a function that takes the colours off. */
export function highlightCode(element: HTMLElement, language: string): () => void {
  let painted: readonly [Highlight, Range][] = [];
  let isOver = false;
  const paint = () => {
    if (!isOver) painted = paintCode(element, language);
  };
  if (highlighterFor(language) && element.textContent.length <= SHORT_CODE) paint();
  // Without its grammar the code is there all the same.
  else Promise.all([ensureCodeGrammars(language), afterNextPaint()]).then(paint, () => {});
  return () => {
    isOver = true;
    for (const [highlight, range] of painted) highlight.delete(range);
  };
}

function paintCode(element: HTMLElement, language: string): [Highlight, Range][] {
  const code = element.textContent;
  const highlighter = highlighterFor(language);
  if (!highlighter || code.length > LONGEST_CODE) return [];
  const template = document.createElement("template");
  template.innerHTML = highlighter.highlight(code, { language, ignoreIllegals: true }).value;
  // Blanks have a look of their own.
  const texts = textsIn(element).filter(
    ({ node }) => !node.parentElement!.closest(".fill-in-the-blank, .hidden-cloze"),
  );
  return textsIn(template.content).flatMap((token) => {
    const look = lookOf(token.node);
    if (!look) return [];
    const highlight = highlightNamed(look);
    return texts.flatMap(({ end, node, start }): [Highlight, Range][] => {
      if (token.end <= start || token.start >= end) return [];
      const range = document.createRange();
      range.setStart(node, Math.max(token.start, start) - start);
      range.setEnd(node, Math.min(token.end, end) - start);
      highlight.add(range);
      return [[highlight, range]];
    });
  });
}

function lookOf(token: Text): string | undefined {
  const kind = token.parentElement?.className.match(/hljs-([\w-]+)/)?.[1];
  return kind && lookByKind[kind];
}
