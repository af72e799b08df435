import { useEffect, useState } from "react";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { DocumentChange } from "#client/storage/documents/reactive_store.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { getTinygraphForCurrentKB } from "#client/storage/tinygraph/tiny_graph_cache.ts";

export interface GraphQuestion<T> {
  ask(graph: TinyGraph): T | Promise<T>;
  /** Whether the answer may be another one after the change. It is asked of every write, so it must be quick. */
  isConcernedBy(change: DocumentChange, answer: T): boolean;
  /** One action writes several fields, and they are answered together. */
  delayMs: number;
}

/** What the graph index answers, kept up to date. Nothing until it has loaded. The question is a constant of its module. */
export function useGraphAnswer<T>(question: GraphQuestion<T>): T | undefined {
  const [answer, setAnswer] = useState<T>();
  useEffect(() => {
    let latest: T | undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isOver = false;
    const { ReactiveStore } = getZibCollection(CURRENT_KNOWLEDGE_BASE);
    const graph = getTinygraphForCurrentKB();

    async function ask(): Promise<void> {
      timer = undefined;
      await graph.waitUntilLoaded();
      const next = await question.ask(graph);
      if (isOver) return;
      latest = next;
      setAnswer(() => next);
    }
    const stopListening = ReactiveStore.changes.addListener((change) => {
      if (!timer && latest !== undefined && question.isConcernedBy(change, latest)) {
        timer = setTimeout(ask, question.delayMs);
      }
    });
    void ask();
    return () => {
      isOver = true;
      clearTimeout(timer);
      stopListening();
    };
  }, [question]);
  return answer;
}
