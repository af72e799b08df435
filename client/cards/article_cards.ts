import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { createZibCollectionInMemory } from "#client/model/zib/zibs_in_memory.ts";
import {
  CARD_COLLECTION_NAME,
  CardFieldKeys,
  type CardFields,
  type SubCardScore,
} from "#client/records/card_fields.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import type { ZibDocument } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { createNestedSetting, createSetting } from "#client/settings/setting_definition.ts";
import type { Modifier } from "#client/storage/documents/document_collection.ts";
import { InMemoryCollection } from "#client/storage/documents/in_memory_collection.ts";
import { SettingSyncType, storesLoadState } from "#client/storage/documents/settings_stores.ts";
import { ARTICLE_KNOWLEDGE_BASE_PREFIX } from "#client/storage/ids/knowledge_base_forms.ts";
import { BackgroundJobs } from "#client/storage/jobs/background_jobs.ts";
import { createCardLinker } from "#client/storage/tinygraph/tiny_graph_cache.ts";
import { addCardCollectionToCollectionCache, indexedCardFields } from "./card/card_collection.ts";
import { overrideSetRepetitionHistory } from "./card/card_history.ts";
import { type Card, MakeCardObject } from "./card/card_object.ts";
import { ensureCardsExistForZib } from "./card_set/ensure_cards.ts";

/** One version of a published article, as its readers get it. */
export interface ArticleVersion {
  _id: string;
  articleId: string;
  title: string;
  rootZibId: string;
  zib: ZibDocument[];
}

interface PracticedArticle {
  articleId: string;
  title: string;
  lastPracticed: number;
  cardsCount: number;
}

/** What the account remembers of a card whose article is in memory only while somebody reads it. */
const REMEMBERED = [
  CardFieldKeys.ACTIVE_NEXT_TIME,
  CardFieldKeys.NEXT_TIME,
  CardFieldKeys.NEXT_TIME_EXPLANATION,
  CardFieldKeys.HISTORY,
  CardFieldKeys.TIMES_WRONG_IN_ROW,
] as const;
const MOST_ARTICLES = 20;

const sharedArticleSRSData = createNestedSetting<Partial<CardFields>>({
  key: "sharedArticleSRSData",
  syncType: SettingSyncType.Sync,
});
const recentlyPracticedArticles = createSetting<PracticedArticle[]>({
  key: "recentlyPracticedArticles",
  syncType: SettingSyncType.Sync,
  defaultValue: [],
});

/** The notes of an article that somebody reads. What it lacks shows from `fallbackCollection`. */
export function openArticle(
  { _id, zib }: ArticleVersion,
  fallbackCollection?: InMemoryCollection<ZibObject>,
): InMemoryCollection<ZibObject> {
  return createZibCollectionInMemory(ARTICLE_KNOWLEDGE_BASE_PREFIX + _id, { documents: zib, fallbackCollection });
}

/** The cards of a knowledge base that lives in memory. */
export class InMemoryCardCollection extends InMemoryCollection<Card> {
  constructor(knowledgeBaseId: string) {
    super({
      knowledgeBaseId,
      collectionName: CARD_COLLECTION_NAME,
      indexedFields: indexedCardFields,
      documents: [],
      transformFunction: MakeCardObject,
      constructTinyGraphLinker: createCardLinker,
    });
    addCardCollectionToCollectionCache(this.owner, this);
  }
}

/** The cards of an article. How well the reader knows them is kept in the account, for the next time. */
export class ArticleCardCollection extends InMemoryCardCollection {
  private zibs?: InMemoryCollection<ZibObject>;

  constructor(private readonly article: ArticleVersion) {
    super(ARTICLE_KNOWLEDGE_BASE_PREFIX + article._id);
  }

  /** Makes the cards that the notes ask for. */
  async loadCards(zibs: InMemoryCollection<ZibObject>): Promise<void> {
    this.zibs = zibs;
    await zibs.waitUntilReactiveStoreLoaded();
    await BackgroundJobs.flushAllBackgroundJobs("loadCards");
    for (const zib of zibs.findAllNonReactive()) await ensureCardsExistForZib(zib);
    await this.importPersistedSRSData();
  }

  override async update(id: string, modifier: Modifier): Promise<void> {
    await super.update(id, modifier);
    const card = this.findOneRaw(id) as CardFields | undefined;
    // Other fields also change when the cards are made.
    if (!card || !(CardFieldKeys.HISTORY in modifier.$set)) return;
    const remembered = Object.fromEntries(REMEMBERED.map((field) => [field, card[field] ?? null]));
    await sharedArticleSRSData.setNested(this.getSharedDataKey(card), remembered as Partial<CardFields>);
    void this.notePractice();
  }

  getSharedDataKey({ zibId, cardType }: Pick<CardFields, "zibId" | "cardType">): string {
    return [this.article._id, zibId, cardType].join("-");
  }

  private async importPersistedSRSData(): Promise<void> {
    await storesLoadState.waitUntilLoaded({ stores: [SettingSyncType.Sync] });
    const latest = latestByNote();
    for (const card of this.ReactiveStore.everyRawDoc()) {
      const key = this.getSharedDataKey(card as unknown as CardFields);
      const remembered = sharedArticleSRSData.getNested(key) ?? latest.get(key.slice(this.article._id.length + 1));
      if (remembered) await super.update(card._id, { $set: { ...remembered } });
    }
  }

  /** Newest first, each article once. */
  private async notePractice(): Promise<void> {
    const { articleId, title, rootZibId } = this.article;
    const root = this.zibs?.findOneRaw(rootZibId)?.[X_NUMBER_ID];
    const count =
      root && this.getTinyGraphSyncOrThrow().countCardsInDeckInQueue(root, { includeNeedToLearnCards: true });
    await recentlyPracticedArticles.set((articles) => {
      const before = articles.find((other) => other.articleId === articleId);
      const cardsCount = count ?? before?.cardsCount ?? 0;
      const others = articles.filter((other) => other !== before);
      return [{ articleId, title, lastPracticed: currentTimeMs(), cardsCount }, ...others].slice(0, MOST_ARTICLES);
    });
  }
}

/**
 * Notes of an article have been taken over, by the ids that they have there. What the reader has learnt of their cards goes on
 * with the copies.
 */
export async function goOnWithCopies(copies: ReadonlyMap<string, ZibObject>): Promise<void> {
  await storesLoadState.waitUntilLoaded({ stores: [SettingSyncType.Sync] });
  const latest = latestByNote();
  const ofCopy = (line: SubCardScore) =>
    copies.has(line.zibId) ? { ...line, zibId: copies.get(line.zibId)!._id } : [];
  for (const [sourceId, zib] of copies) {
    for (const type of zib.cardTypesInZibThatShouldExist()) {
      const history = latest.get([sourceId, type].join("-"))?.[CardFieldKeys.HISTORY];
      if (!history?.length) continue;
      await ensureCardsExistForZib(zib);
      const card = await zib.getCardByCardTypeAsync(type);
      const withLines = history.map(({ subCardScores, ...entry }) => ({
        ...entry,
        // One that was not taken along would be due for ever.
        ...(subCardScores && { subCardScores: subCardScores.flatMap(ofCopy) }),
      }));
      if (card) await overrideSetRepetitionHistory(card, withLines);
    }
  }
}

/**
 * What is remembered of cards in any version of their article, by what follows the version in a key. Each correction makes another
 * version, in which the notes keep their ids.
 */
function latestByNote(): ReadonlyMap<string, Partial<CardFields>> {
  const latest = new Map<string, Partial<CardFields>>();
  const timeOf = (remembered: Partial<CardFields> | undefined) =>
    remembered?.[CardFieldKeys.HISTORY]?.at(-1)?.date ?? 0;
  for (const [key, { v: remembered }] of Object.entries(sharedArticleSRSData.getNestedDict() ?? {})) {
    // The id of a version may have the same sign in it.
    for (let at = key.indexOf("-"); remembered && at >= 0; at = key.indexOf("-", at + 1)) {
      const end = key.slice(at + 1);
      if (timeOf(remembered) > timeOf(latest.get(end))) latest.set(end, remembered);
    }
  }
  return latest;
}
