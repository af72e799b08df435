/*
 * Checks and converts the text parameters of learning addresses before a screen gets them; text
 * that does not fit becomes undefined, or 0 for an index.
 */
import type { RouteParams } from "#client/window/routes/route_table.ts";

/* Links from anywhere carry these. What does not fit leads to the notes. */

const MOST_SOURCES = 6;
const LONGEST_ID = 100;
const LONGEST_SECTION_ID = 1000;

const isId = (text: string | undefined, longest = LONGEST_ID): text is string =>
  text !== undefined && text.length > 0 && text.length <= longest;

export function readSourceSection({ sectionId, zibId }: RouteParams) {
  return isId(zibId) && isId(sectionId, LONGEST_SECTION_ID) ? { zibId, sectionId } : undefined;
}

export function readOralExam({ sectionId, sources = "" }: RouteParams) {
  // Without sources the split gives one empty text, which isId refuses, so at least one id is
  // needed. "a,,b" fails the same way.
  const ids = sources.split(",");
  const isValid = ids.length <= MOST_SOURCES && ids.every((id) => isId(id));
  return isValid && (!sectionId || isId(sectionId, LONGEST_SECTION_ID)) ? { sources: ids, sectionId } : undefined;
}

/** "abc" is the first one. */
export function readIndex(text: string | undefined): number {
  const index = Number.parseInt(text ?? "", 10);
  return Number.isFinite(index) ? index : 0;
}
