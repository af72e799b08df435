/*
 * Loads a deck and turns its cards into questions that can be answered by choosing. The deck comes
 * first, as its owner is needed to load the cards; then the notes that the texts refer to are
 * loaded, and only after that are both sides turned into plain text. Cards that don't fit are
 * dropped silently, so the result can be shorter than the list of ids, or empty. The remaining
 * cards also lead back to the section that the deck belongs to.
 */
import { loadQueueCards } from "#client/cards/card_set/queue_card_data.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import { loadReferencedZibs } from "#client/model/rich_text/plain_text.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BACKWARD_CARD_TYPE, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { findLearningSource } from "../../plan/state/source_state.ts";
import type { ChoiceCard } from "./rounds.ts";

/** A card with both sides, of which one can be chosen among others. */
export interface LearnMCQCard extends ChoiceCard {
  deckId: string;
  zib: ZibObject;
  question: RichText;
  answer: RichText;
  /**
   * The plain text of the question, trimmed and never empty: cards without words on either side
   * are left out.
   */
  questionText: string;
}

/** What a deck was written from. */
export interface OriginOfDeck {
  source: ZibObject;
  section: LearnPdfSection;
}

/** The cards of a deck that can be asked so. Clozes and lists can't: other answers would not fit them. */
export async function loadLearnMCQCards(
  deckId: string,
  cardIds?: readonly string[],
): Promise<{ deckName: string; cards: LearnMCQCard[]; origin?: OriginOfDeck } | undefined> {
  const deck = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(deckId);
  if (!deck) return undefined;
  // Given ids are taken as they are, even an empty list. Without them the whole deck is asked, not
  // just what is due.
  const ids = cardIds ?? (await deck.allCardIdsInDeck({ onlyDueCards: false, includeNeedToLearnCards: true }));
  const found = await loadQueueCards(ids, deck.owner);
  // An answer may be nothing but the name of a note.
  await loadReferencedZibs(
    [deck, ...found.map(({ q }) => q)].flatMap((zib) => zib.getText()),
    deck.owner,
  );
  const cards = found.flatMap(({ cardId, cardType, q }): LearnMCQCard[] => {
    const [front, back] = [q.key ?? [], q.value ?? []];
    if (cardType !== FORWARD_CARD_TYPE && cardType !== BACKWARD_CARD_TYPE) return [];
    // A backward card swaps the sides: with key "Ice" and value "Frozen water" it asks "Frozen
    // water" and expects "Ice".
    const [question, answer] = cardType === FORWARD_CARD_TYPE ? [front, back] : [back, front];
    // Beside others it would be known by its picture alone.
    if (answer.some(isRichTextImageItem)) return [];
    const textOf = (text: RichText) => RichTextStore.toString(text, { knowledgeBaseId: q.owner }).trim();
    const [questionText, answerText] = [textOf(question), textOf(answer)];
    // Tested after the conversion to text, since rich text can have elements and still give no
    // words.
    return questionText && answerText
      ? [{ id: cardId, deckId, zib: q, question, answer, questionText, answerText }]
      : [];
  });
  return { deckName: titleOrUntitled(deck), cards, origin: await originOf(deckId, cards) };
}

/**
 * Looks at the first usable card only and takes it to speak for the deck. Without cards, or where
 * that card names no source, there is no origin.
 */
async function originOf(deckId: string, [card]: readonly LearnMCQCard[]): Promise<OriginOfDeck | undefined> {
  const sourceId = card?.zib[ZibFieldKeys.LEARN_PDF_SOURCE_INFO]?.pdfId;
  const source = sourceId ? await findLearningSource(sourceId) : undefined;
  const { sections } = (await source?.getLearningContent()) ?? {};
  // The card names just the source. The section is the one whose flashcard document is this deck;
  // if none is, the origin stays undefined.
  const section = [...(sections?.values() ?? [])].find(({ flashcardsDocZibId }) => flashcardsDocZibId === deckId);
  return source && section && { source, section };
}
