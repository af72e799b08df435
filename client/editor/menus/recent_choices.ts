/*
 * Remembers the ids of chosen notes in synced settings and turns them into search hits. A choice
 * made again moves to the front instead of standing there twice, and the order of the stored ids
 * is the order of the hits.
 */
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { hitOf, type ZibHit } from "#client/search/search_hits.ts";
import { createSetting, type SettingDefinition } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";

const MOST_KEPT = 10;

/** What the user chose last in menus at the caret: what is offered before anything is typed. */
export class RecentChoices {
  private readonly stored: SettingDefinition<readonly string[] | undefined>;

  constructor(key: string) {
    this.stored = createSetting<readonly string[]>({ key, syncType: SettingSyncType.Sync });
  }

  /** The latest comes first. */
  add(zibId: string): void {
    const others = this.ids.filter((id) => id !== zibId);
    // With ten ids stored, a new one pushes out the last.
    void this.stored.set([zibId, ...others].slice(0, MOST_KEPT));
  }

  async hits(knowledgeBaseId: KnowledgeBaseId): Promise<ZibHit[]> {
    const zibs = await getZibCollection(knowledgeBaseId).findManyAsync([...this.ids]);
    // The order of the answer isn't relied on: the stored ids decide.
    return zibs.sort((a, b) => this.ids.indexOf(a._id) - this.ids.indexOf(b._id)).map(hitOf);
  }

  private get ids(): readonly string[] {
    return this.stored.getNonReactive() ?? [];
  }
}

/**
 * The key names the stored list, so another key would begin with an empty one.
 */
export const recentReferences = new RecentChoices("recentlyReferencedZibs");
export const recentTags = new RecentChoices("recentlyUsedTags");
export const recentPortals = new RecentChoices("recentlyCreatedPortalTo");
