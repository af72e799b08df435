import { useEffect, useState } from "react";
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { Cards } from "#client/cards/card/card_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { parseConceptMapping, parseKeyConcepts } from "../text/enrichment_replies.ts";
import { type ConceptCards, conceptNamesInNotes, findFlashcards, type SummaryConcepts } from "./note_concepts.ts";
import { useAsked } from "./use_asked.ts";

/** All notes below the source are read for it, and an import or a practice changes one card after the other. */
const COUNT_AFTER_MS = 500;

/** The concepts of a section, and which of them the notes of the source have already. */
export function useConcepts(source: ZibObject, outline: string, isReady: boolean): SummaryConcepts | undefined {
  const key = isReady && outline ? JSON.stringify([source._id, outline]) : undefined;
  return useAsked("Summary concept matching failed", key, async (signal): Promise<SummaryConcepts> => {
    const ask = { promptVersion: 1, about: [source] as const, errorHandlers: silentAiErrors, signal };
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
    if (names.length === 0 || noteNames.length === 0) return { names, noteNameByConcept: new Map() };
    const mapping = await runAIPromptCallAsync({
      ...ask,
      promptName: "learn_page_map_outline_concepts_to_notes_concepts",
      args: { outline_concepts: names.join("\n"), note_concepts: noteNames.join("\n") },
    });
    return { names, noteNameByConcept: parseConceptMapping(mapping.output, names, noteNames) };
  }).answer;
}

/** The flashcards that the notes of the source have on each concept, by the concept's key. */
export function useConceptCards(
  source: ZibObject,
  concepts: SummaryConcepts | undefined,
): ReadonlyMap<string, ConceptCards> | undefined {
  const noteIds = useReactive(
    () =>
      concepts?.names.length && UserDataStore.enableFlashcardFeatures.get()
        ? source.allDescendantsAsyncReactive().map(({ _id }) => _id)
        : [],
    [source, concepts],
    "notesOfSource",
  );
  const key = JSON.stringify(noteIds);
  // A new note has its cards a little later.
  const [changes, setChanges] = useState(0);
  useEffect(() => {
    const timer = new NamedTimer("countConceptCards", () => setChanges((n) => n + 1), COUNT_AFTER_MS);
    const endListening = Cards(source.owner).ReactiveStore.changes.addListener(() => timer.startOrRestart());
    return () => {
      endListening();
      timer.cancel();
    };
  }, [source]);
  return useAsync(
    async () => (concepts && noteIds.length > 0 ? findFlashcards(source, concepts) : undefined),
    [source, concepts, key, changes],
  );
}
