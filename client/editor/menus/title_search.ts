/*
 * Answers a query in one synchronous pass over the notes of the current knowledge base, and
 * publishes the query together with its hits in `state`.
 */
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import type { SearchHit, ZibHit } from "#client/search/search_hits.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import type { NoteSearch } from "./note_menu.ts";

/** Finds notes in memory by how their titles begin. */
export class TitleSearch implements NoteSearch {
  readonly state = new ReactiveVar<{ query: string; hits: readonly SearchHit[] }>({ query: "", hits: [] });

  setQuery(query: string): void {
    const sought = query.trim().toLowerCase();
    const hits: SearchHit[] = [];
    // Takes the first six matches in the order of the collection. An empty query matches every
    // note that has a title.
    for (const zib of getZibCollection(CURRENT_KNOWLEDGE_BASE).find({}).fetch()) {
      if (hits.length === 6) break;
      const text = zib.getKeyAsString();
      if (!text.toLowerCase().startsWith(sought) || !text) continue;
      hits.push({
        type: "zib",
        zibId: zib._id,
        text,
        path: [],
        isDocument: zib.isTaggedAsDocument(),
      } as unknown as ZibHit);
    }
    // With "Pa" typed and only "Paris" found, a new note "Pa" is offered last, in the case it was
    // typed.
    if (sought && !hits.some((hit) => hit.text.toLowerCase() === sought))
      hits.push({ type: "newZib", text: query.trim() });
    this.state.set({ query, hits });
  }

  /**
   * Nothing is pending, since `setQuery` has finished by the time it returns.
   */
  async settled(): Promise<readonly SearchHit[]> {
    return this.state.getNonReactive().hits;
  }

  dispose(): void {}
}
