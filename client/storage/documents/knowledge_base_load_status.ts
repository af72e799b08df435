/*
 * Keeps one status text per knowledge base in a shared reactive map and tells from it whether the
 * knowledge base can be used.
 */
import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_id.ts";

/**
 * The setter takes any string, and one that is not listed here leaves the knowledge base usable.
 */
const UNUSABLE = new Set(["not-loaded", "unloading", "error"]);

const statusByKnowledgeBase = new ReactiveMap<KnowledgeBaseId, string>("KnowledgeBaseLoadStatus");

export function setKnowledgeBaseLoadStatus(id: KnowledgeBaseId, status: string): void {
  statusByKnowledgeBase.set(id, status);
}

function getKnowledgeBaseLoadStatus(id: KnowledgeBaseId): string | undefined {
  return statusByKnowledgeBase.get(id);
}

export function hasKnowledgeBaseLoadStatus(id: KnowledgeBaseId): boolean {
  // Read without tracking, so a computation that asks is not run again when the status changes.
  return statusByKnowledgeBase.getNonReactive(id) !== undefined;
}

export function getAllKnowledgeBaseLoadStatuses(): [KnowledgeBaseId, string][] {
  return statusByKnowledgeBase.entries();
}

/** A knowledge base of which nothing is known can be used. */
export function isKnowledgeBaseUnusable(id: KnowledgeBaseId): boolean {
  return UNUSABLE.has(getKnowledgeBaseLoadStatus(id) ?? "");
}
