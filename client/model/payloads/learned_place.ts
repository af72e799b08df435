import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";

export interface LearnedPlace {
  source: ZibObject;
  /** Of a PDF: those of the section for which the card was written, from the first on. */
  pages: readonly number[];
}

/** Of a card that was written while somebody learned from a source: it names no sentence there. */
export async function learnedPlaceOf(card: ZibObject): Promise<LearnedPlace | undefined> {
  const sourceId = card[ZibFieldKeys.LEARN_PDF_SOURCE_INFO]?.pdfId;
  const source = sourceId && (await getZibCollection(card.owner).findOneAsync(sourceId));
  if (!source) return undefined;
  const [{ sections }, above] = await Promise.all([source.getLearningContent(), card.getAncestorsAsync()]);
  const deckIds = new Set(above.map(({ _id }) => _id));
  const section = [...sections.values()].find((each) => deckIds.has(each.flashcardsDocZibId ?? ""));
  return { source, pages: [...new Set(section?.pageNumbers)].sort((a, b) => a - b) };
}
