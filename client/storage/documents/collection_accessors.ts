/*
 * Keeps three functions in module variables, so that callers can reach the collections without
 * importing the modules that define them. Each setter has to run before its getter is called, or
 * the getter throws. Nothing is cached here: a call goes straight on to the registered function,
 * and a second registration replaces the first.
 */
import type { KnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import type { ClientCollectionCache } from "./client_collection_cache.ts";
import type { DocumentCollection } from "./document_collection.ts";

/**
 * The way for lower code to the Zibs and cards of a knowledge base. The modules that define these collections register
 * themselves here when they load.
 */
type CollectionGetter = (knowledgeBaseId: KnowledgeBaseId) => DocumentCollection;

let zibGetter: CollectionGetter | undefined;
let cardGetter: CollectionGetter | undefined;
/**
 * Registered apart from zibGetter: having one says nothing about the other, although both getters
 * throw the same message.
 */
let zibCacheGetter: (() => ClientCollectionCache) | undefined;

export function setZibCollectionGetter(getter: CollectionGetter): void {
  zibGetter = getter;
}

export function setZibCollectionCacheGetter(getter: () => ClientCollectionCache): void {
  zibCacheGetter = getter;
}

export function setCardCollectionGetter(getter: CollectionGetter): void {
  cardGetter = getter;
}

export function getZibCollection(knowledgeBaseId: KnowledgeBaseId): DocumentCollection {
  if (!zibGetter) throw new Error("Zib collection has not been initialized.");
  return zibGetter(knowledgeBaseId);
}

export function getZibCollectionCache(): ClientCollectionCache {
  if (!zibCacheGetter) throw new Error("Zib collection has not been initialized.");
  return zibCacheGetter();
}

export function getCardCollection(knowledgeBaseId: KnowledgeBaseId): DocumentCollection {
  if (!cardGetter) throw new Error("Card collection has not been initialized.");
  return cardGetter(knowledgeBaseId);
}
