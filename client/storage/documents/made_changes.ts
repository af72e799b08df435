import type { StoredDocument } from "#client/records/document_fields.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import type { SyncData } from "./stored/sync_data.ts";

/** New values by field path. A path names nested fields with dots; an absent value removes the nested field. */
export type ChangeSet = Record<string, unknown>;

/** In a removed document that its window never read: what is noted in it. Every other one comes with all its fields. */
export const SET_IN_REMOVED = "setInRemoved";

interface Changed {
  _id: string;
  set: ChangeSet;
  /** Of texts in which several windows may write at once: what stood there for whoever wrote these. */
  writtenOn?: ChangeSet;
}

/** What one window changed in one collection during a write guarantee, on its way to the heavy worker. */
export interface MadeChanges {
  knowledgeBaseId: KnowledgeBaseId;
  collectionName: string;
  clientId: string;
  /** Counts the hand-overs of this collection by this window. */
  counter: number;
  /** Documents that were inserted or replaced. */
  whole: StoredDocument[];
  /** Only the changed fields, so that two windows can write to one document without undoing each other. */
  changed: Changed[];
  /** Of those that the window never read, `SET_IN_REMOVED` tells. */
  removed: StoredDocument[];
  /** Kept by a page that has ended. It may have been stored after all, and others may have written since. */
  isLate?: boolean;
}

/** A text that gave way to a later one of another device. Neither had heard of the other. */
export interface UnheardText {
  _id: string;
  field: string;
  text: unknown;
}

/** The same once it is merged, with the values that the changed fields, and all fields of removed and replaced documents, had before. */
export interface TakenChanges extends Pick<MadeChanges, "clientId" | "whole" | "changed" | "removed"> {
  before: Map<string, ChangeSet>;
  unheardTexts?: UnheardText[];
}

export const nothingTaken = (): TakenChanges => ({
  clientId: "",
  whole: [],
  changed: [],
  removed: [],
  before: new Map(),
});

/** What the heavy worker tells all windows, the one that made the changes too: how things stand after merging. */
export interface MergedChanges {
  knowledgeBaseId: KnowledgeBaseId;
  collectionName: string;
  documents: StoredDocument[];
  removed: StoredDocument[];
  /** The last hand-over of each window that is merged here. A window keeps what it has changed since on top. */
  answers: Record<string, number>;
  /** By window: it has changed documents that are neither stored nor removed, and is to hand them over whole. */
  unknownIds: Record<string, string[]>;
  /** Some of it has come from other devices. */
  hasServerChanges?: boolean;
  syncData?: { inMemory: SyncData; inDatabase: SyncData };
}
