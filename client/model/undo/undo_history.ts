import type { StoredDocument } from "#client/records/document_fields.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { failures } from "#client/runtime/needs.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import type { DocumentCollection } from "#client/storage/documents/document_collection.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { valueAtPath } from "#client/storage/documents/nested_fields.ts";
import { beginWritingApart, isWrittenApart } from "#client/storage/locks/undo_pause.ts";
import {
  registerOnNextWriteGuaranteeEndsCallback,
  type WriteBody,
  waitUntilFinishedAllWriteGuarantees,
  writeGuarantee,
} from "#client/storage/locks/write_guarantee.ts";
import { SimpleFlag } from "#libs/shared/simple_flag.ts";
import type { LineText } from "../lines/needs.ts";
import { toasts, undoFocus, type WrittenNote } from "../needs.ts";
import { copyOf, copyOfChanges } from "./copies.ts";

/** One write with its opposite. Absent changes stand for a document that is not there. */
export interface RecordedWrite extends WrittenNote {
  isWhole: boolean;
  /** A removal whose document nobody has read: `before` is empty until the trash is asked. */
  isUnread?: boolean;
  /** Of a removal: what was noted in the document as it went, such as the reason. */
  setInRemoved?: ChangeSet;
}

interface Step {
  begunAt: number;
  writes: RecordedWrite[];
  focusBefore: unknown;
  focusAfter?: unknown;
  hasFailed?: boolean;
  followers: StepFollower[];
}

export type DescribedStep = Readonly<Pick<Step, "begunAt" | "focusBefore" | "writes">>;

/** What follows from a step behind its writes, such as a plan that is worked out from them. */
export interface StepFollower {
  undone(): void;
  redone(): void;
}

export interface WrittenApart<T> {
  result: T;
  /** Takes all of it back, but for what somebody has gone on with. Nothing where nothing was written. */
  takeBack?(): Promise<void>;
}

const { IS_COLLAPSED, KEY, PORTAL_EXPANDED_ZIB, VALUE } = ZibFieldKeys;
const MAX_STEPS = 1000;
const AT_ONCE = 50;
const NOT_RECORDED = { dontAddToUndoRedo: true };

/**
 * What the user can take back. Everything that is written from the beginning of one write guarantee until none is open
 * is one step, so that one action is undone at once, whatever it changed.
 */
class UndoHistory {
  readonly canUndo = new ReactiveVar(false);
  readonly canRedo = new ReactiveVar(false);
  private readonly undoSteps: Step[] = [];
  private readonly redoSteps: Step[] = [];
  private openStep?: Step;
  /** What is written apart now. It is in neither list. */
  private lateStep?: Step;
  private readonly writingApart = new SimpleFlag("undoHistory.apart");
  private cardRecorders = 0;
  /** A held key asks for many steps at once. They go in their order, or the way back would have another one. */
  private readonly travelling = new SimpleFlag("undoHistory");

  recordInsert(collection: DocumentCollection, id: string, inserted: StoredDocument): void {
    this.record({ collection, id, before: undefined, after: copyOf(inserted), isWhole: true });
  }

  recordRemoval(
    collection: DocumentCollection,
    id: string,
    removed: StoredDocument | undefined,
    setInRemoved?: ChangeSet,
  ): void {
    // Nobody writes to it any more. What is in it needs no copy, which would take longest when thousands go at once.
    const write = { collection, id, before: { ...removed }, after: undefined, isWhole: true };
    this.record({ ...write, isUnread: !removed, setInRemoved });
  }

  recordUpdate(collection: DocumentCollection, id: string, changes: ChangeSet, document: StoredDocument): void {
    const before = Object.fromEntries(Object.keys(changes).map((path) => [path, valueAtPath(document, path)]));
    this.record({ collection, id, before: copyOfChanges(before), after: copyOfChanges(changes), isWhole: false });
  }

  /**
   * What the body does to cards belongs to the step too: they leave and move with their notes, and must come back with
   * them. Otherwise the user takes back writing, not learning.
   */
  async includingCards(body: () => Promise<void>): Promise<void> {
    this.cardRecorders++;
    try {
      await body();
    } finally {
      this.cardRecorders--;
    }
  }

  /**
   * For what is written later or unasked, such as the notes of an assistant: the next undo is for what the user has done
   * since, and redo stays. It takes turns with edits of the user. So never call it within a write, and write typed texts
   * before, if the body needs them.
   */
  apart<T>(name: string, body: WriteBody<T>): Promise<WrittenApart<T>> {
    return this.writingApart.withLock(async () => {
      const end = await beginWritingApart();
      const step: Step = { begunAt: currentTimeMs(), writes: [], focusBefore: undefined, followers: [] };
      this.lateStep = step;
      try {
        const result = await writeGuarantee(name, body);
        return { result, takeBack: step.writes.length > 0 ? () => this.takeBackApart(step) : undefined };
      } finally {
        this.lateStep = undefined;
        end();
      }
    });
  }

  private takeBackApart(step: Step): Promise<void> {
    return this.travelling.withLock(async () => {
      await waitUntilFinishedAllWriteGuarantees("takeBackApart");
      await this.takeStep([step], async () => {
        await unwrite(step);
        for (const { undone } of step.followers.toReversed()) undone();
      });
    });
  }

  /** For those who look for faults. `active`: the one that is being written. */
  describe(): { active?: DescribedStep; undo: readonly DescribedStep[]; redo: readonly DescribedStep[] } {
    return { active: this.openStep, undo: this.undoSteps, redo: this.redoSteps };
  }

  /** What `undo` would take back, to be told from other steps. */
  get lastStep(): object | undefined {
    return this.undoSteps.at(-1);
  }

  /** For the step that is being written. Answers whether there is one. */
  followStep(follower: StepFollower): boolean {
    const step = isWrittenApart() ? this.lateStep : this.openStep;
    step?.followers.push(follower);
    return !!step;
  }

  /**
   * Called in a write guarantee. What is written there belongs to the step that has made the note, unless something else came
   * since: to the user both are one action.
   */
  continueMakingOf(id: string): void {
    this.goOnIfLast((write) => write.id === id && !write.before);
  }

  /** The same for the step that has written the text of the note. */
  continueWritingOf(id: string): void {
    this.goOnIfLast(({ id: written, after }) => written === id && !!after && (KEY in after || VALUE in after));
  }

  private goOnIfLast(isOfAction: (write: RecordedWrite) => boolean): void {
    const last = this.undoSteps.at(-1);
    if (!isWrittenApart() && !this.openStep && last?.writes.some(isOfAction)) this.goOnWith(last);
  }

  /** What has become known of a note's text since a step was made, and is to come back with it. */
  completeTexts(id: string, change: (text: LineText) => LineText): void {
    const writes = [...this.undoSteps, ...this.redoSteps].flatMap((step) => step.writes);
    for (const state of writes.flatMap((write) => (write.id === id ? [write.before, write.after] : []))) {
      if (!state?.[KEY]) continue;
      const { key, value } = change({ key: state[KEY] as RichText, value: state[VALUE] as RichText | undefined });
      Object.assign(state, { [KEY]: key }, value && { [VALUE]: value });
    }
  }

  /** Nothing while no step is on its way. What follows from notes by itself waits: a half of a step is nothing to go by. */
  whenSettled(): Promise<void> | undefined {
    return this.travelling.triggered ? this.travelling.waitUntilFalse() : undefined;
  }

  /** `staysHere`: what is taken back is seen where the user is. Else the place where it was done comes back on screen. */
  undo({ staysHere = false } = {}): Promise<void> {
    return this.travelling.withLock(() => this.undoNow(staysHere));
  }

  redo({ staysHere = false } = {}): Promise<void> {
    return this.travelling.withLock(() => this.redoNow(staysHere));
  }

  private async undoNow(staysHere: boolean): Promise<void> {
    const atKey = undoFocus().take();
    // A step that is still being written would be taken back by half.
    await waitUntilFinishedAllWriteGuarantees("undo");
    await this.takeStep(this.undoSteps, async (step) => {
      await unwrite(step);
      this.redoSteps.push(step);
      this.tell();
      if (!staysHere) undoFocus().restore(step.focusBefore, atKey, step.writes);
      for (const { undone } of step.followers.toReversed()) undone();
    });
  }

  private async redoNow(staysHere: boolean): Promise<void> {
    const atKey = undoFocus().take();
    await waitUntilFinishedAllWriteGuarantees("redo");
    await this.takeStep(this.redoSteps, async (step) => {
      const { withoutWorkOfOthers } = await import("./work_of_others.ts");
      step.writes = await withoutWorkOfOthers(step.writes, "before", "after");
      await apply(
        "redo",
        step.writes.map(({ after, ...write }) => ({ ...write, changes: after })),
      );
      this.undoSteps.push(step);
      this.tell();
      if (!staysHere) undoFocus().restore(step.focusAfter, atKey, step.writes);
      for (const { redone } of step.followers) redone();
    });
  }

  /** One that fails stays the next one, so that the same key can complete it. A second failure must not bar those before. */
  private async takeStep(steps: Step[], run: (step: Step) => Promise<void>): Promise<void> {
    const step = steps.pop();
    if (!step) return;
    try {
      await run(step);
      step.hasFailed = false;
    } catch (error) {
      failures().report(error, "undo or redo");
      if (!step.hasFailed) steps.push(step);
      step.hasFailed = true;
      this.tell();
      toasts().error(translate("This could not be saved. Please try again."), { id: "undo-failed" });
    }
  }

  clear(): void {
    this.openStep = undefined;
    this.undoSteps.length = 0;
    this.redoSteps.length = 0;
    this.tell();
  }

  private record(write: RecordedWrite): void {
    const { collectionName } = write.collection;
    if (collectionName !== "quanta" && !(collectionName === "cards" && this.cardRecorders > 0)) return;
    if (this.lateStep && isWrittenApart()) return void this.lateStep.writes.push(write);
    const step = this.openStep ?? this.beginStep();
    step.writes.push(write);
    // Who wants to see what there is to bring back looks into closed lines.
    if (!isFolding(write)) this.redoSteps.length = 0;
    this.tell();
  }

  private beginStep(): Step {
    const step: Step = { begunAt: currentTimeMs(), writes: [], focusBefore: undoFocus().take(), followers: [] };
    this.undoSteps.push(step);
    if (this.undoSteps.length > MAX_STEPS) this.undoSteps.shift();
    this.goOnWith(step);
    return step;
  }

  private goOnWith(step: Step): void {
    this.openStep = step;
    registerOnNextWriteGuaranteeEndsCallback(() => {
      step.focusAfter = undoFocus().take();
      this.openStep = undefined;
    });
  }

  private tell(): void {
    this.canUndo.set(this.undoSteps.length > 0);
    this.canRedo.set(this.redoSteps.length > 0);
  }
}

function isFolding({ after = {}, isWhole }: RecordedWrite): boolean {
  const isState = (name: string) => name === IS_COLLAPSED || name === PORTAL_EXPANDED_ZIB;
  // Its time may stand in the map of times.
  return !isWhole && Object.keys(after).every((path) => path.split(".").some(isState));
}

/** Brings the notes back to where they were before the step. */
async function unwrite(step: Step): Promise<void> {
  if (step.writes.some(({ isUnread }) => isUnread)) {
    const { readRemoved } = await import("./removed_unread.ts");
    step.writes = await readRemoved(step.writes);
  }
  const { withoutWorkOfOthers } = await import("./work_of_others.ts");
  step.writes = await withoutWorkOfOthers(step.writes, "after", "before");
  await apply(
    "undo",
    step.writes.toReversed().map(({ before, ...write }) => ({ ...write, changes: before })),
  );
}

interface WriteToApply {
  collection: DocumentCollection;
  id: string;
  changes: ChangeSet | undefined;
  isWhole: boolean;
  setInRemoved?: ChangeSet;
}

async function apply(name: string, writes: WriteToApply[]): Promise<void> {
  await writeGuarantee(name, { pauseUndoRedo: true }, async () => {
    const slices = new TimeSlices();
    for (const together of inGroups(writes)) {
      await slices.pause();
      const writing = together.map(({ collection, id, changes, isWhole, setInRemoved }) => {
        if (!changes) return collection.removeMany([{ _id: id, set: setInRemoved }], NOT_RECORDED);
        if (isWhole) return collection.insert(copyOf(changes), NOT_RECORDED);
        return collection.update(id, { $set: structuredClone(changes) }, NOT_RECORDED);
      });
      // What went on behind a failure would count as new steps.
      await Promise.allSettled(writing);
      await Promise.all(writing);
    }
  });
}

/** Writes that can run at once, which share their looks into the store: none of them has a document of another one. */
function inGroups(writes: readonly WriteToApply[]): WriteToApply[][] {
  const groups: WriteToApply[][] = [];
  let ids = new Set<string>();
  for (const write of writes) {
    if (groups.length === 0 || ids.size === AT_ONCE || ids.has(write.id)) {
      groups.push([]);
      ids = new Set();
    }
    ids.add(write.id);
    groups.at(-1)!.push(write);
  }
  return groups;
}

export const undoHistory = new UndoHistory();
