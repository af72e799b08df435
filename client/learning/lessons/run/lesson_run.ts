import { isAnyPrivate, privateNotesRefusal } from "#client/ai_calls/calls/may_use_ai.ts";
import { RUN_INTERRUPTED } from "#client/ai_calls/runs/pipeline_requests.ts";
import type { ContinuedBy, PromptPipelineRunConnection } from "#client/ai_calls/runs/run_connection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type InteractiveLearnLesson, readLesson, type StoredLesson } from "#client/records/lessons/lesson.ts";
import { failures } from "#client/runtime/needs.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import type { InteractiveLearnLessonStorage } from "../saved/lesson_storage.ts";
import {
  type LessonInput,
  type LessonRunRecord,
  parseLessonRunRecord,
  serializeLessonRunRecord,
} from "../saved/run_record.ts";
import type { WaitStage } from "../slides/wait_timer.ts";
import { getLessonErrorMessage, showLessonErrorToast } from "./lesson_errors.ts";
import { type LessonSettings, type LessonSource, makeLessonInput, sourceKeyOf } from "./lesson_source.ts";

export const LESSON_PIPELINE = "interactive-learn";

/** The lesson as it stands. Replaced with each change. */
export interface LessonRunState {
  /** "none": nobody has asked for one yet. */
  status: "none" | "running" | "done" | "failed";
  /** What is being done before there is a slide. */
  stage?: WaitStage;
  lesson?: InteractiveLearnLesson;
  /** The same with everything that is not for the page. */
  output?: StoredLesson;
  /** Why there is no more of it. */
  error?: string;
  /** The run was interrupted, and can go on. */
  canContinue?: boolean;
  /** Another lesson is on its way. This one stays until that has its first slide. */
  isBeingReplaced?: boolean;
}

type PagePictures = Pick<LessonInput, "pdfPages" | "occlusionPages" | "figurePages">;

export interface LessonRunParts {
  source: LessonSource;
  storage: InteractiveLearnLessonStorage;
  /** As at the last time. */
  settings: LessonSettings;
  /** Names the lesson to the backend. */
  lessonKey: string;
  /** Sends pictures of the source's pages. */
  upload(signal: AbortSignal): Promise<PagePictures>;
}

const unavailable = () =>
  new Error(
    translate("This lesson run is no longer available. Retry preparing the lesson before requesting more detail."),
  );

/**
 * The runs of one open lesson: the one that writes it, and later ones that add what the student asks for. A finished lesson needs none
 * to be shown.
 */
export class InteractiveLearnLessonRun {
  readonly state = new ReactiveVar<LessonRunState>({ status: "none" }, Object.is, "lessonRun");
  private readonly closed = new AbortController();
  private connection?: PromptPipelineRunConnection;
  private unsubscribe = () => {};
  /** What was asked for and has no answer yet, by what it is. */
  private readonly triggers = new Map<string, Promise<unknown>>();
  /** The connection that is being made for triggers. All that are asked for meanwhile wait for it. */
  private forkPending?: Promise<PromptPipelineRunConnection>;
  /** The program lets an interrupted run go on once; then it is up to the person. */
  private hasContinued = false;
  private hasReportedSlides = false;
  private settings: LessonSettings;

  constructor(private readonly parts: LessonRunParts) {
    this.settings = parts.settings;
  }

  /** Shows what there is: the finished lesson, or what its run has made of it. */
  async open(): Promise<void> {
    const { completed } = this.parts.storage;
    if (completed) return this.publish(completed, { status: "done" });
    const record = this.readRecord();
    if (!record) return;
    this.state.set({ status: "running", stage: "plan" });
    await this.follow(record.input, record.runId);
  }

  /** Writes the lesson, or another one. The old one stays with all its progress until the first new slide is there. */
  async generate(settings: LessonSettings): Promise<void> {
    const before = this.state.getNonReactive();
    if (before.isBeingReplaced) return;
    const isReplacing = before.status !== "running" && countSlides(before.output) > 0;
    this.leaveConnection();
    this.state.set(isReplacing ? { ...before, isBeingReplaced: true } : { status: "running", stage: "pages" });
    this.hasContinued = false;
    this.settings = settings;
    try {
      const input = makeLessonInput(this.parts.source, settings, crypto.randomUUID());
      const pictures = await this.upload();
      this.reachStage("plan");
      await this.follow({ ...input, ...pictures });
    } catch (error) {
      if (!this.closed.signal.aborted) this.fail(error);
    }
  }

  /** For a run that was interrupted once more. */
  continue(): void {
    const { error, canContinue, ...state } = this.state.getNonReactive();
    this.state.set({ ...state, status: "running" });
    // How the run goes on is told to whoever follows it, here and below.
    this.connection?.continueInterrupted("user").catch(() => {});
  }

  /** Has the backend add something to the lesson, and answers what comes of it. */
  trigger(name: string, args: unknown, by: ContinuedBy = "user"): Promise<unknown> {
    const asked = JSON.stringify([name, args]);
    // Whoever presses twice wants it, and pays for it, once.
    const running =
      this.triggers.get(asked) ?? this.runTrigger(name, args, by).finally(() => this.triggers.delete(asked));
    this.triggers.set(asked, running);
    return running;
  }

  private async runTrigger(name: string, args: unknown, by: ContinuedBy): Promise<unknown> {
    if (this.state.getNonReactive().isBeingReplaced)
      throw new Error(translate("Another lesson is being written. Please wait until it is there."));
    // It may have become so since the lesson was written.
    refusePrivate(this.parts.source.zib);
    const connection = await this.getTriggerConnection(by);
    const result = await connection.runTrigger(name, args, this.closed.signal, by);
    // Half a lesson would count as all of it the next time.
    if (this.state.getNonReactive().status === "done") this.saveCompleted(connection);
    return result;
  }

  close(): void {
    this.closed.abort(new DOMException(translate("The lesson is no longer open."), "AbortError"));
    this.leaveConnection();
  }

  private async follow(input: LessonInput, attachRunId?: string): Promise<void> {
    const { storage, source, lessonKey } = this.parts;
    const { PromptPipelineRunConnection } = await loadConnection();
    this.closed.signal.throwIfAborted();
    const given = attachRunId ? { attachRunId } : { input: { ...input }, about: [source.zib] as const };
    const connection = new PromptPipelineRunConnection(LESSON_PIPELINE, { ...given, lessonKey });
    const isFirst = !this.state.getNonReactive().isBeingReplaced;
    let hasBegun = false;
    let savedRunId = attachRunId;
    this.use(connection, () => {
      const { status, error, output, runId } = connection.store;
      const lesson = output as StoredLesson | undefined;
      if (!hasBegun && countSlides(lesson) > 0) {
        hasBegun = true;
        void storage.startGeneration(lesson!.generationId);
      }
      if (runId && runId !== savedRunId && (hasBegun || isFirst)) {
        savedRunId = runId;
        storage.saveRun(serializeLessonRunRecord({ sourceKey: runKeyOf(source, input), runId, input }));
      }
      if (status === "failed") {
        const isInterrupted = error?.code === RUN_INTERRUPTED;
        if (isInterrupted && !this.hasContinued) {
          this.hasContinued = true;
          // A new failure comes here too.
          connection.continueInterrupted("auto").catch(() => {});
        } else if (hasBegun)
          this.publish(lesson!, { status, error: getLessonErrorMessage(error), canContinue: isInterrupted });
        else this.fail(error);
      } else if (hasBegun) this.publish(lesson!, { status });
      else if (lesson?.generationId) this.reachStage("slides");
      if (status === "done") {
        if (hasBegun) this.saveCompleted(connection);
        else this.fail(new Error(translate("The server has written no slides. Please try again.")));
      }
    });
    connection.start();
  }

  private reachStage(stage: WaitStage): void {
    const state = this.state.getNonReactive();
    if (state.stage && state.stage !== stage) this.state.set({ ...state, stage });
  }

  /** Nothing has come. The lesson that was there before stays. */
  private fail(error: unknown): void {
    const { isBeingReplaced, canContinue, ...before } = this.state.getNonReactive();
    this.leaveConnection();
    if (isBeingReplaced) {
      this.state.set(before);
      const reason = translate("Writing a lesson needs AI credits.");
      showLessonErrorToast(error, translate("The lesson could not be written."), reason);
    } else this.state.set({ status: "failed", error: getLessonErrorMessage(error) });
  }

  private use(connection: PromptPipelineRunConnection, onChange: () => void): void {
    this.leaveConnection();
    this.connection = connection;
    this.unsubscribe = connection.store.subscribe(onChange);
  }

  private leaveConnection(): void {
    this.unsubscribe();
    this.connection?.stop();
    this.connection = undefined;
  }

  private publish(output: StoredLesson, state: LessonRunState): void {
    const read = readLesson(output);
    if (read && read.unreadable > 0 && state.status === "done" && !this.hasReportedSlides) {
      this.hasReportedSlides = true;
      failures().report(new Error(`${read.unreadable} slides could not be read`), "reading a lesson");
    }
    this.state.set({ ...state, output, lesson: read?.lesson });
  }

  private saveCompleted({ store }: PromptPipelineRunConnection): void {
    const { triggerDebugNodesByKey, ...lesson } = store.output as StoredLesson;
    const { source, settings } = this.parts;
    const sourceKey = sourceKeyOf(source, makeLessonInput(source, settings, lesson.generationId as string));
    void this.parts.storage.saveCompleted({ ...lesson, sourceKey, runId: store.runId } as StoredLesson & {
      sourceKey: string;
    });
  }

  private readRecord(): LessonRunRecord | undefined {
    const { source, storage } = this.parts;
    const current = makeLessonInput(source, this.settings, "");
    return parseLessonRunRecord(
      Tracker.nonreactive(() => storage.run),
      runKeyOf(source, current),
      current,
    );
  }

  /** The run that serves the lesson now. One that the backend has forgotten is followed by a new one, which begins with the lesson. */
  private async getTriggerConnection(by: ContinuedBy): Promise<PromptPipelineRunConnection> {
    this.closed.signal.throwIfAborted();
    if (this.forkPending) return this.forkPending;
    const { connection } = this;
    const { output, status } = this.state.getNonReactive();
    const runId = connection?.store.runId || (output?.runId as string | undefined);
    if (connection && !runId) return connection;
    if (runId) {
      const { getPromptPipelineRunStatus } = await import("#client/ai_calls/runs/pipeline_requests.ts");
      const run = await getPromptPipelineRunStatus(LESSON_PIPELINE, runId).catch((error) => {
        if (error?.code === "NOT_FOUND") return undefined;
        throw error;
      });
      this.closed.signal.throwIfAborted();
      if (this.connection !== connection) return this.getTriggerConnection(by);
      const isAlive = run?.status === "running" || (run?.status === "done" && !run.inputsExpired);
      if (isAlive || run?.interrupted) return connection ?? this.whileForking(() => this.attach(runId));
    }
    if (status !== "done" || !output) throw unavailable();
    return this.whileForking(() => this.fork(output));
  }

  private whileForking(setUp: () => Promise<PromptPipelineRunConnection>): Promise<PromptPipelineRunConnection> {
    this.forkPending ??= setUp()
      .then(async (connection) => {
        await connection.waitForRunId({ signal: this.closed.signal });
        return connection;
      })
      .catch((error) => {
        this.leaveConnection();
        throw error;
      })
      .finally(() => {
        this.forkPending = undefined;
      });
    return this.forkPending;
  }

  /** It only serves triggers: the lesson is here already. */
  private async attach(runId: string): Promise<PromptPipelineRunConnection> {
    const { PromptPipelineRunConnection } = await loadConnection();
    const { lessonKey } = this.parts;
    return this.serve(new PromptPipelineRunConnection(LESSON_PIPELINE, { attachRunId: runId, lessonKey }));
  }

  private async fork(seedCompletedLesson: StoredLesson): Promise<PromptPipelineRunConnection> {
    const { source, lessonKey } = this.parts;
    const [pictures, { PromptPipelineRunConnection }] = await Promise.all([this.upload(), loadConnection()]);
    this.closed.signal.throwIfAborted();
    const input = {
      ...makeLessonInput(source, this.settings, seedCompletedLesson.generationId),
      ...pictures,
      seedCompletedLesson,
    };
    const connection = new PromptPipelineRunConnection(LESSON_PIPELINE, { input, about: [source.zib], lessonKey });
    this.serve(connection);
    connection.start();
    return connection;
  }

  private upload(): Promise<PagePictures> {
    refusePrivate(this.parts.source.zib);
    return this.parts.upload(this.closed.signal);
  }

  private serve(connection: PromptPipelineRunConnection): PromptPipelineRunConnection {
    connection.store.output = this.state.getNonReactive().output;
    this.use(connection, () => {
      const { output } = connection.store;
      const { status } = this.state.getNonReactive();
      if (countSlides(output as StoredLesson) > 0) this.publish(output as StoredLesson, { status });
    });
    return connection;
  }
}

/** Whether a lesson fills the gaps of its source is only asked on the first steps. Who goes on with it elsewhere wants the same one. */
const runKeyOf = (source: LessonSource, input: LessonInput) => sourceKeyOf(source, { ...input, thinSource: undefined });

/** Before anything of the source leaves this computer. */
export function refusePrivate(source: ZibObject): void {
  if (isAnyPrivate([source])) throw new Error(privateNotesRefusal());
}

const loadConnection = () => import("#client/ai_calls/runs/run_connection.ts");

function countSlides(lesson: StoredLesson | undefined): number {
  return Array.isArray(lesson?.slides) ? lesson.slides.length : 0;
}
