import type { StoredDocument } from "#client/records/document_fields.ts";
import { nowSeconds } from "#client/runtime/waiting/app_clock.ts";
import { service } from "#libs/shared/service.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import type { DocumentPart } from "../local_store/document_part.ts";

/** What the graph keeps of a card document. Times in milliseconds. */
export interface CardDescription {
  zibId?: string;
  /** Practised now: it has an active next time. */
  isActive: boolean;
  /** Active, and its practice needs no network. */
  worksOffline: boolean;
  /** Its Zib still makes this card. */
  isWanted: boolean;
  /** No successful answer since the history began or was reset. */
  isNew: boolean;
  isNotYetLearned: boolean;
  /** A name of `masteryLevels`. */
  masteryLevel: string;
  nextTime?: number;
  staleTime?: number;
  lastRepetitionTime?: number;
}

/** Reads card documents. Whoever makes the card collection provides it, in windows and in the heavy worker. */
// Filled in client/cards/provide_cards.ts
export const cardReader = service<{
  /** Of a card document, all that the description comes from. */
  readPart: DocumentPart & { only: readonly string[] };
  describeCard(document: StoredDocument): CardDescription;
  /** The Zib that a card document, or a `$set` record for one, names. */
  zibIdOfCard(documentOrChanges: Record<string, unknown>): string | undefined;
}>("cardReader");

/** When cards count as due. The fallback knows the default settings only. */
// Filled in client/cards/provide_cards.ts
export const practiceTimes = service<{
  /** The end of today's learning day in that knowledge base, in milliseconds. */
  endOfDay(knowledgeBaseId: KnowledgeBaseId): number;
  /** Now plus the time by which cards may be practised early, in seconds. */
  queueCutoffSeconds(): number;
}>("practiceTimes", {
  endOfDay() {
    const end = new Date();
    end.setHours(end.getHours() - 4);
    end.setHours(27, 59, 59, 999);
    return end.getTime();
  },
  queueCutoffSeconds: () => nowSeconds() + 15 * 60,
});

/** Where plugins hear that what others say of a Zib has changed. */
// Filled in client/plugins/host/plugin_manager.ts
export const zibChanges = service<{ emitZibChanged(zibId: string): void }>("zibChanges", { emitZibChanged() {} });

/** Hands out number ids, so that all windows use the same for a document and never one for two. */
export interface IdSource {
  /** Numbers for new documents, for the caller alone. */
  nextBatch(owner: KnowledgeBaseId, collection: string): Promise<number[]>;
  /** The number of a document that is only named so far: the same for everybody who asks. */
  missingId(owner: KnowledgeBaseId, collection: string, id: string): Promise<number>;
}
