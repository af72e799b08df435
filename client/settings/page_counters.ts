import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { LazyKeyedMap } from "#client/runtime/values/lazy_keyed_map.ts";
import { type KnowledgeBaseId, resolveKnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";

/** Each begins at 0 and lives as long as the page. */
class NamedCounters {
  private readonly countsByName = new LazyKeyedMap((name: string) => new ReactiveVar<number>(0, Object.is, name));

  /** Reactive. */
  get(name: string): number {
    return this.countsByName.get(name).get();
  }

  increment(name: string): void {
    const count = this.countsByName.get(name);
    count.set(count.getNonReactive() + 1);
  }
}

export const reactiveCounter = new NamedCounters();
const changesByKnowledgeBase = new NamedCounters();

/** Wakes who watches this knowledge base, after a change that no document tells of. */
export function bumpKnowledgeBaseCounter(id?: KnowledgeBaseId): void {
  changesByKnowledgeBase.increment(resolveKnowledgeBaseId(id));
}

export function watchKnowledgeBaseCounter(id?: KnowledgeBaseId): void {
  changesByKnowledgeBase.get(resolveKnowledgeBaseId(id));
}
