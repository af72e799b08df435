import type { Card } from "#client/cards/card/card_object.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { learnPdfPageGetSectionsInOrder } from "../../../plan/state/plan_sections.ts";

/** What the student wants to study today. */
export interface PickedPdfs {
  /** The newest first. */
  ids: readonly string[];
  selectedIds: readonly string[];
}

export const NO_PDFS: PickedPdfs = { ids: [], selectedIds: [] };

/** What was picked stands in front, and is what one goes on with. */
export function withPicked({ ids }: PickedPdfs, picked: readonly string[], allowsSeveral: boolean): PickedPdfs {
  const all = [...new Set([...picked, ...ids])];
  return { ids: all, selectedIds: allowsSeveral ? [...new Set(picked)] : picked.slice(0, 1) };
}

const { UploadedFile } = BuiltInPowerupCode;
const isPdf = (zib: ZibObject) => zib.hasPowerup(UploadedFile);

/** The PDFs among them, and those that stand in folders or belong to documents. */
export async function pdfsIn(picked: readonly ZibObject[]): Promise<ZibObject[]> {
  const found = await Promise.all(
    picked.map(async (zib) => {
      if (isPdf(zib)) return [zib];
      const inside = zib.isFolder() ? await zib.childrenZibAsync() : [];
      return [...inside, ...(await zib.getSourcesAsync())].filter(isPdf);
    }),
  );
  return [...new Set(found.flat())];
}

export interface PdfCardCounts {
  source: ZibObject;
  /** Ids of cards. */
  due: string[];
  all: string[];
}

/** The cards that were made of their sections. */
export function getAiTutorHomeCardCounts(sources: readonly ZibObject[]): Promise<PdfCardCounts[]> {
  return Promise.all(
    sources.map(async (source) => {
      const sections = (await learnPdfPageGetSectionsInOrder(source._id)) ?? [];
      const deckIds = sections.flatMap(({ flashcardsDocZibId }) => flashcardsDocZibId ?? []);
      const decks = await getZibCollection(source.owner).findManyAsync(deckIds);
      const cardsOf = async (onlyDueCards: boolean) => {
        const cards = await Promise.all(decks.map((deck) => deck.allCardsInDeck({ onlyDueCards })));
        return [
          ...new Set(
            cards
              .flat()
              .filter(isBegun)
              .map(({ _id }) => _id),
          ),
        ];
      };
      const [due, all] = await Promise.all([cardsOf(true), cardsOf(false)]);
      return { source, due, all };
    }),
  );
}

const isBegun = (card: Card) => !card.notYetLearned;
