import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import type { FreeResponseGrade, PracticeExam, PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { failures } from "#client/runtime/needs.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { Semaphore } from "#client/runtime/waiting/some_at_once.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { gradeOfAnswer, normalizeAnswerText, resultOf } from "../questions/exam_questions.ts";
import { ExamClock } from "./exam_clock.ts";
import { attemptNumberOf } from "./exam_operations.ts";
import { type ExamStore, examStore } from "./exam_store.ts";

export type AnswerPatch = Partial<
  Pick<
    PracticeExamQuestion,
    | "selectedAnswerId"
    | "freeResponseAnswer"
    | "answerRevealed"
    | "answerLocked"
    | "examResponse"
    | "freeResponseGrade"
    | "needToUpdateMainMasteryTracking"
    | "removedByCourseRule"
  >
>;

/** What the user has done and the store doesn't have yet. */
interface WaitingPatch {
  /** One of an attempt that has ended meanwhile is dropped. */
  attempt: number;
  index: number;
  patch: AnswerPatch;
}

/** What is stored already, but may not have reached the reading that views have: that one comes a little later. */
interface UnseenChange {
  /** The `updatedAt` that it gave the exam. */
  at: number;
  change: (exam: PracticeExam) => PracticeExam;
}

export interface GradingRequest {
  questionText: string;
  sampleAnswer: string;
  studentAnswer: string;
  /** One of many. */
  isBatch: boolean;
  signal: AbortSignal;
}

export type Grader = (request: GradingRequest) => Promise<FreeResponseGrade>;

/** After the last key, and after the first one that is not stored. */
const PAUSE_MS = 500;
const LONGEST_WAIT_MS = 2000;
const MOST_GRADINGS = 4;
const GRADING_TIME_LIMIT_MS = 60_000;

/**
 * Somebody at an exam. `exam` is what the screen shows: the stored exam with the answers that are still on their way to it. A
 * choice is stored at once, words in each pause. What could not be stored stays here, and goes along with the next one.
 */
export class ExamAttempt {
  readonly clock: ExamClock;
  /** The tutor was asked about the results and takes their place. Who comes back from there goes on with them. */
  isDiscussed = false;
  private readonly waiting = new ReactiveVar<readonly WaitingPatch[]>([], Object.is, "examAnswers");
  /** Without these, a field would go back to older words for a moment, and take what is typed then into those. */
  private readonly unseen = new ReactiveVar<readonly UnseenChange[]>([], Object.is, "examChanges");
  /** Typed words, by question, before the pause. */
  private readonly drafts = new ReactiveVar<ReadonlyMap<number, string>>(new Map(), Object.is, "examDrafts");
  private readonly beingGraded = new ReactiveVar<ReadonlySet<number>>(new Set(), Object.is, "examGradings");
  /** Until it is stored. */
  private readonly mode = new ReactiveVar<PracticeExam["mode"]>(undefined, Object.is, "examMode");
  private draftsSince?: number;
  private draftTimer?: ReturnType<typeof setTimeout>;
  private writing?: Promise<void>;
  private readonly freeSlot = new Semaphore(MOST_GRADINGS);
  private readonly gradings = new Map<number, Promise<void>>();

  constructor(
    readonly examId: string,
    readonly sourceId: string,
    private readonly grade: Grader,
    private readonly store: ExamStore = examStore,
  ) {
    this.clock = new ExamClock(examId);
  }

  /** While somebody is at it, nothing typed is lost when the window closes. Answers what ends it, and stores the rest. */
  open(): () => Promise<void> {
    const flush = () => this.flushBehind();
    const isDone = unwrittenWork.add({ has: () => this.hasUnwritten(), write: () => this.flush() });
    globalThis.document?.addEventListener("visibilitychange", flush);
    globalThis.addEventListener?.("pagehide", flush);
    return async () => {
      globalThis.document?.removeEventListener("visibilitychange", flush);
      globalThis.removeEventListener?.("pagehide", flush);
      void this.clock.stop();
      await this.flush();
      isDone();
    };
  }

  /** Reactive. Nothing while it loads, or when it is gone. */
  exam(): PracticeExam | undefined {
    const read = this.store.readReactive(this.examId, this.sourceId);
    if (!read) return undefined;
    const stored = this.unseen.get().reduce((exam, { at, change }) => (isSeen(at, read) ? exam : change(exam)), read);
    const attempt = attemptNumberOf(stored);
    const typed = [...this.drafts.get()].map(([index, text]) => ({
      attempt,
      index,
      patch: typedPatch(stored, index, text),
    }));
    const exam = withAnswers(stored, [...this.waiting.get(), ...typed]);
    const mode = this.mode.get();
    return mode ? { ...exam, mode } : exam;
  }

  /** Reactive. */
  isBeingGraded(index: number): boolean {
    return this.beingGraded.get().has(index);
  }

  isGrading(): boolean {
    return this.beingGraded.get().size > 0;
  }

  /** Shows at once, and resolves when it is stored. */
  answer(index: number, patch: AnswerPatch): Promise<void> {
    const exam = this.examNow();
    if (!exam) return Promise.resolve();
    this.putDraftsAway();
    this.wait([{ attempt: attemptNumberOf(exam), index, patch }]);
    void this.clock.save();
    return this.writeWaiting();
  }

  /** With each key. */
  type(index: number, text: string): void {
    this.drafts.set(new Map(this.drafts.getNonReactive()).set(index, text));
    this.draftsSince ??= performance.now();
    clearTimeout(this.draftTimer);
    const latest = this.draftsSince + LONGEST_WAIT_MS - performance.now();
    this.draftTimer = setTimeout(() => this.flushBehind(), Math.max(0, Math.min(PAUSE_MS, latest)));
  }

  /** Resolves when everything answered until now is stored. */
  flush(): Promise<void> {
    this.putDraftsAway();
    return this.writeWaiting();
  }

  /** What could not be stored stays, and goes with the next answer. */
  private flushBehind(): void {
    this.flush().catch((error) => failures().report(error, "storing what was typed in an exam"));
  }

  /** Shows at once, too. */
  async changeMode(mode: NonNullable<PracticeExam["mode"]>): Promise<void> {
    this.mode.set(mode);
    await this.change((exam) => ({ ...exam, mode }));
    if (this.mode.getNonReactive() === mode) this.mode.set(undefined);
  }

  /** Grades typed answers that have no grade yet, and stores each as it comes. What fails stays without one. */
  async gradeTyped(indexes: readonly number[], isBatch = true): Promise<void> {
    // The words come first: a grading may take a minute.
    await this.flush();
    await Promise.all(indexes.map((index) => this.gradeOne(index, isBatch)));
  }

  /** Those that `gradeTyped` would send. */
  ungraded(): number[] {
    const { questions = [] } = this.examNow() ?? {};
    return questions.flatMap((question, index) => (resultOf(question, index) === "ungraded" ? index : []));
  }

  /** Not reactive. */
  examNow(): PracticeExam | undefined {
    return Tracker.nonreactive(() => this.exam());
  }

  private gradeOne(index: number, isBatch: boolean): Promise<void> {
    const running = this.gradings.get(index);
    if (running) return running;
    const grading = this.runGrading(index, isBatch).finally(() => {
      this.gradings.delete(index);
      this.beingGraded.set(new Set(this.gradings.keys()));
    });
    this.gradings.set(index, grading);
    this.beingGraded.set(new Set(this.gradings.keys()));
    return grading;
  }

  private async runGrading(index: number, isBatch: boolean): Promise<void> {
    const exam = this.examNow();
    const question = exam?.questions[index];
    if (!exam || !question || resultOf(question, index) !== "ungraded") return;
    const studentAnswer = question.freeResponseAnswer!;
    const request = {
      questionText: question.question,
      sampleAnswer: question.sample_answer ?? "",
      studentAnswer,
      isBatch,
    };
    const freeResponseGrade = await this.freeSlot.run(async () => {
      const signal = AbortSignal.timeout(GRADING_TIME_LIMIT_MS);
      return this.grade({ ...request, signal }).catch((error: unknown) => {
        console.error("Error grading free response answer", error);
        reportErrorToSentry("Practice exam free response grading failed", { extra: { isBatch, error } });
        return undefined;
      });
    });
    if (!freeResponseGrade) return;
    this.wait([{ attempt: attemptNumberOf(exam), index, patch: { freeResponseGrade } }]);
    await this.writeWaiting();
  }

  private hasUnwritten(): boolean {
    return this.drafts.getNonReactive().size > 0 || this.waiting.getNonReactive().length > 0;
  }

  private putDraftsAway(): void {
    clearTimeout(this.draftTimer);
    this.draftsSince = undefined;
    const drafts = this.drafts.getNonReactive();
    const exam = this.examNow();
    if (drafts.size === 0 || !exam) return;
    const attempt = attemptNumberOf(exam);
    this.wait([...drafts].map(([index, text]) => ({ attempt, index, patch: typedPatch(exam, index, text) })));
    this.drafts.set(new Map());
  }

  private wait(patches: readonly WaitingPatch[]): void {
    this.waiting.set([...this.waiting.getNonReactive(), ...patches]);
  }

  private writeWaiting(): Promise<void> {
    this.writing ??= this.writeAll().finally(() => {
      this.writing = undefined;
    });
    return this.writing;
  }

  private async writeAll(): Promise<void> {
    while (this.waiting.getNonReactive().length > 0) {
      const written = this.waiting.getNonReactive();
      await this.change((exam) => withAnswers(exam, written));
      this.waiting.set(this.waiting.getNonReactive().filter((each) => !written.includes(each)));
    }
  }

  private async change(change: UnseenChange["change"]): Promise<void> {
    let at = 0;
    await this.store.change(this.examId, this.sourceId, (exam) => {
      at = Math.max(currentTimeMs(), (exam.updatedAt ?? 0) + 1);
      return { ...change(exam), updatedAt: at };
    });
    const read = Tracker.nonreactive(() => this.store.readReactive(this.examId, this.sourceId));
    this.unseen.set([...this.unseen.getNonReactive(), { at, change }].filter((each) => !isSeen(each.at, read)));
  }
}

const isSeen = (at: number, read?: PracticeExam) => at <= (read?.updatedAt ?? 0);

/** The first answer of a new attempt makes the exam unfinished again. */
function withAnswers(exam: PracticeExam, patches: readonly WaitingPatch[]): PracticeExam {
  const attempt = attemptNumberOf(exam);
  const questions = [...exam.questions];
  const valid: WaitingPatch[] = [];
  for (const each of patches) {
    const before = questions[each.index];
    const patch = each.attempt === attempt && before ? stillPossible(before, each.patch) : {};
    if (!before || Object.keys(patch).length === 0) continue;
    const question = { ...before, ...patch };
    if (patch.answerRevealed) question.answerFinalizedAt ??= currentTimeMs();
    questions[each.index] = question;
    valid.push({ ...each, patch });
  }
  if (valid.length === 0) return exam;
  const { completedAt, testSubmittedAt, ...unfinished } = exam;
  const isAnswer = valid.some(
    ({ patch }) => patch.selectedAnswerId || patch.freeResponseAnswer || patch.examResponse || patch.answerRevealed,
  );
  return { ...(isAnswer ? unfinished : exam), questions, currentQuestionIndex: valid.at(-1)!.index };
}

/**
 * Nobody answers a question anew whose right answer is shown, or a stage of a case that was left: another window may send that
 * late. Its grade can still come.
 */
function stillPossible({ answerLocked, answerRevealed }: PracticeExamQuestion, patch: AnswerPatch): AnswerPatch {
  const isChoice = "selectedAnswerId" in patch || "examResponse" in patch;
  if (!answerRevealed) return answerLocked && isChoice ? {} : patch;
  if (isChoice || "freeResponseAnswer" in patch) return {};
  const { answerRevealed: _, needToUpdateMainMasteryTracking, ...rest } = patch;
  return rest;
}

/** Other words lose the grade; other capitals and spaces don't. */
function typedPatch(exam: PracticeExam, index: number, text: string): AnswerPatch {
  const isBlank = text.trim() === "";
  const question = { ...exam.questions[index]!, freeResponseAnswer: text };
  return {
    freeResponseAnswer: isBlank ? undefined : text,
    needToUpdateMainMasteryTracking: isBlank ? undefined : true,
    freeResponseGrade: normalizeAnswerText(text) ? gradeOfAnswer(question) : undefined,
  };
}
