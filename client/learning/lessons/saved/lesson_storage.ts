import { fieldPath } from "#client/model/zib/field_path.ts";
import { createChildZib, idForOnly } from "#client/model/zib/new_zib.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { StoredLesson } from "#client/records/lessons/lesson.ts";
import type { LessonProgress, LessonProgressEntry } from "#client/records/lessons/lesson_zib.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { failures } from "#client/runtime/needs.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { derivedId } from "#client/storage/ids/document_id.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { type ProgressEntries, progressChanges, readProgress, tagOfGeneration } from "./progress_entries.ts";

const {
  INTERACTIVE_LEARN_LESSON_CONTENT: CONTENT,
  INTERACTIVE_LEARN_LESSON_PROGRESS: PROGRESS,
  INTERACTIVE_LEARN_LESSON_RUN: RUN,
  INTERACTIVE_LEARN_LESSON_SOURCE: SOURCE,
} = ZibFieldKeys;

/** Nobody sees these writes, so nobody can take them back. */
const unseen = { dontAddToUndoRedo: true };
/** A note that is too large for sync would hold up all others. */
const LARGEST_LESSON = 4_000_000;

/** What is written, until the note has it. */
interface Pending {
  entries: Readonly<Record<string, LessonProgressEntry>>;
  run?: { text: string | null };
}

/**
 * What a lesson keeps between visits, on a hidden note below its source: the lesson itself, the run that makes it, and how far the
 * student is. Reading is reactive and shows each change at once; writes follow one after the other. The note is made with the first
 * write.
 */
export class InteractiveLearnLessonStorage {
  private readonly pending = new ReactiveVar<Pending>({ entries: {} }, Object.is, "lessonBeingSaved");
  private lastWrite: Promise<unknown> = Promise.resolve();

  private constructor(
    readonly source: ZibObject,
    readonly sectionId: string,
    /** The oldest first: it counts. Two devices may have made one each. */
    private readonly zibIds: ReactiveVar<readonly string[]>,
  ) {}

  static async open(source: ZibObject, sectionId: string): Promise<InteractiveLearnLessonStorage> {
    const children = await source.childrenZibAsync();
    const found = children
      .filter((child) => child.hasPowerup(BuiltInPowerupCode.InteractiveLearnSectionLesson))
      .filter((child) => child[SOURCE]?.sectionId === sectionId)
      .sort((a, b) => (a.createdAt ?? 0) - (b.createdAt ?? 0))
      .map(({ _id }) => _id);
    // Another window may make it at any moment.
    const expected = await derivedId(nameOfLesson(source, sectionId));
    const ids = found.includes(expected) ? found : [...found, expected];
    return new InteractiveLearnLessonStorage(
      source,
      sectionId,
      new ReactiveVar<readonly string[]>(ids, Object.is, "lessonZibIds"),
    );
  }

  /** The finished lesson, as its run has made it. */
  get completed(): StoredLesson | undefined {
    const zib = this.zibs()[0];
    const lesson = zib?.[CONTENT] ?? undefined;
    return lesson && lesson.generationId === zib[SOURCE]?.activeGenerationId ? lesson : undefined;
  }

  get activeGenerationId(): string | undefined {
    return this.zibs()[0]?.[SOURCE]?.activeGenerationId;
  }

  /** See `parseLessonRunRecord`. */
  get run(): string | undefined {
    const { run } = this.pending.get();
    return (run ? run.text : this.zibs()[0]?.[RUN]) ?? undefined;
  }

  getProgress(generationId: string): LessonProgress {
    return readProgress(this.entries(), generationId);
  }

  setProgress(generationId: string, change: (progress: LessonProgress) => LessonProgress): Promise<void> {
    const before = Tracker.nonreactive(() => this.getProgress(generationId));
    return this.writeEntries(progressChanges(before, change(before), generationId));
  }

  /** A value that belongs to the section, whatever lesson it has. */
  getItem(name: string): string | undefined {
    return this.entries()[name]?.v ?? undefined;
  }

  setItem(name: string, value: string | null): Promise<void> {
    return this.writeEntries({ [name]: { v: value } });
  }

  saveRun(text: string | null): void {
    const run = { text };
    this.pending.set({ ...this.pending.getNonReactive(), run });
    void this.save(async () => {
      await (await this.zibForWriting()).update({ [RUN]: text }, unseen);
      const { run: latest, ...rest } = this.pending.getNonReactive();
      if (latest === run) this.pending.set(rest);
    });
  }

  /** From now on only this lesson and its progress count. */
  startGeneration(generationId: string): Promise<void> {
    return this.save(async () => {
      const zib = await this.zibForWriting();
      if (zib[SOURCE]?.activeGenerationId === generationId) return;
      const tag = tagOfGeneration(generationId);
      const outdated = Object.entries(zib[PROGRESS] ?? {}).filter(([, entry]) => entry?.g && entry.g !== tag);
      await zib.update(
        {
          ...Object.fromEntries(outdated.map(([id]) => [fieldPath(PROGRESS, id, "v"), null])),
          [SOURCE]: { ...zib[SOURCE], sectionId: this.sectionId, activeGenerationId: generationId },
          [CONTENT]: null,
        },
        unseen,
      );
    });
  }

  /** Only a newer state of the lesson that counts. */
  saveCompleted(lesson: StoredLesson): Promise<void> {
    return this.save(async () => {
      const zib = await this.zibForWriting();
      const stored = zib[CONTENT];
      const isNewer = stored?.generationId !== lesson.generationId || (lesson.revision ?? 0) > (stored.revision ?? 0);
      const isOtherRun = stored?.revision === lesson.revision && stored?.runId !== lesson.runId;
      if (zib[SOURCE]?.activeGenerationId !== lesson.generationId || !(isNewer || isOtherRun)) return;
      await zib.update({ [CONTENT]: fitting(lesson) }, unseen);
    });
  }

  /** Resolves when all is written. */
  async close(): Promise<void> {
    await this.lastWrite;
  }

  private zibs(): ZibObject[] {
    return getZibCollection(this.source.owner).findManyAsyncReactive([...this.zibIds.get()]);
  }

  private entries(): ProgressEntries {
    const stored = this.zibs().map((zib) => (zib[PROGRESS] ?? {}) as ProgressEntries);
    return Object.assign({}, ...stored.reverse(), this.pending.get().entries);
  }

  private writeEntries(entries: Record<string, LessonProgressEntry>): Promise<void> {
    const ids = Object.keys(entries);
    if (ids.length === 0) return Promise.resolve();
    const pending = this.pending.getNonReactive();
    this.pending.set({ ...pending, entries: { ...pending.entries, ...entries } });
    return this.save(async () => {
      const changes: ChangeSet = {};
      for (const [id, { v, g }] of Object.entries(entries)) {
        changes[fieldPath(PROGRESS, id, "v")] = v;
        if (g) changes[fieldPath(PROGRESS, id, "g")] = g;
      }
      await (await this.zibForWriting()).update(changes, unseen);
      const { entries: latest, ...rest } = this.pending.getNonReactive();
      const open = Object.entries(latest).filter(([id, entry]) => entries[id] !== entry);
      this.pending.set({ ...rest, entries: Object.fromEntries(open) });
    });
  }

  /** After what was written before. A failure is told, and what was not written stays on screen. */
  private save(write: () => Promise<void>): Promise<void> {
    const written = this.lastWrite.then(write);
    this.lastWrite = written.catch((error) => {
      failures().report(error, "Lesson state save failed");
      toast.error(messageOf(error), { id: "lesson-not-saved" });
    });
    // It was told above.
    return written.catch(() => {});
  }

  private zibForWriting(): Promise<ZibObject> {
    return withLock(nameOfLesson(this.source, this.sectionId), () => this.findOrMakeZib());
  }

  private async findOrMakeZib(): Promise<ZibObject> {
    const collection = getZibCollection(this.source.owner);
    const [found] = await collection.findManyAsync([...this.zibIds.getNonReactive()]);
    if (found) return found;
    const fields = {
      ...(await idForOnly(this.source.owner, nameOfLesson(this.source, this.sectionId))),
      [ZibFieldKeys.APPLIED_POWERUPS]: { [BuiltInPowerupCode.InteractiveLearnSectionLesson]: { v: true } },
      [ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR]: true,
      [SOURCE]: { sectionId: this.sectionId },
    };
    const made = await createChildZib(this.source, fields, undefined, unseen);
    this.zibIds.set([made._id, ...this.zibIds.getNonReactive().filter((id) => id !== made._id)]);
    return made;
  }
}

const nameOfLesson = (source: ZibObject, sectionId: string) => `lesson:${source._id}:${sectionId}`;

/** Without what the tutor says and draws where that alone makes it too large. */
function fitting(lesson: StoredLesson): StoredLesson {
  const { videoScriptsBySlideId, requestedVideoScriptsBySlideId, ...slides } = lesson;
  for (const candidate of [lesson, slides]) if (JSON.stringify(candidate).length <= LARGEST_LESSON) return candidate;
  throw new Error(translate("This lesson is too large to be kept."));
}
