import { dequal } from "dequal";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import {
  escapeLearnPdfSectionKey,
  type LearnPdfSection,
  movedLearnPdfSectionKey,
} from "#client/records/learning_source.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { ownsLocalStore } from "#client/storage/locks/storage_mode.ts";
import { waitUntilFinishedAllWriteGuarantees, writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { waitForWorkerWrites } from "#client/storage/worker/wait_for_worker_writes.ts";
import { fieldPath } from "../zib/field_path.ts";
import { createChildZib } from "../zib/new_zib.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/** All sections and quizzes of a source, by id. Their records are shared: make new ones instead of changing them. */
export interface LearningContent {
  sections: Map<string, LearnPdfSection>;
  exams: Map<string, PracticeExam>;
}

export interface LearningContentDraft extends LearningContent {
  /** Fields of the source itself that are written along. */
  fields: ChangeSet;
}

/**
 * What was made of a source to learn from it. The records lie on hidden children, its holders: each quiz on one of its own,
 * since every answer rewrites it, and sections together up to a size.
 */
export interface LearningContentMethods {
  getLearningContent(): Promise<LearningContent>;
  /**
   * The one door for changes. No other window changes anything of the source between what `change` sees and what it leaves,
   * and all of it is written at once. It runs without a pause: whatever takes time comes before. Never call this inside a
   * write guarantee: it waits until the change has reached the heavy worker.
   */
  changeLearningContent<T>(change: (draft: LearningContentDraft) => T): Promise<T>;
  /** Moves what older versions kept on the source itself. */
  ensureLearnPdfContentMigratedToChildren(): Promise<void>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends LearningContentMethods {}
}

const MOST_OF_A_HOLDER = 250_000;
const {
  APPLIED_POWERUPS,
  IS_NOT_SHOWN_IN_EDITOR,
  LEARN_PDF_EXAM_QUESTIONS_DO_NOT_READ_DIRECTLY: EXAMS,
  LEARN_PDF_SECTIONS_DO_NOT_READ_DIRECTLY: SECTIONS,
} = ZibFieldKeys;
/** Nobody wrote these lines, so nobody can take them back. */
const unseen = { dontAddToUndoRedo: true };

defineZibMethods<LearningContentMethods>(
  { write: ["ensureLearnPdfContentMigratedToChildren"] },
  {
    async getLearningContent() {
      return contentOf(placesOf(this, await this.childrenZibAsync()));
    },
    changeLearningContent(change) {
      return alone(`learningContent.${this._id}`, async () => {
        if (!ownsLocalStore) await waitForWorkerWrites();
        const result = await writeGuarantee(`changeLearningContent.${this._id}`, async () => {
          const places = placesOf(this, await this.childrenZibAsync());
          const content = contentOf(places);
          const draft = { sections: new Map(content.sections), exams: new Map(content.exams), fields: {} };
          const answer = change(draft);
          await write(this, places, content, draft);
          return answer;
        });
        if (!ownsLocalStore) await waitUntilFinishedAllWriteGuarantees("changeLearningContent");
        return result;
      });
    },
    async ensureLearnPdfContentMigratedToChildren() {
      if (!isFilled(this, SECTIONS) && !isFilled(this, EXAMS)) return;
      const places = placesOf(this, await this.childrenZibAsync());
      const content = contentOf(places);
      await write(this, places, content, { ...content, fields: {} });
    },
  },
);

/** The same for views, which are woken when something of it changes. */
export function getLearningContentReactive(source: ZibObject): LearningContent {
  const fields = { [APPLIED_POWERUPS]: 1, [EXAMS]: 1, [SECTIONS]: 1 };
  return contentOf(placesOf(source.reactOnUpdates({ fields }) ?? source, source.childrenZibAsyncReactive({ fields })));
}

/** One after the other in all windows. */
function alone<T>(name: string, run: () => Promise<T>): Promise<T> {
  const locks = typeof navigator === "undefined" ? undefined : navigator.locks;
  return locks ? (locks.request(name, run) as Promise<T>) : withLock(name, run);
}

/** The source first, which holds the records of older versions. Then its holders, in an order that all devices share. */
function placesOf(source: ZibObject, children: readonly ZibObject[]): ZibObject[] {
  const holders = children.filter((child) => child.hasPowerup(BuiltInPowerupCode.LearnPDFContent));
  return [source, ...holders.sort((a, b) => (a._id < b._id ? -1 : 1))];
}

function contentOf(places: readonly ZibObject[]): LearningContent {
  const exams = recordsOn(places, examKind);
  // One that was merged into this source still names the note that is gone.
  const [{ _id: learnPdfZibId }] = places as [ZibObject];
  for (const [id, exam] of exams) exams.set(id, { ...exam, learnPdfZibId });
  return { sections: recordsOn(places, sectionKind), exams };
}

/** One of the two maps of a holder. */
interface Kind<Record> {
  field: typeof SECTIONS | typeof EXAMS;
  keyOf(id: string): string;
  /** The records in an entry by id, and whether it has its right key. */
  read(key: string, entry: unknown): { records: Map<string, Record>; isInPlace: boolean };
}

const examKind: Kind<PracticeExam> = {
  field: EXAMS,
  keyOf: (id) => id,
  read(id, entry) {
    const exam = recordIn(entry);
    const whole = { learnPdfSectionId: "", questions: [], ...exam } as Partial<PracticeExam> as PracticeExam;
    const records = new Map(exam && [[id, whole]]);
    return { records, isInPlace: true };
  },
};

const sectionKind: Kind<LearnPdfSection> = {
  field: SECTIONS,
  keyOf: escapeLearnPdfSectionKey,
  /** A dot in an id once made records within records, under a part of the id. */
  read(key, entry) {
    const records = new Map<string, LearnPdfSection>();
    const remaining = [entry];
    while (remaining.length > 0) {
      const next = remaining.pop();
      if (next === null || typeof next !== "object") continue;
      const section = recordIn(next) as LearnPdfSection | undefined;
      if (typeof section?.sectionId === "string") addNewest(records, section.sectionId, section);
      else remaining.push(...Object.values(next));
    }
    const [id] = records.keys();
    const rightKeys = id === undefined ? [] : [escapeLearnPdfSectionKey(id), movedLearnPdfSectionKey(id)];
    return { records, isInPlace: records.size === 0 || (records.size === 1 && rightKeys.includes(key)) };
  },
};

function recordsOn<Record extends Stamped>(places: readonly ZibObject[], kind: Kind<Record>): Map<string, Record> {
  const all = new Map<string, Record>();
  for (const place of places) {
    for (const [key, entry] of Object.entries(place[kind.field] ?? {})) {
      for (const [id, record] of kind.read(key, entry).records) addNewest(all, id, record);
    }
  }
  return all;
}

interface Stamped {
  updatedAt?: number;
}

function addNewest<Record extends Stamped>(records: Map<string, Record>, id: string, record: Record): void {
  const other = records.get(id);
  if (!other || (record.updatedAt ?? 0) > (other.updatedAt ?? 0)) records.set(id, record);
}

/** Without what the storage notes in each entry. Nothing for a place that was emptied. */
export function recordIn(entry: unknown): Record<string, unknown> | undefined {
  if (entry === null || typeof entry !== "object" || Array.isArray(entry)) return undefined;
  const wrapped = (entry as { i?: unknown }).i;
  const { ",u": _time, s: _state, ...record } = (wrapped && typeof wrapped === "object" ? wrapped : entry) as any;
  return Object.keys(record).length > 0 ? record : undefined;
}

const isFilled = (place: ZibObject, field: Kind<never>["field"]) =>
  Object.values(place[field] ?? {}).some((entry) => recordIn(entry));

type ChangesByPlace = ReadonlyMap<ZibObject, ChangeSet>;

async function write(
  source: ZibObject,
  places: readonly ZibObject[],
  before: LearningContent,
  after: LearningContentDraft,
): Promise<void> {
  const changes: ChangesByPlace = new Map(places.map((place) => [place, place === source ? { ...after.fields } : {}]));
  const newSections = changeRecords(sectionKind, places, before.sections, after.sections, changes);
  const newExams = changeRecords(examKind, places, before.exams, after.exams, changes);
  const holders = places.slice(1);

  const empty = holders.filter((holder) => !isFilled(holder, SECTIONS) && !isFilled(holder, EXAMS));
  for (const [id, exam] of newExams) {
    const holder = empty.pop();
    if (holder) changes.get(holder)![fieldPath(EXAMS, id)] = exam;
    else await createHolder(source, { [EXAMS]: { [id]: exam } });
  }
  const last = holders.findLast((holder) => isFilled(holder, SECTIONS));
  let size = last ? JSON.stringify(last[SECTIONS]).length : 0;
  let group: Record<string, LearnPdfSection> = {};
  const groups = [group];
  for (const [id, section] of newSections) {
    const ownSize = JSON.stringify(section).length;
    if (size > 0 && size + ownSize > MOST_OF_A_HOLDER) {
      groups.push((group = {}));
      size = 0;
    }
    group[escapeLearnPdfSectionKey(id)] = section;
    size += ownSize;
  }
  for (const [index, sections] of groups.entries()) {
    if (index === 0 && last) {
      for (const [key, section] of Object.entries(sections)) changes.get(last)![fieldPath(SECTIONS, key)] = section;
    } else if (Object.keys(sections).length > 0) await createHolder(source, { [SECTIONS]: sections });
  }
  for (const [place, changesOfPlace] of changes) {
    if (Object.keys(changesOfPlace).length > 0) await place.update(changesOfPlace, unseen);
  }
}

/** Notes what to write where. Answers the records that no holder has yet. */
function changeRecords<Record extends Stamped>(
  kind: Kind<Record>,
  places: readonly ZibObject[],
  before: ReadonlyMap<string, Record>,
  after: ReadonlyMap<string, Record>,
  changes: ChangesByPlace,
): [id: string, record: Record][] {
  const [source] = places;
  const entries = places.flatMap((place) =>
    Object.entries(place[kind.field] ?? {}).map(([key, entry]) => ({ place, key, ...kind.read(key, entry) })),
  );
  const seen = new Set<string>();
  const misplaced = new Set<string>();
  for (const { place, records, isInPlace } of entries) {
    for (const id of records.keys()) {
      if (place === source || !isInPlace || seen.has(id)) misplaced.add(id);
      seen.add(id);
    }
  }
  const added: [string, Record][] = [];
  for (const id of new Set([...before.keys(), ...after.keys()])) {
    const [old, record] = [before.get(id), after.get(id)];
    if (!misplaced.has(id) && isSame(old, record)) continue;
    const found = entries.filter(({ records }) => records.has(id));
    for (const { place, key } of found) changes.get(place)![fieldPath(kind.field, key)] = null;
    if (!record) continue;
    const written = { ...record, updatedAt: laterThan(old) };
    const home = found.find(({ place }) => place !== source)?.place;
    if (home) changes.get(home)![fieldPath(kind.field, kind.keyOf(id))] = written;
    else added.push([id, written]);
  }
  return added;
}

function createHolder(source: ZibObject, records: object): Promise<ZibObject> {
  const fields = {
    [APPLIED_POWERUPS]: { [BuiltInPowerupCode.LearnPDFContent]: { v: true } },
    [IS_NOT_SHOWN_IN_EDITOR]: true,
    ...records,
  };
  return createChildZib(source, fields, undefined, unseen);
}

function isSame(old: Stamped | undefined, record: Stamped | undefined): boolean {
  return old === record || (!!old && !!record && dequal({ ...old, updatedAt: 0 }, { ...record, updatedAt: 0 }));
}

/** Also when the clock was set back. */
export const laterThan = (old: Stamped | undefined) => Math.max(currentTimeMs(), (old?.updatedAt ?? 0) + 1);
