import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { wordsForFailure } from "../../plan/pipeline/failure_words.ts";
import type {
  AskedOralQuestion,
  ExaminerRequest,
  OralExamExchange,
  OralExamGrade,
  OralExamPlan,
  OralExamTurn,
} from "./oral_exam_calls.ts";
import { type OralExamSetup, SECONDS_PER_QUESTION } from "./oral_exam_tables.ts";

export type OralExamStage = "planning" | "answering" | "checking" | "speaking" | "grading" | "graded";

/** All that a run is. It is kept on the device after each exchange. */
export interface StoredOralExam {
  setup: OralExamSetup;
  opening: string;
  questions: AskedOralQuestion[];
  index: number;
  /** Of the question in front, without the time on hold. */
  elapsedMs: number;
  /** What is written as an answer, and not given yet. */
  draft?: string;
  /** Questions to come on nothing but topics that were left out. They come if one of these is brought back. */
  leftOut?: AskedOralQuestion[];
  grade?: OralExamGrade;
}

/** Without another key. */
const PAUSE_MS = 500;

export interface OralExamState extends Partial<StoredOralExam> {
  stage: OralExamStage;
  isOnHold: boolean;
  /** What failed, in words for the user. `retry` of the run does it again. */
  error?: string;
}

/** Who examines, and where a run is kept. */
export interface OralExaminer {
  plan(): Promise<OralExamPlan>;
  turn(request: ExaminerRequest): Promise<OralExamTurn>;
  /** For each question the keys of the bullets of the outline that it is about. */
  map(questions: readonly AskedOralQuestion[]): Promise<string[][]>;
  grade(questions: readonly AskedOralQuestion[]): Promise<OralExamGrade>;
  /** What the student has shown to know counts also outside of the exam. */
  takeIntoTopics(questions: readonly AskedOralQuestion[], grade: OralExamGrade): Promise<void>;
  /** Resolves when it is said, at once where nobody can speak. */
  say(text: string): Promise<void>;
  stopSpeaking(): void;
  store(exam: StoredOralExam): Promise<void>;
}

/** One oral exam, from its plan to its grade. What is answered is kept, whatever fails. */
export class OralExamRun {
  private readonly current: ReactiveVar<OralExamState>;
  private startedAt?: number;
  private isEnded = false;
  private again?: () => Promise<void>;
  private unwantedBullets: ReadonlySet<string> = new Set();
  private draftTimer?: ReturnType<typeof setTimeout>;
  private changeCount = 0;
  private keptCount = 0;
  private endHold?: () => void;

  constructor(
    readonly setup: OralExamSetup,
    private readonly examiner: OralExaminer,
    stored?: StoredOralExam,
  ) {
    const stage = stored?.grade ? "graded" : stored ? "answering" : "planning";
    this.current = new ReactiveVar<OralExamState>({ ...stored, stage, isOnHold: false }, Object.is, "oralExam");
    if (stage === "answering") this.startedAt = performance.now();
  }

  state = (): OralExamState => this.current.get();

  /** Of the question in front. */
  elapsedMs(): number {
    const { elapsedMs = 0 } = this.current.getNonReactive();
    return elapsedMs + (this.startedAt === undefined ? 0 : performance.now() - this.startedAt);
  }

  start(): Promise<void> {
    return this.attempt("Oral exam plan failed", "planning", async () => {
      const { opening, questions } = await this.examiner.plan();
      const asked = questions.map((question) => ({ ...question, followUps: 0, done: false, exchanges: [] }));
      this.change({ setup: this.setup, opening, questions: asked, index: 0, elapsedMs: 0 });
      void this.linkToOutline();
      await this.askQuestion(0, opening);
    });
  }

  /**
   * Of a stored run: a question that was never asked, as the student had left by then, is asked. An answer that nobody has replied to gets
   * its reply, and an exam that has ended its grade.
   */
  async goOn(): Promise<void> {
    const { grade, index = 0, opening = "", questions = [] } = this.current.getNonReactive();
    const question = questions[index];
    if (grade || !question) return;
    void this.linkToOutline();
    if (question.exchanges.length === 0) await this.askQuestion(index, index === 0 ? opening : "");
    else if (question.done) await this.finish();
    else if (question.exchanges.at(-1)?.role === "student") await this.takeTurn();
  }

  /** Reactive. Who has read the question need not hear it to its end. */
  canAnswer(): boolean {
    const { index = 0, isOnHold, questions, stage } = this.current.get();
    return !isOnHold && (stage === "answering" || (stage === "speaking" && questions?.[index]?.done === false));
  }

  /** With each key. */
  type(draft: string): void {
    this.change({ draft });
    this.changeCount++;
    clearTimeout(this.draftTimer);
    this.draftTimer = setTimeout(() => void this.store(), PAUSE_MS);
  }

  hasUnwritten = (): boolean => this.keptCount < this.changeCount;

  /** Gives what was typed. */
  async answer(): Promise<void> {
    const text = this.current.getNonReactive().draft?.trim();
    if (!Tracker.nonreactive(() => this.canAnswer()) || !text) return;
    this.change({ stage: "checking", draft: "" });
    this.examiner.stopSpeaking();
    this.add({ role: "student", text });
    await this.store();
    await this.takeTurn();
  }

  /** Nobody waits for it, or hears of a failure. */
  private async linkToOutline(): Promise<void> {
    const { questions = [] } = this.current.getNonReactive();
    if (questions.every(({ bulletKeys }) => bulletKeys)) return;
    try {
      const keys = await this.examiner.map(questions);
      const keysOf = new Map(questions.map(({ question }, n) => [question, keys[n]]));
      const now = this.current.getNonReactive().questions ?? [];
      this.change({ questions: now.map((each) => ({ ...each, bulletKeys: keysOf.get(each.question) })) });
      this.chooseQuestions();
      await this.store();
    } catch (error) {
      console.warn("The questions of an oral exam could not be linked to their topics", error);
    }
  }

  private async takeIntoTopics(grade: OralExamGrade): Promise<void> {
    await this.linkToOutline();
    await this.examiner.takeIntoTopics(this.current.getNonReactive().questions ?? [], grade);
  }

  /** All bullets that are not to be asked about from now on. */
  leaveOut(bulletKeys: ReadonlySet<string>): void {
    this.unwantedBullets = bulletKeys;
    this.chooseQuestions();
    void this.store();
  }

  /** Among those that are still to come. */
  private chooseQuestions(): void {
    const { index = 0, leftOut = [], questions = [] } = this.current.getNonReactive();
    const isWanted = ({ bulletKeys = [] }: AskedOralQuestion) =>
      bulletKeys.length === 0 || !bulletKeys.every((key) => this.unwantedBullets.has(key));
    const toCome = [...questions.slice(index + 1), ...leftOut];
    this.change({
      questions: [...questions.slice(0, index + 1), ...toCome.filter(isWanted)],
      leftOut: toCome.filter((question) => !isWanted(question)),
    });
  }

  /** In learn mode only. */
  async help(helpRequest: NonNullable<ExaminerRequest["helpRequest"]>): Promise<void> {
    const { isOnHold, stage } = this.current.getNonReactive();
    if (this.setup.mode !== "learn" || isOnHold || (stage !== "answering" && stage !== "speaking")) return;
    this.examiner.stopSpeaking();
    const ask = async () => {
      const said = await this.examiner.turn({ ...this.request(), timeIsUp: false, helpRequest });
      await this.speak(said);
    };
    // Whoever gets no help can still answer.
    await this.attempt("Oral exam help failed", "checking", ask, "answering");
  }

  /** The clock stands meanwhile. */
  hold(isOnHold: boolean): void {
    if (isOnHold === this.current.getNonReactive().isOnHold) return;
    if (isOnHold) {
      this.examiner.stopSpeaking();
      this.stopClock();
    } else this.startedAt = performance.now();
    this.change({ isOnHold });
    if (!isOnHold) this.endHold?.();
    void this.store();
  }

  retry(): void {
    const again = this.again;
    this.again = undefined;
    this.change({ error: undefined });
    void again?.();
  }

  /** What is still under way changes nothing any more. */
  end(): void {
    this.isEnded = true;
    this.endHold?.();
    this.examiner.stopSpeaking();
    this.stopClock();
    // Who has only looked in keeps nothing: another window may have gone on with the exam.
    if (this.changeCount > 0) void this.store();
  }

  private takeTurn(): Promise<void> {
    return this.attempt("Oral exam examiner turn failed", "checking", async () => {
      const request = this.request();
      const said = await this.examiner.turn(request);
      if (this.isEnded) return;
      if (said.decision === "follow_up") {
        this.changeQuestion((question) => ({ ...question, followUps: question.followUps + 1 }));
        return this.speak(said);
      }
      this.changeQuestion((question) => ({ ...question, done: true }));
      // Some may have been left out meanwhile.
      const { length } = this.current.getNonReactive().questions!;
      if (request.index < length - 1) return this.askQuestion(request.index + 1, said.say);
      const closing = said.say || translate("Thank you, that concludes the exam.");
      await this.speak({ ...said, say: closing });
      await this.finish();
    });
  }

  private finish(): Promise<void> {
    this.stopClock();
    return this.attempt("Oral exam grading failed", "grading", async () => {
      const grade = await this.examiner.grade(this.current.getNonReactive().questions ?? []);
      this.change({ grade, stage: "graded" });
      await this.store();
      void this.takeIntoTopics(grade);
    });
  }

  private async askQuestion(index: number, transition: string): Promise<void> {
    this.change({ index, elapsedMs: 0 });
    this.startedAt = this.current.getNonReactive().isOnHold ? undefined : performance.now();
    const { question } = this.current.getNonReactive().questions![index]!;
    await this.speak({ decision: "follow_up", say: [transition, question].filter((part) => part).join("\n\n") });
  }

  private async speak({ explanation, hint, say }: OralExamTurn): Promise<void> {
    if (this.isEnded) return;
    this.add({ role: "examiner", text: say, ...(hint && { hint }), ...(explanation && { explanation }) });
    await this.store();
    this.change({ stage: "speaking" });
    if (this.current.getNonReactive().isOnHold) await new Promise<void>((resolve) => (this.endHold = resolve));
    if (this.isEnded) return;
    await this.examiner.say(say);
    if (!this.isEnded && this.current.getNonReactive().stage === "speaking") this.change({ stage: "answering" });
  }

  /** Nothing that was said is lost by a failure: the same is asked again. */
  private async attempt(
    report: string,
    stage: OralExamStage,
    run: () => Promise<void>,
    stageOnFailure = stage,
  ): Promise<void> {
    this.change({ stage, error: undefined });
    try {
      await run();
    } catch (error) {
      reportErrorToSentry(report, { extra: { mode: "oral_exam", error } });
      if (this.isEnded) return;
      this.again = () => this.attempt(report, stage, run, stageOnFailure);
      this.change({ error: wordsForFailure(error), stage: stageOnFailure });
    }
  }

  private request(): ExaminerRequest {
    const { index = 0, questions = [] } = this.current.getNonReactive();
    return { setup: this.setup, questions, index, timeIsUp: this.elapsedMs() > SECONDS_PER_QUESTION * 1000 };
  }

  private add(exchange: OralExamExchange): void {
    this.changeQuestion((question) => ({ ...question, exchanges: [...question.exchanges, exchange] }));
  }

  private changeQuestion(change: (question: AskedOralQuestion) => AskedOralQuestion): void {
    const { index, questions = [] } = this.current.getNonReactive();
    this.change({ questions: questions.map((question, each) => (each === index ? change(question) : question)) });
  }

  private change(patch: Partial<OralExamState>): void {
    this.current.set({ ...this.current.getNonReactive(), ...patch });
  }

  private stopClock(): void {
    this.change({ elapsedMs: this.elapsedMs() });
    this.startedAt = undefined;
  }

  /** The exam goes on where it can't be kept. */
  async store(): Promise<void> {
    clearTimeout(this.draftTimer);
    const { draft, grade, index = 0, leftOut, opening = "", questions } = this.current.getNonReactive();
    if (!questions) return;
    const count = ++this.changeCount;
    const exam = { setup: this.setup, opening, questions, index, elapsedMs: this.elapsedMs(), draft, leftOut, grade };
    try {
      await this.examiner.store(exam);
    } catch (error) {
      reportErrorToSentry("Oral exam could not be kept", { extra: { error } });
    }
    this.keptCount = count;
  }
}
