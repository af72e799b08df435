import { failures } from "#client/runtime/needs.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { account, knowledgeBaseLists } from "../needs.ts";
import { type KnowledgeBaseId, type KnowledgeBaseRecord, NO_KNOWLEDGE_BASE } from "./knowledge_base_forms.ts";

const chosen = new ReactiveVar<KnowledgeBaseId | undefined>(undefined, undefined, "currentKnowledgeBaseId");

let onAsked: (() => void) | undefined;

/**
 * The knowledge base that this window shows, or "null" for none. Reactive. Until one is chosen, the account's own. A worker
 * serves windows that may show different ones: what runs there is given an id.
 */
export function currentKnowledgeBaseId(): KnowledgeBaseId {
  onAsked?.();
  return shownKnowledgeBaseId();
}

/** For workers that really mean what is on screen: in the window that has spoken last. */
export function shownKnowledgeBaseId(): KnowledgeBaseId {
  return chosen.get() || account().userId() || NO_KNOWLEDGE_BASE;
}

/** In workers. Whoever asks for the current knowledge base there is reported, once for each way that leads to it, and answered. */
export function reportWhoAsksForCurrentKnowledgeBase(): void {
  const known = new Set<string | undefined>();
  onAsked = () => {
    const error = new Error("A worker has no current knowledge base: its functions are given an id");
    if (known.has(error.stack)) return;
    known.add(error.stack);
    failures().report(error, "currentKnowledgeBaseId");
  };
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
