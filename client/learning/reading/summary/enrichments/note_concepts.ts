import { nameToPublish, sharedName } from "#client/model/zib/shared_text.ts";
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

/** For a model: private notes are none of its business, nor are their names within others. */
export async function conceptNamesInNotes(source: ZibObject): Promise<string[]> {
  return distinctConceptNames((await conceptsInNotes(source)).map(sharedName)).slice(0, MOST_NOTE_CONCEPTS);
}

export interface ConceptCards {
  count: number;
  /** Those that have them. */
  notes: readonly ZibObject[];
}

/** What the notes on a source ask of its concepts, by the key of each. */
export async function findFlashcards(
  source: ZibObject,
  { names, noteNameByConcept }: SummaryConcepts,
): Promise<Map<string, ConceptCards>> {
  const found = new Map<string, ConceptCards>();
  for (const note of await conceptsInNotes(source)) {
    // As the model knows it.
    const noteKey = normalizeConceptName(nameToPublish(note));
    const named = names.filter((name) =>
      [name, noteNameByConcept.get(name) ?? name].some((each) => normalizeConceptName(each) === noteKey),
    );
    if (named.length === 0) continue;
    const below = [...new Set([note, ...(await note.allDescendantsAndZibInDescendantPortalsAsync())])];
    const cards = await Promise.all(below.map((zib) => zib.getCards({ ignorePausing: true, includeDisabled: true })));
    const notes = below.filter((_, i) => cards[i]!.length > 0);
    const count = new Set(cards.flat().map(({ _id }) => _id)).size;
    for (const name of count > 0 ? named : []) {
      const conceptKey = normalizeConceptName(name);
      const earlier = found.get(conceptKey) ?? { count: 0, notes: [] };
      const all = [...new Set([...earlier.notes, ...notes])];
      found.set(conceptKey, { count: earlier.count + count, notes: all });
    }
  }
  return found;
}
