import {
  B_UNSENT_TEXTS,
  P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER,
  type StoredDocument,
  U_LAST_UPDATE_TIME,
} from "#client/records/document_fields.ts";
import { writeGuarantee } from "../../locks/write_guarantee.ts";
import type { ClientCollection } from "../client_collection.ts";
import type { ChangeSet, TakenChanges } from "../made_changes.ts";
import { type DocumentState, exchangedFields, mergeStates, newerFields } from "../merging/document_merge.ts";
import { timeOfField } from "../merging/edit_times.ts";
import type { CollectionWrites, Writers } from "./collection_writes.ts";
import { withMutationLock } from "./mutation_lock.ts";
import type { RemovedById } from "./removed_documents.ts";

/** What the backend may have had from this device before it answered. */
export interface SentBefore {
  /** No edit after that time. */
  lastSync: number;
  /** When the texts were written that it may have taken although no answer came. */
  textTimes: ReadonlySet<number>;
}

/** Takes in what other devices have written. Only the thread that exchanges documents with a backend needs it. */
export class ServerMerge<T> {
  constructor(
    private readonly collection: ClientCollection<T>,
    private readonly writes: CollectionWrites<T>,
    private readonly sent: SentBefore,
    /** What has changed is added to it. */
    private readonly received?: TakenChanges,
  ) {}

  /** Where the user has written here meanwhile, field by field the later edit stays, and goes to the backend as any other. */
  async merge(states: DocumentState[]): Promise<void> {
    const { writes } = this;
    writes.refuseIfClosed("merge into");
    for (const { doc } of states) this.collection.options.mend?.(doc);
    const writers = await writes.whenReady();
    await withMutationLock(() =>
      writeGuarantee("mergeFromServer", async () => {
        await Promise.all(states.map(({ doc }) => this.collection.findOneRawAsync(doc._id)));
        const removed = await writes.removedDocuments.find(states.map(({ doc }) => doc._id));
        const living = states.filter((state) => this.merged(state, removed).removedAt === undefined);
        await writers.linker?.allocateNumberIdsAndLoadOutgoingIDsForDocsOrChanges(
          living.map(({ doc }) => doc._id),
          living.map(({ doc }) => doc),
          "Present",
          "mutate",
          { allowAllocateNumberIds: true },
        );
        for (const state of states) this.mergeNow(state, removed, writers);
      }),
    );
  }

  private mergeNow(state: DocumentState, removed: RemovedById, writers: Writers): void {
    const { received, writes } = this;
    const id = state.doc._id;
    const own = this.collection.findOneRaw(id);
    const { doc, removedAt } = this.merged(state, removed);
    const fromServer = { fromServer: true };
    const former = own ?? removed.get(id)?.doc;
    const changes = former ? newerFields(former, state.doc) : {};
    const heard = former && this.noteUnheardTexts(former, state.doc, changes);
    if (removedAt !== undefined) {
      if (!own && former) this.renewRemoved(former, changes);
      if (!own) return;
      received?.before.set(id, { ...own, ...received.before.get(id) });
      received?.removed.push(doc);
      const asReceived = { ...exchangedFields(doc), [U_LAST_UPDATE_TIME]: removedAt };
      writes.removeNow(id, fromServer, writers, { asReceived });
    } else if (own) {
      Object.assign(changes, heard);
      const fields = Object.keys(changes);
      const before = Object.fromEntries(fields.map((field) => [field, own[field]]));
      received?.before.set(id, { ...before, ...received.before.get(id) });
      if (fields.length > 0) received?.changed.push({ _id: id, set: changes });
      const kept = this.collection.options.keepOwn?.(own, changes, state.doc);
      if (fields.length > 0) writes.updateNow(id, changes, fromServer, writers);
      if (kept) writes.updateNow(id, kept, { dontAddToUndoRedo: true }, writers);
    } else {
      const document = exchangedFields(doc);
      // Edits that were made before the removal and are not sent yet still have to be.
      const unsent = former?.[P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER];
      if (unsent) document[P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER] = unsent;
      writes.insertNow(document, { ...fromServer, stampTimes: false }, writers);
      received?.whole.push(document);
    }
  }

  /** Whoever removed it may not have known what it held: the trash offers what was written last, here or elsewhere. */
  private renewRemoved(former: StoredDocument, changes: ChangeSet): void {
    this.received?.changed.push({ _id: former._id, set: changes });
    const isInTrash = Object.keys(former).length > 1;
    if (isInTrash && Object.keys(changes).length > 0) this.writes.renewRemoved(former, changes);
  }

  private merged(state: DocumentState, removed: RemovedById): DocumentState {
    const id = state.doc._id;
    const own = this.collection.findOneRaw(id);
    const before = own ? { doc: own } : removed.get(id);
    return before ? mergeStates(before, state) : state;
  }

  /**
   * The later of two texts stays, also when the document was removed here or there. The other one may have words that nobody has taken
   * over. Answers what a living document is to remember of it.
   */
  private noteUnheardTexts(own: StoredDocument, other: StoredDocument, changes: ChangeSet): ChangeSet {
    const { received, sent } = this;
    const heard: ChangeSet = {};
    for (const field of this.collection.options.sharedTexts ?? []) {
      const [heardUntil, uploadTime] = own[B_UNSENT_TEXTS]?.[field] ?? [];
      const writtenAt = timeOfField(other, field);
      if (heardUntil === undefined || writtenAt <= heardUntil) continue;
      const isReplaced = field in changes;
      if (received && uploadTime > sent.lastSync && !sent.textTimes.has(writtenAt)) {
        const text = isReplaced ? own[field] : other[field];
        (received.unheardTexts ??= []).push({ _id: own._id, field, text });
      }
      heard[`${B_UNSENT_TEXTS}.${field}`] = isReplaced ? undefined : [writtenAt, uploadTime];
    }
    return heard;
  }
}
