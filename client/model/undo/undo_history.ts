import { type StoredDocument, X_NUMBER_ID } from "#client/records/document_fields.ts";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import type { DocumentCollection } from "#client/storage/documents/document_collection.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { valueAtPath } from "#client/storage/documents/nested_fields.ts";
import {
  registerOnNextWriteGuaranteeEndsCallback,
  waitUntilFinishedAllWriteGuarantees,
  writeGuarantee,
} from "#client/storage/locks/write_guarantee.ts";

/** One write with its opposite. Absent changes stand for a document that is not there. */
interface RecordedWrite {
  collection: DocumentCollection;
  id: string;
  before: ChangeSet | undefined;
  after: ChangeSet | undefined;
  isWhole: boolean;
}

type Step = RecordedWrite[];

const MAX_STEPS = 200;

/**
 * What the user can take back. Everything that is written from the beginning of one write guarantee until none is open
 * is one step, so that one action is undone at once, whatever it changed.
 */
export class UndoHistory {
  readonly canUndo = new ReactiveVar(false);
  readonly canRedo = new ReactiveVar(false);
  private readonly undoSteps: Step[] = [];
  private readonly redoSteps: Step[] = [];
  private openStep?: Step;

  recordInsert(collection: DocumentCollection, id: string, inserted: StoredDocument): void {
    this.record({ collection, id, before: undefined, after: copyOf(inserted), isWhole: true });
  }

  recordRemoval(collection: DocumentCollection, id: string, removed: StoredDocument): void {
    this.record({ collection, id, before: copyOf(removed), after: undefined, isWhole: true });
  }

  recordUpdate(collection: DocumentCollection, id: string, changes: ChangeSet, document: StoredDocument): void {
    const before = Object.fromEntries(Object.keys(changes).map((path) => [path, valueAtPath(document, path)]));
    this.record({ collection, id, before: structuredClone(before), after: structuredClone(changes), isWhole: false });
  }

  async undo(): Promise<void> {
    // A step that is still being written would be taken back by half.
    await waitUntilFinishedAllWriteGuarantees("undo");
    const step = this.undoSteps.pop();
    if (!step) return;
    await apply(
      "undo",
      step.toReversed().map(({ before, ...write }) => ({ ...write, changes: before })),
    );
    this.redoSteps.push(step);
    this.tell();
  }

  async redo(): Promise<void> {
    await waitUntilFinishedAllWriteGuarantees("redo");
    const step = this.redoSteps.pop();
    if (!step) return;
    await apply(
      "redo",
      step.map(({ after, ...write }) => ({ ...write, changes: after })),
    );
    this.undoSteps.push(step);
    this.tell();
  }

  clear(): void {
    this.openStep = undefined;
    this.undoSteps.length = 0;
    this.redoSteps.length = 0;
    this.tell();
  }

  private record(write: RecordedWrite): void {
    // Settings and the like are no part of what the user writes.
    if (write.collection.collectionName !== "quanta") return;
    if (!this.openStep) {
      this.openStep = [];
      this.undoSteps.push(this.openStep);
      if (this.undoSteps.length > MAX_STEPS) this.undoSteps.shift();
      registerOnNextWriteGuaranteeEndsCallback(() => {
        this.openStep = undefined;
      });
    }
    this.openStep.push(write);
    this.redoSteps.length = 0;
    this.tell();
  }

  private tell(): void {
    this.canUndo.set(this.undoSteps.length > 0);
    this.canRedo.set(this.redoSteps.length > 0);
  }
}

interface WriteToApply {
  collection: DocumentCollection;
  id: string;
  changes: ChangeSet | undefined;
  isWhole: boolean;
}

async function apply(name: string, writes: WriteToApply[]): Promise<void> {
  await writeGuarantee(name, { pauseUndoRedo: true }, async () => {
    for (const { collection, id, changes, isWhole } of writes) {
      if (!changes) await collection.remove(id);
      else if (isWhole) await collection.insert(structuredClone(changes));
      else await collection.update(id, { $set: structuredClone(changes) });
    }
  });
}

/** The document as it can be inserted again. It gets a new number then. */
function copyOf(document: StoredDocument): ChangeSet {
  const { [X_NUMBER_ID]: _, ...fields } = document;
  return structuredClone(fields);
}

export const undoHistory = new UndoHistory();
