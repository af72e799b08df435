import type { StoredDocument } from "#client/records/document_fields.ts";
import { ZibFieldKeys as Z, type ZibDocument } from "#client/records/zib_fields.ts";
import { provide } from "#libs/shared/service.ts";
import { InMemoryCollection } from "../documents/in_memory_collection.ts";
import { generateId } from "../ids/document_id.ts";
import { type CardDescription, cardReader } from "./needs.ts";
import { createCardLinker, createZibLinker, getTinygraphForCurrentKB } from "./tiny_graph_cache.ts";

/** A card document in tests is its description. */
export type TestCard = Partial<CardDescription>;

export function readTestCards(): void {
  provide(cardReader, {
    readPart: { only: ["zibId", ...Object.keys(describeTestCard({})), "nextTime", "staleTime", "lastRepetitionTime"] },
    describeCard: (document) => document as unknown as CardDescription,
    zibIdOfCard: (document) => document.zibId as string | undefined,
  });
}

export const describeTestCard = (card: TestCard): TestCard => ({
  isActive: true,
  worksOffline: true,
  isWanted: true,
  isNew: false,
  isNotYetLearned: false,
  masteryLevel: "Growing",
  ...card,
});

/** A Zib as tests write it: its parent, its tags and so on by id. */
export interface TestZib {
  parent?: string;
  orderKey?: string;
  tags?: string[];
  key?: ZibDocument["key"];
  powerups?: string[];
  slots?: Record<string, string>;
  fields?: Partial<ZibDocument>;
}

export function zibDocument(_id: string, zib: TestZib): StoredDocument {
  const entries = (keys: string[] | undefined, entry: object) =>
    Object.fromEntries((keys ?? []).map((key) => [key, entry]));
  return {
    _id,
    [Z.PARENT]: zib.parent ?? null,
    [Z.PARENT_FRACTIONAL_INDEX]: zib.orderKey,
    [Z.KEY]: zib.key ?? [_id],
    [Z.TYPE_PARENT_DICT]: entries(zib.tags, { t: true }),
    [Z.APPLIED_POWERUPS]: entries(zib.powerups, { v: true }),
    [Z.POWERUP_SLOTS]: Object.fromEntries(Object.entries(zib.slots ?? {}).map(([slot, s]) => [slot, { v: { s } }])),
    ...zib.fields,
  } as unknown as StoredDocument;
}

/** For tests: the graph of a knowledge base in memory, which documents reach in the order given. */
export async function makeGraph(zibs: Record<string, TestZib>, cards: Record<string, TestCard> = {}) {
  readTestCards();
  const knowledgeBaseId = generateId();
  const collection = (collectionName: string, linker: typeof createZibLinker | typeof createCardLinker) =>
    new InMemoryCollection<StoredDocument>({
      knowledgeBaseId,
      collectionName,
      documents: [],
      transformFunction: (document) => document,
      constructTinyGraphLinker: linker,
    });
  const zibCollection = collection("quanta", createZibLinker);
  const cardCollection = collection("cards", createCardLinker);
  for (const [id, zib] of Object.entries(zibs)) await zibCollection.insert(zibDocument(id, zib));
  for (const [id, card] of Object.entries(cards)) await cardCollection.insert({ _id: id, ...describeTestCard(card) });
  const graph = getTinygraphForCurrentKB(knowledgeBaseId);
  return {
    graph,
    zibs: zibCollection,
    cards: cardCollection,
    numberOf: (id: string) => graph.zibIdToNumberIdMapper.getNumberIdFromCacheOrThrow(id, "test"),
  };
}
