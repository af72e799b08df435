import { distinctPages } from "../../../plan/source_text/distinct_pages.ts";
import { distinctConceptNames, normalizeConceptName } from "./concept_names.ts";
import type { HeaderSection } from "./summary_markdown.ts";

/* What models answer about a summary that is there: its concepts, the pages behind its parts, the sentence that was missed. */

const MOST_CONCEPTS = 40;

const withoutListMark = (line: string) =>
  line
    .trim()
    .replace(/^[-*]\s+/, "")
    .replace(/^\d+[.)]\s+/, "");

export function parseKeyConcepts(output: string): string[] {
  const names = output
    .split("\n")
    .map((line) =>
      withoutListMark(line)
        .replace(/^CONCEPT:\s*/i, "")
        .trim(),
    )
    .filter((name) => name !== "NONE");
  return distinctConceptNames(names).slice(0, MOST_CONCEPTS);
}

/** Concepts of the outline with those of the notes that are the same, both as they were spelled before. */
export function parseConceptMapping(
  output: string,
  conceptNames: readonly string[],
  noteConceptNames: readonly string[],
): Map<string, string> {
  const find = (names: readonly string[], name: string) =>
    names.find((each) => normalizeConceptName(each) === normalizeConceptName(name));
  const noteNameByConcept = new Map<string, string>();
  for (const line of output.split("\n").map(withoutListMark)) {
    const [first, second, ...rest] = line.split("\t");
    const sides =
      first.toUpperCase() === "MAP" && rest.length > 0
        ? [second, rest.join("\t")]
        : /^(.*?)\s*(?:=>|->|→|:)\s*(.*)$/.exec(line)?.slice(1);
    if (!sides) continue;
    const concept = find(conceptNames, sides[0].replace(/^\s*OUTLINE(?:_CONCEPT)?\s*[:=]/i, ""));
    const noteConcept = find(noteConceptNames, sides[1].replace(/^\s*NOTE(?:_CONCEPT)?\s*[:=]/i, ""));
    if (concept && noteConcept) noteNameByConcept.set(concept, noteConcept);
  }
  return noteNameByConcept;
}

/** Pages by the keys of the headers, in rising order. */
export function parsePagesOfHeaders(output: string, keyOf: (headerTitle: string) => string): Map<string, number[]> {
  const pagesByHeader = new Map<string, number[]>();
  for (const line of output.split("\n")) {
    const [, title, pages = ""] = /^HEADER\s+(.+?)\s+PAGES\s+(.*)$/.exec(line.trim()) ?? [];
    const numbers = distinctPages((pages.match(/\d+/g) ?? []).map(Number));
    if (title && numbers.length > 0) pagesByHeader.set(keyOf(title), numbers);
  }
  return pagesByHeader;
}

const LIST_LINE = /^\s*(?:[-*+]|\d+[.)])\s/;

/** Of the parts that list something, those that the answer names. All of them when it names none. */
export function pickFocusedHeaders(
  output: string,
  sections: readonly HeaderSection[],
  keyOf: (headerTitle: string) => string,
): string[] {
  const listing = sections.filter(({ contentLines }) => contentLines.some((line) => LIST_LINE.test(line)));
  const candidates = (listing.length > 0 ? listing : sections).map(({ headerTitle }) => headerTitle);
  const named = output.split("\n").flatMap((line) => {
    const title = line.trim() && candidates.find((each) => keyOf(each) === keyOf(line));
    return title || [];
  });
  return named.length > 0 ? [...new Set(named)] : candidates;
}

/** Nothing when the answer says that no sentence fits. */
export function parsePickedSentence(output: string): string | undefined {
  const sentence = /<SENTENCE>([\s\S]*?)<\/SENTENCE>/i.exec(output)?.[1].trim();
  if (!sentence || sentence.toLowerCase() === "none") return undefined;
  return sentence.replace(/^["'`“”]+|["'`“”]+$/g, "").trim() || undefined;
}
