export interface TaggedSectionOptions {
  /** Leaves out a section whose end has not come. Otherwise it has what is there, for answers that still grow. */
  removeAfterUnclosedTags?: boolean;
  /** A section also ends where any closing tag stands, for models that mix them up. */
  allowAnyEndingTags?: boolean;
}

/**
 * The texts that a model has put between these tags, by name. Case and white space in a tag don't matter. Of several with one name the
 * last counts: models correct themselves.
 */
export function extractTaggedSections<Name extends string>(
  text: string,
  names: readonly Name[],
  { removeAfterUnclosedTags = false, allowAnyEndingTags = false }: TaggedSectionOptions = {},
): { [N in Name]?: string } {
  const sections: { [N in Name]?: string } = {};
  for (const name of names) {
    const opening = new RegExp(`<\\s*${name}(?:\\s[^<>]*)?>`, "gi");
    const closing = new RegExp(`<\\s*/\\s*${allowAnyEndingTags ? "\\w+" : name}\\s*>`, "gi");
    for (let start = opening.exec(text); start; start = opening.exec(text)) {
      closing.lastIndex = opening.lastIndex;
      const end = closing.exec(text);
      if (end) sections[name] = text.slice(opening.lastIndex, end.index);
      else if (!removeAfterUnclosedTags) sections[name] = withoutHalfTag(text.slice(opening.lastIndex));
      if (!end) break;
      opening.lastIndex = closing.lastIndex;
    }
  }
  return sections;
}

/** The closing tag may be on its way. */
const withoutHalfTag = (text: string) => text.replace(/<\s*\/?\w*$/, "");

export type SpanKind = "remember" | "concept";

const openings = { remember: /<remember>/gi, concept: /<concept(?:\s[^>]*)?>/gi };

/** Puts other text in the place of what stands between the tags. One that is not closed ends it there. */
function replaceRememberAndConceptTags(
  text: string,
  kind: SpanKind,
  replace: (span: string, content: string) => string,
): string {
  const opening = new RegExp(openings[kind]);
  const closing = new RegExp(`</${kind}>`, "gi");
  let replaced = "";
  let done = 0;
  for (let start = opening.exec(text); start; start = opening.exec(text)) {
    closing.lastIndex = opening.lastIndex;
    const end = closing.exec(text);
    if (!end) break;
    const content = text.slice(opening.lastIndex, end.index);
    replaced += text.slice(done, start.index) + replace(text.slice(start.index, closing.lastIndex), content);
    done = opening.lastIndex = closing.lastIndex;
  }
  return replaced + text.slice(done);
}

const contentOf = (_: string, content: string) => content;
const withoutStrayTags = (text: string) => text.replace(/<\/?(?:remember|concept)(?:>|\s[^>]*>)/gi, "");

export function stripRememberAndConceptTags(text: string): string {
  const withoutRemember = replaceRememberAndConceptTags(text, "remember", contentOf);
  return withoutStrayTags(replaceRememberAndConceptTags(withoutRemember, "concept", contentOf)).trim();
}

/** Leaves whole concepts as they are. */
export function stripRememberTags(text: string): string {
  const concepts: string[] = [];
  const held = replaceRememberAndConceptTags(text, "concept", (span) => `\0${concepts.push(span) - 1}\0`);
  return withoutStrayTags(held).replace(/\0(\d+)\0/g, (_, index) => concepts[index] ?? "");
}

export interface CitationTagMatch {
  /** Its place in the list of sources that the prompt had. */
  citationId: number;
  rawTag: string;
  startIndex: number;
  /** Behind the last sign. */
  endIndex: number;
}

export function parseCitationTags(text: string): CitationTagMatch[] {
  return [...text.matchAll(/<citation>\s*(\d+)\s*<\/citation>/gi)]
    .map(({ 0: rawTag, 1: id, index }) => {
      return { citationId: Number(id), rawTag, startIndex: index, endIndex: index + rawTag.length };
    })
    .filter(({ citationId }) => Number.isFinite(citationId));
}

/** What stands behind each of these words and its colon, up to the next one, as in "QUESTION: Where? ANSWER: There". */
export function parseKeyedFields<Key extends string>(text: string, keys: readonly Key[]): { [K in Key]?: string } {
  const [, ...pieces] = text.split(new RegExp(`\\b(${keys.join("|")}):`));
  const fields: { [K in Key]?: string } = {};
  for (let i = 0; i < pieces.length; i += 2) fields[pieces[i] as Key] = pieces[i + 1]!.trim();
  return fields;
}
