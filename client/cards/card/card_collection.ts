/*
 * Gives each knowledge base its card collection, through one cache keyed by the knowledge base's
 * id. Collections backed by the database are built by the factory given to the cache, while those
 * that live in memory are put into it from outside, so `Cards` finds both kinds in the same way.
 * Loading the module also registers the lookup with the collection accessors, which is how card
 * objects reach their own collection.
 */
import { CARD_COLLECTION_NAME, CardFieldKeys, HISTORY_LAST_UPDATED_TIME } from "#client/records/card_fields.ts";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { ClientCollection } from "#client/storage/documents/client_collection.ts";
import { ClientCollectionCache } from "#client/storage/documents/client_collection_cache.ts";
import { setCardCollectionGetter } from "#client/storage/documents/collection_accessors.ts";
import type { DocumentCollection } from "#client/storage/documents/document_collection.ts";
import type { Linker } from "#client/storage/documents/linker.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { OwnershipLevel } from "#client/storage/ids/ownership.ts";
import { getCardBackgroundJobManager } from "#client/storage/jobs/background_jobs.ts";
import { isWorker } from "#client/storage/locks/storage_mode.ts";
import { createCardLinker } from "#client/storage/tinygraph/tiny_graph_cache.ts";
import { type Card, MakeCardObject } from "./card_object.ts";
import { withUnheardAnswers } from "./unheard_answers.ts";

/** Fields by which cards in memory are looked up. */
export const indexedCardFields: string[] = [CardFieldKeys.ZIB_ID, CardFieldKeys.SINGLETON_KEY];

/** For the heavy worker, which merges what windows write. It has them before the first answer comes. */
const crossedAnswers = isWorker ? import("./crossed_answers.ts") : undefined;

const collections = new ClientCollectionCache<ClientCollection<Card>>(
  CARD_COLLECTION_NAME,
  OwnershipLevel.KNOWLEDGEBASE,
  (owner) =>
    new ClientCollection<Card>({
      collectionName: CARD_COLLECTION_NAME,
      owner,
      ownershipLevel: OwnershipLevel.KNOWLEDGEBASE,
      transformFunction: MakeCardObject,
      schema: { [CardFieldKeys.HISTORY]: { updateTimeField: HISTORY_LAST_UPDATED_TIME } },
      indexedFields: indexedCardFields,
      lazyLoadFromDatabaseStore: true,
      constructTinyGraphLinker: createCardLinker,
      getBackgroundJobManager: getCardBackgroundJobManager,
      // Outside the worker `crossedAnswers` is undefined, so this settles nothing and gives an
      // empty list. In the worker it waits for the import first.
      settleCrossed: async (...taken) => (await crossedAnswers)?.settleCrossedAnswers(...taken) ?? [],
      keepOwn: withUnheardAnswers,
    }),
);

// `card_object.ts` goes through this getter because importing `Cards` there would close an import
// cycle.
setCardCollectionGetter((knowledgeBaseId) => collections.lookup(knowledgeBaseId));

export interface CardCollection extends DocumentCollection<Card> {
  getTinyGraphLinker(): Promise<Linker | undefined>;
  /** Knowledge bases that live in memory only have none. */
  recallRemovals?(ids: string[]): Promise<StoredDocument[]>;
}

/** The cards of a knowledge base. */
export function Cards(knowledgeBaseId = currentKnowledgeBaseId()): CardCollection {
  // The default is worked out at each call, so for a card at hand pass its `owner`.
  return collections.lookup(knowledgeBaseId);
}

/** For knowledge bases that live in memory only. */
export function addCardCollectionToCollectionCache(knowledgeBaseId: string, collection: object): void {
  // The cast only satisfies the compiler: an in-memory collection need not have all that
  // `ClientCollection` has, hence the optional `recallRemovals`.
  collections.setCollection(knowledgeBaseId, collection as ClientCollection<Card>);
}
