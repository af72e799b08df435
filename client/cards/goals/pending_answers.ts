import { ReactiveMap } from "#client/runtime/reactive_map.ts";
import { resolveKnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";

/** Answers that count toward today's goal and are not written yet, by knowledge base. In this window only. */
const pendingAnswers = new ReactiveMap<string, number>("pendingDailyGoalActions");

/** Shows the answer in the goal at once. The returned function ends that, when it is written or given up. */
export function notePendingAnswer(knowledgeBaseId: string): () => void {
  const id = resolveKnowledgeBaseId(knowledgeBaseId);
  const changeBy = (delta: number) => pendingAnswers.set(id, (pendingAnswers.getNonReactive(id) ?? 0) + delta);
  changeBy(1);
  let isPending = true;
  return () => {
    if (isPending) changeBy(-1);
    isPending = false;
  };
}

export function countPendingAnswers(knowledgeBaseId: string): number {
  return pendingAnswers.get(resolveKnowledgeBaseId(knowledgeBaseId)) ?? 0;
}
