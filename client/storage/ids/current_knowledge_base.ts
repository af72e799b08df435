import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { account, knowledgeBaseLists } from "../needs.ts";
import { type KnowledgeBaseId, type KnowledgeBaseRecord, NO_KNOWLEDGE_BASE } from "./knowledge_base_forms.ts";

const chosen = new ReactiveVar<KnowledgeBaseId | undefined>(undefined, undefined, "currentKnowledgeBaseId");

/** The knowledge base that this window shows, or "null" for none. Reactive. Until one is chosen, the account's own. */
export function currentKnowledgeBaseId(): KnowledgeBaseId {
  return chosen.get() || account().userId() || NO_KNOWLEDGE_BASE;
}

export function setCurrentKnowledgeBaseId(id: KnowledgeBaseId | undefined): void {
  chosen.set(id);
}

/** The id that addresses carry: nothing while there is no knowledge base. */
export function getKnowledgeBaseOrGuestForURL(): KnowledgeBaseId | undefined {
  const id = currentKnowledgeBaseId();
  return id === NO_KNOWLEDGE_BASE ? undefined : id;
}

/** As the settings list it. The account's own one is on no list until it has a name. */
export function findKnowledgeBaseRecord(id: KnowledgeBaseId): KnowledgeBaseRecord | undefined {
  const { synced, local } = knowledgeBaseLists();
  return synced().find((record) => record._id === id) ?? local().find((record) => record._id === id);
}
