/*
 * Takes what a window knows about the knowledge base, the database names and the sign-in over into
 * the heavy worker, which sets its own copies from it.
 */
import { type SignIn, SignInStore } from "../backend/sign_in.ts";
import { currentKnowledgeBaseId, setCurrentKnowledgeBaseId } from "../ids/current_knowledge_base.ts";
import { databaseNaming } from "../ids/database_name.ts";

/** What the heavy worker cannot find out by itself: a window tells it. */
export interface WorkerFacts {
  currentKnowledgeBaseId: string;
  databaseNaming: typeof databaseNaming;
  signIn: SignIn | undefined;
}

export function gatherWorkerFacts(): WorkerFacts {
  return { currentKnowledgeBaseId: currentKnowledgeBaseId(), databaseNaming, signIn: SignInStore.get() };
}

export function takeWorkerFacts(facts: WorkerFacts): void {
  // Filled in place, so every module that imported this object sees the new names.
  Object.assign(databaseNaming, facts.databaseNaming);
  SignInStore.set(facts.signIn);
  setCurrentKnowledgeBaseId(facts.currentKnowledgeBaseId);
}
