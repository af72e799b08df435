/*
 * Records the click and starts practice on the section's flashcard document; without an id, or
 * when no document is found, nothing more happens.
 */
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";

/** With the cards of the section that are there. */
export async function practiseSection(source: ZibObject, { flashcardsDocZibId }: LearnPdfSection): Promise<void> {
  // Not awaited, so that practice doesn't wait for the recording.
  void recordUsage("LearnPDFPageClickedFlashcards");
  const deck = flashcardsDocZibId && (await getZibCollection(source.owner).findOneAsync(flashcardsDocZibId));
  if (deck) await deck.practiceWithSRS();
}
