/*
 * Two hooks find, through useAsked, which concepts a section's outline has, what the notes of its
 * source call them, and how many flashcards those notes hold on each. useConcepts comes first: it
 * gathers the note concepts while a prompt extracts the outline's concepts, then a second prompt
 * matches the two lists. Its result goes into useFlashcardCounts, which walks the notes again and
 * sums their cards. Names meet through normalizeConceptName, so whoever reads the counts must
 * normalize a name before looking it up.
 */
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { distinctConceptNames, normalizeConceptName } from "../text/concept_names.ts";
import { parseConceptMapping, parseKeyConcepts } from "../text/enrichment_replies.ts";
import { useAsked } from "./use_asked.ts";

export interface SummaryConcepts {
  names: readonly string[];
  /** What the person's own concept is called, where it is called otherwise. */
  noteNameByConcept: ReadonlyMap<string, string>;
}

const MOST_NOTE_CONCEPTS = 300;

/** The concepts of a section, and which of them the notes of the source have already. */
export function useConcepts(source: ZibObject, outline: string, isReady: boolean): SummaryConcepts | undefined {
  // Undefined until the section is ready and has an outline. After that, another source or outline
  // gives another key.
  const key = isReady && outline ? JSON.stringify([source._id, outline]) : undefined;
  return useAsked("Summary concept matching failed", key, async (signal): Promise<SummaryConcepts> => {
    // What both prompts share. The first call sets promptVersion 2 after the spread, so that one
    // wins there; the second call keeps 1.
    const ask = { promptVersion: 1, about: [source], errorHandlers: silentAiErrors, signal };
    const [noteNames, { output }] = await Promise.all([
      conceptNamesInNotes(source),
      runAIPromptCallAsync({
        ...ask,
        promptName: "learn_page_extract_key_concepts_from_outline",
        promptVersion: 2,
        args: { outline },
      }),
    ]);
    const names = parseKeyConcepts(output);
    // With either list empty there is nothing to match, so the second prompt is skipped.
    if (names.length === 0 || noteNames.length === 0) return { names, noteNameByConcept: new Map() };
    const mapping = await runAIPromptCallAsync({
      ...ask,
      promptName: "learn_page_map_outline_concepts_to_notes_concepts",
      args: { outline_concepts: names.join("\n"), note_concepts: noteNames.join("\n") },
    });
    return { names, noteNameByConcept: parseConceptMapping(mapping.output, names, noteNames) };
  }).answer;
}

/** How many flashcards the notes of the source have on each concept, by the concept's key. */
export function useFlashcardCounts(
  source: ZibObject,
  concepts: SummaryConcepts | undefined,
): ReadonlyMap<string, number> | undefined {
  // The ids are only there for the key below: a note that comes or goes changes it. Without
  // concepts the list is empty and the notes aren't read.
  const noteIds = useReactive(
    () => (concepts?.names.length ? source.allDescendantsAsyncReactive().map(({ _id }) => _id) : []),
    [source, concepts],
    "notesOfSource",
  );
  const key = noteIds.length > 0 ? JSON.stringify([concepts?.names, noteIds]) : undefined;
  return useAsked("Summary concept card counts failed", key, () => countFlashcards(source, concepts!)).answer;
}

async function conceptsInNotes(source: ZibObject): Promise<ZibObject[]> {
  const notes = await source.allDescendantsAndZibInDescendantPortalsAsync();
  return notes.filter(({ type }) => type === ZibType.CONCEPT);
}

/** Those of private notes are nobody else's business. */
async function conceptNamesInNotes(source: ZibObject): Promise<string[]> {
  // Filtered here because these names go into the matching prompt. countFlashcards doesn't filter,
  // so cards below private notes still count.
  const shared = (await conceptsInNotes(source)).filter((concept) => !concept.getHasAncestorWithPrivatePowerup());
  return distinctConceptNames(shared.map((concept) => concept.getKeyAsString())).slice(0, MOST_NOTE_CONCEPTS);
}

async function countFlashcards(
  source: ZibObject,
  { names, noteNameByConcept }: SummaryConcepts,
): Promise<Map<string, number>> {
  const counts = new Map<string, number>();
  for (const note of await conceptsInNotes(source)) {
    const noteKey = normalizeConceptName(note.getKeyAsString());
    // A note may stand for several concepts: it matches by the outline's name or by the name the
    // mapping gave.
    const named = names.filter((name) =>
      [name, noteNameByConcept.get(name) ?? name].some((each) => normalizeConceptName(each) === noteKey),
    );
    if (named.length === 0) continue;
    // The note may have cards of its own, so it is included. The set below drops a zib that is
    // reached twice.
    const below = [note, ...(await note.allDescendantsAndZibInDescendantPortalsAsync())];
    const cards = await Promise.all(
      [...new Set(below)].map((zib) => zib.getCards({ ignorePausing: true, includeDisabled: true })),
    );
    const count = new Set(cards.flat().map(({ _id }) => _id)).size;
    for (const name of count > 0 ? named : []) {
      const conceptKey = normalizeConceptName(name);
      // Several notes can match one concept, and their counts add up: 2 cards under a note with
      // the outline's name and 3 under one with the mapped name make 5.
      counts.set(conceptKey, (counts.get(conceptKey) ?? 0) + count);
    }
  }
  return counts;
}
