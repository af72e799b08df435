import { currentKnowledgeBaseId, setCurrentKnowledgeBaseId } from "../ids/current_knowledge_base.ts";
import { databaseNaming } from "../ids/database_name.ts";

/** What the heavy worker cannot find out by itself: a window tells it. */
export interface WorkerFacts {
  currentKnowledgeBaseId: string;
  databaseNaming: typeof databaseNaming;
}

export function gatherWorkerFacts(): WorkerFacts {
  return { currentKnowledgeBaseId: currentKnowledgeBaseId(), databaseNaming };
}

export function takeWorkerFacts(facts: WorkerFacts): void {
  Object.assign(databaseNaming, facts.databaseNaming);
  setCurrentKnowledgeBaseId(facts.currentKnowledgeBaseId);
}
