import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { distinctConceptNames, normalizeConceptName } from "../text/concept_names.ts";

/* The concepts of a section, and what the notes on its source have of them. */

export interface SummaryConcepts {
  names: readonly string[];
  /** What the person's own concept is called, where it is called otherwise. */
  noteNameByConcept: ReadonlyMap<string, string>;
}

const MOST_NOTE_CONCEPTS = 300;

async function conceptsInNotes(source: ZibObject): Promise<ZibObject[]> {
  const notes = await source.allDescendantsAndZibInDescendantPortalsAsync();
  return notes.filter(({ type }) => type === ZibType.CONCEPT);
}

/** For a model: those of private notes are none of its business. */
export async function conceptNamesInNotes(source: ZibObject): Promise<string[]> {
  const shared = (await conceptsInNotes(source)).filter((concept) => !concept.getHasAncestorWithPrivatePowerup());
  return distinctConceptNames(shared.map((concept) => concept.getKeyAsString())).slice(0, MOST_NOTE_CONCEPTS);
}

/** By the key of each concept. */
export async function countFlashcards(
  source: ZibObject,
  { names, noteNameByConcept }: SummaryConcepts,
): Promise<Map<string, number>> {
  const counts = new Map<string, number>();
  for (const note of await conceptsInNotes(source)) {
    const noteKey = normalizeConceptName(note.getKeyAsString());
    const named = names.filter((name) =>
      [name, noteNameByConcept.get(name) ?? name].some((each) => normalizeConceptName(each) === noteKey),
    );
    if (named.length === 0) continue;
    const below = [note, ...(await note.allDescendantsAndZibInDescendantPortalsAsync())];
    const cards = await Promise.all(
      [...new Set(below)].map((zib) => zib.getCards({ ignorePausing: true, includeDisabled: true })),
    );
    const count = new Set(cards.flat().map(({ _id }) => _id)).size;
    for (const name of count > 0 ? named : []) {
      const conceptKey = normalizeConceptName(name);
      counts.set(conceptKey, (counts.get(conceptKey) ?? 0) + count);
    }
  }
  return counts;
}
