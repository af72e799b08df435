import type { StoredDocument } from "#client/records/document_fields.ts";
import type { TransactionItem } from "../local_store/client_database_store.ts";
import type { DocumentPart } from "../local_store/document_part.ts";
import type { TinyGraph } from "../tinygraph/tiny_graph.ts";

/** What the graph index knows of a number id: its document is here, only others name it, or nobody uses it. */
export type NodeLoadStatus = "Present" | "Missing" | "Hole";

/** "find" for documents that were read from the local store, "mutate" for a write. */
export type LinkMode = "find" | "mutate";

export interface LinkOptions {
  skipWaitForOtherWindows?: boolean;
  allowMutateWASMGraphSetIdsToMissingOnFirstLoad?: boolean;
  allowAllocateNumberIds?: boolean;
  dontCheckForExistingIds?: boolean;
  onlyAddToCacheIfPresentOrMissing?: boolean;
  debuggingThrowOnMissingNumberIds?: boolean;
}

export interface RemoveLinkOptions {
  inInitialTinyGraphLoad?: boolean;
  fromOtherWindow?: boolean;
}

export type AddToTransaction = (item: TransactionItem) => void;

/**
 * Ties a collection to the graph index of its knowledge base. What may wait (number ids, the ids that a document names)
 * is done first; `upsert`, `update` and `remove` then change the graph at once, together with the documents.
 */
export interface Linker {
  readonly tinyGraph: TinyGraph;
  /** What the graph needs of a document. */
  readonly linkedPart: DocumentPart;
  /** Whether there are links to these documents. */
  readonly isNamedByOthers: boolean;

  /** Brings documents that already carry a number id, and everything they name, into reach of the graph. */
  onFindAllocateIdsAndEnsureIdsInCacheAndLoadOutgoingAndExistingIdsForDocs(
    documents: StoredDocument[],
    mode: LinkMode,
    debugName: string,
    options?: LinkOptions,
  ): Promise<void>;
  /** Looks an id up that somebody has brought along. Before a write has its turn: then many share one look. */
  meet(id: string): Promise<void>;
  /** Gives the ids, and everything that the documents or `$set` records name, number ids. */
  allocateNumberIdsAndLoadOutgoingIDsForDocsOrChanges(
    ids: string[],
    documentsOrChanges: Record<string, unknown>[],
    status: NodeLoadStatus,
    mode: LinkMode,
    options?: LinkOptions,
  ): Promise<void>;

  /** Whether the graph can link the document at once, since all that it names is in reach. */
  canLinkAtOnce(document: StoredDocument): boolean;
  upsert(document: StoredDocument): number;
  update(id: string, document: StoredDocument): void;
  remove(id: string, numberId: number, options?: RemoveLinkOptions): void;
  /** While the graph loads: only documents with these numbers are there. */
  removeAllBut(numberIds: ReadonlySet<number>): void;

  ensureCapacityUpToNumberId(numberId: number): void;
  getNodeLoadStatus(numberId: number): NodeLoadStatus;
  setNodeLoadStatus(id: string, numberId: number, status: NodeLoadStatus): void;
  storeIdInMemoryCache(id: string, numberId: number, reason: string, debug?: string): void;
  /** When the stored graph was last brought level with the local store, 0 if it never was. */
  getLastFlushedTime(): number;

  prepFlushToDatabaseStore(): void;
  flushToDatabaseStore(add: AddToTransaction): void;
  numItemsToSave(): number;
  numItemsToSaveThisBatch(): number;
}
