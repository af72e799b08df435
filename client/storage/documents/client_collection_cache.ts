import { type KnowledgeBaseId, resolveKnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import { OwnershipLevel } from "../ids/ownership.ts";
import type { DocumentCollection } from "./document_collection.ts";

const registeredCaches: ClientCollectionCache[] = [];

/** One kind of collection: from each owner to its collection, which is made at the first look. */
export class ClientCollectionCache<C extends DocumentCollection = DocumentCollection> {
  private readonly collectionsByOwner = new Map<KnowledgeBaseId, C>();
  private readonly ownersInProgress = new Set<KnowledgeBaseId>();

  constructor(
    readonly collectionName: string,
    readonly ownershipLevel: OwnershipLevel,
    private readonly create: (owner: KnowledgeBaseId) => C,
  ) {
    registeredCaches.push(this as unknown as ClientCollectionCache);
  }

  has(owner: KnowledgeBaseId): boolean {
    return this.collectionsByOwner.has(resolveKnowledgeBaseId(owner));
  }

  getIfExists(owner: KnowledgeBaseId): C | undefined {
    return this.collectionsByOwner.get(resolveKnowledgeBaseId(owner));
  }

  lookup(owner: KnowledgeBaseId): C {
    const id = resolveKnowledgeBaseId(owner);
    const existing = this.collectionsByOwner.get(id);
    if (existing) return existing;
    if (this.ownersInProgress.has(id)) {
      throw new Error(`The collection ${this.collectionName} of ${id} was asked for while it was being made`);
    }
    this.ownersInProgress.add(id);
    try {
      const created = this.create(id);
      this.collectionsByOwner.set(id, created);
      return created;
    } finally {
      this.ownersInProgress.delete(id);
    }
  }

  getOrCreateClientCollection(owner: KnowledgeBaseId): C {
    return this.lookup(owner);
  }

  getOrCreateClientCollectionIfNotInProgress(owner: KnowledgeBaseId): C | undefined {
    return this.ownersInProgress.has(resolveKnowledgeBaseId(owner)) ? undefined : this.lookup(owner);
  }

  /** Puts a collection in place of the one that would be made, for knowledge bases that live in memory. */
  setCollection(owner: KnowledgeBaseId, collection: C): void {
    this.collectionsByOwner.set(resolveKnowledgeBaseId(owner), collection);
  }

  closeAndUnregisterFromCache(owner: KnowledgeBaseId): void {
    const id = resolveKnowledgeBaseId(owner);
    this.collectionsByOwner.get(id)?.close();
    this.collectionsByOwner.delete(id);
  }
}

export function getAllRegisteredClientCollectionCaches(): readonly ClientCollectionCache[] {
  return registeredCaches;
}

/** Makes the collections that every knowledge base has, so that the heavy worker serves each of them. */
export function createCollectionsOfKnowledgeBase(owner: KnowledgeBaseId): void {
  for (const cache of registeredCaches) {
    if (cache.ownershipLevel !== OwnershipLevel.BROWSER) cache.getOrCreateClientCollectionIfNotInProgress(owner);
  }
}
