import { runAIDecisionCallAsync } from "#client/ai_calls/calls/decisions.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { failures } from "#client/runtime/needs.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { isAboutOneOf } from "../player/coverage.ts";
import { callForLesson, RepeatBackEdits, RepeatBackGrades, RepeatBackPlan } from "../run/lesson_calls.ts";
import type { LessonSource } from "../run/lesson_source.ts";
import {
  addTurn,
  applyGrades,
  applyOutlineEdits,
  type FeynmanOutline,
  type FeynmanOutlineNode,
  isBelowSkipped,
  isOpenQuestion,
  isQuestion,
  isVisibleBullet,
  onlyTaught,
  retryAlmostBullet,
  routeFeynmanUtterance,
  takeUnwrittenSpeech,
  withoutToldPoints,
  withoutTurn,
  withPlan,
} from "./outline.ts";
import { isSilenceReport } from "./silence_report.ts";

/** So much the writer takes at once. */
const BUDGET = 4000;

/** Who answers the student's own questions. */
export interface SectionTutor {
  /** Resolves to what it said. */
  ask(question: string, context: string): Promise<string>;
  /** Aloud, where the student wants to hear the tutor. */
  sayLine(line: string): void;
  stopSpeaking(): void;
  /** Whether it has said these words aloud a moment ago. */
  hasJustSaid(words: string): boolean;
  dispose(): void;
}

/** Of the lesson, or the whole section. */
export interface ExplainedPart {
  title: string;
  pages: readonly number[];
  /** What its slides have taught. */
  texts?: readonly string[];
}

interface WalkParts {
  source: LessonSource;
  lessonKey: string;
  part: ExplainedPart;
  /** What is to be said, where the lesson has it already. */
  points: readonly string[];
  /** The student does not want to learn it. */
  isSkipped?(point: string): boolean;
  /** Nobody where the source is private, or without a server. */
  tutor?: SectionTutor;
  read(): FeynmanOutline;
  change(next: (outline: FeynmanOutline) => FeynmanOutline): void;
  /** There is nothing more to say here. */
  onGoOn(): void;
}

export interface WalkState {
  /** The open question that is being asked, "next" when there is none left. Absent before the first check. */
  step?: string;
  /** What Zibby says. */
  line: string;
  /** The tutor's last answer, until the student goes on. */
  answer?: string;
  /** How many requests are on their way. */
  requests: number;
}

const hasBackend = () => Tracker.nonreactive(() => enableAIFeatures(AiFeature.LearnPDF));
const languageSpec = () => Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage());

/**
 * Leads through the explanation of a section: first the student says what they know, then a check finds what is missing or wrong, and
 * that is asked for piece by piece.
 */
export class GuidedWalk {
  readonly state: ReactiveVar<WalkState>;
  private readonly view = new AbortController();
  /** Whatever was asked before is stale once it is another one. */
  private turn = 0;
  private prepared: Promise<void> = Promise.resolve();
  private writing: Promise<void> = Promise.resolve();
  /** Questions that the student has left behind. */
  private readonly passed = new Set<string>();

  constructor(private readonly parts: WalkParts) {
    const { title } = parts.part;
    const line = translate("Tell me what you know about “{{title}}”.", { title });
    this.state = new ReactiveVar<WalkState>({ line, requests: 0 }, Object.is, "guidedWalk");
    if (parts.read().checks > 0) this.goOn();
  }

  dispose(): void {
    this.view.abort();
    this.parts.tutor?.dispose();
  }

  /** Takes up what was said before, and finds out what there is to be said. */
  async prepare(): Promise<void> {
    this.prepared = this.findPoints();
    await this.prepared;
    // The window may have closed before it was written down.
    await this.writeSpeech();
    const { step } = this.state.getNonReactive();
    if (!step || step === "next" || this.parts.read().nodes.some(({ id }) => id === step)) return;
    // It was asked without a plan. Only a check finds out what is left to ask for.
    await this.check().catch((error) => {
      if (this.view.signal.aborted) return;
      failures().report(error, "Repeat-back check");
      this.askNextQuestion();
    });
  }

  /** Topics and points of the part. What somebody has begun to say keeps its topics. */
  private async findPoints(): Promise<void> {
    const { source, lessonKey, part, points, read, change } = this.parts;
    const { signal } = this.view;
    const { title, pages, texts = [] } = part;
    change(withoutToldPoints);
    if (read().preparation && !read().preparation!.fallback) return;
    // Until the plan is there nothing is asked for.
    if (!read().preparation) {
      change((outline) => ({ ...outline, preparation: { topics: [{ title }], targets: [], fallback: true } }));
    }
    const args = { title, section: source.section.sectionId, pages, languageSpec: languageSpec() };
    const given = { source, lessonKey, args, result: RepeatBackPlan, signal };
    const plan = hasBackend()
      ? await callForLesson("repeatBackPlan", given).catch((error) => {
          if (!signal.aborted) failures().report(error, "Repeat-back plan failed");
        })
      : undefined;
    if (signal.aborted) return;
    const taught = points.length > 0 ? points : texts;
    const own = plan && onlyTaught(plan, (point) => taught.length === 0 || isAboutOneOf(point, taught));
    const topics = own?.topics.length ? own.topics : [{ title }];
    // A question must not tell the point that it asks for.
    const question = translate("What else belongs to “{{title}}”?", { title });
    const targets = own?.targets.length
      ? own.targets
      : points.map((point) => ({ topic: topics[0]!.title, point, question }));
    change((outline) => withPlan(outline, { topics, targets, fallback: !plan || plan.fallback }));
  }

  /** Says what Zibby's line is by now. */
  sayLine(): void {
    this.parts.tutor?.sayLine(this.state.getNonReactive().line);
  }

  /** Whether a microphone has only heard the tutor. It says "go on" too, but a student who says no more than that is meant. */
  isEcho(heard: string): boolean {
    const isCommand = routeFeynmanUtterance(heard) === "goOn" && heard.trim().split(/\s+/).length <= 2;
    return !isCommand && this.parts.tutor?.hasJustSaid(heard) === true;
  }

  /** Whatever the tutor was asked or said before is over. */
  private beginTurn(): number {
    this.parts.tutor?.stopSpeaking();
    return ++this.turn;
  }

  /** Takes what the student has said: a part of the explanation, a question, or that they want to go on. */
  async say(text: string): Promise<void> {
    const turn = this.beginTurn();
    const { step } = this.state.getNonReactive();
    if (step === undefined) return this.writeSpeech(this.takeDown(text));
    const route = routeFeynmanUtterance(text);
    if (route === "goOn") return this.goOn();
    if (route === "question") return this.ask(text);
    // It counts as said while nobody knows what it is: the window may close.
    const said = this.takeDown(text);
    const isExplaining = await this.explainsMaterial(text);
    if (this.turn !== turn || isExplaining) {
      if (this.turn === turn) this.update({ answer: undefined });
      await this.writeSpeech(said, step === "next" ? undefined : step);
      // More may have been said meanwhile. What is added when nothing was left to ask for may bring up something again.
      if (this.turn === turn && hasBackend())
        await this.check().catch((error) => failures().report(error, "Repeat-back check"));
      return;
    }
    this.parts.change((outline) => withoutTurn(outline, said));
    await this.ask(text);
  }

  /** To the next open question, and from the last one out of here. */
  goOn(): void {
    const { step } = this.state.getNonReactive();
    if (step && step !== "next") this.passed.add(step);
    if (step === "next") this.parts.onGoOn();
    else this.askNextQuestion();
  }

  /** The student would rather answer this one. */
  askQuestion(id: string): void {
    const question = this.parts.read().nodes.find((node) => node.id === id);
    if (!question) return;
    this.beginTurn();
    this.passed.delete(id);
    this.update({ step: id, line: this.lineFor(question), answer: undefined });
  }

  /** A point of the outline or a question is not to be asked for any more. */
  leaveOut(id: string, isLeftOut: boolean): void {
    const change = (node: FeynmanOutlineNode): FeynmanOutlineNode =>
      isQuestion(node) ? { ...node, answered: isLeftOut } : { ...node, hidden: isLeftOut };
    this.parts.change((outline) => ({
      ...outline,
      nodes: outline.nodes.map((node) => (node.id === id ? change(node) : node)),
    }));
    const { step } = this.state.getNonReactive();
    if (step && step !== "next" && !this.openQuestions().some((question) => question.id === step))
      this.askNextQuestion();
  }

  /** The student can say better what was almost right. */
  sayAgain(bulletId: string): void {
    const { change, read } = this.parts;
    change((outline) => retryAlmostBullet(outline, bulletId, currentTimeMs()));
    const question = read().nodes.find((node) => isQuestion(node) && node.fixFor === bulletId);
    if (question) this.askQuestion(question.id);
  }

  /** Marks what was said. Rejects when nobody can. */
  async check(): Promise<void> {
    const { source, lessonKey, part, read, change, isSkipped = () => false } = this.parts;
    const { signal } = this.view;
    await this.counted(() => this.prepared);
    const { nodes, preparation } = read();
    const args = {
      nodes: nodes.filter(isVisibleBullet),
      targets: preparation?.targets ?? [],
      pages: part.pages,
    };
    const given = { source, lessonKey, args, result: RepeatBackGrades, signal };
    const grades = await this.counted(() => callForLesson("repeatBackGrade", given));
    const skipped = args.targets.map(({ point }) => point).filter(isSkipped);
    const covered = [...grades.covered, ...skipped];
    change((outline) => applyGrades(outline, { ...grades, covered }, currentTimeMs()));
    this.askNextQuestion();
  }

  private openQuestions(): FeynmanOutlineNode[] {
    const { nodes } = this.parts.read();
    return nodes.filter((node) => isOpenQuestion(node) && !isBelowSkipped(node, nodes));
  }

  private askNextQuestion(): void {
    const open = this.openQuestions().filter(({ id }) => !this.passed.has(id));
    const { step: before } = this.state.getNonReactive();
    const question = open.find(({ id }) => id === before) ?? open[0];
    this.beginTurn();
    this.update({
      step: question?.id ?? "next",
      line: question
        ? this.lineFor(question)
        : translate("That is all I wanted to hear. Say “continue” to go on, or ask me a question."),
      answer: undefined,
    });
  }

  /** With what was wrong, where it asks for that again. */
  private lineFor(question: FeynmanOutlineNode): string {
    const fixed = isQuestion(question) && this.parts.read().nodes.find(({ id }) => id === question.fixFor);
    const explanation = (fixed && isVisibleBullet(fixed) && fixed.explanation) || "";
    return `${explanation} ${question.text}`.trim();
  }

  private update(changes: Partial<WalkState>): void {
    if (!this.view.signal.aborted) this.state.set({ ...this.state.getNonReactive(), ...changes });
  }

  private async counted<T>(run: () => Promise<T>): Promise<T> {
    this.update({ requests: this.state.getNonReactive().requests + 1 });
    try {
      return await run();
    } finally {
      this.update({ requests: this.state.getNonReactive().requests - 1 });
    }
  }

  /** Answers the number of the turn. */
  private takeDown(text: string): number {
    this.parts.change((outline) => addTurn(outline, text));
    return this.parts.read().turns.at(-1)!.id;
  }

  /** Without somebody who could answer, all that is said belongs to the explanation. */
  private async explainsMaterial(message: string): Promise<boolean> {
    const { source, part, read, tutor } = this.parts;
    if (!tutor || !Tracker.nonreactive(() => enableAIFeatures(AiFeature.FeynmanMode))) return true;
    const { signal } = this.view;
    const topics = (read().preparation?.topics ?? []).map(({ title }) => title).join("\n");
    const { line: zibbyLine } = this.state.getNonReactive();
    try {
      const { answers } = await this.counted(() =>
        runAIDecisionCallAsync({
          ...{ promptName: "feynman_ask_or_explain", feature: AiFeature.FeynmanMode, about: [source.zib], signal },
          args: { title: part.title, topics, zibbyLine, message },
        }),
      );
      return (answers.explains_material?.noul ?? 1) >= 0.5;
    } catch (error) {
      if (!signal.aborted) failures().report(error, "Feynman ask-or-explain check failed");
      return true;
    }
  }

  private async ask(question: string): Promise<void> {
    const { part, read, source, tutor } = this.parts;
    // It may have become private since.
    if (!tutor || isAnyPrivate([source.zib])) {
      this.update({ line: translate("Say “continue” to go on, or ask me a question.") });
      return;
    }
    const { turn } = this;
    const { step, line } = this.state.getNonReactive();
    const notes = read()
      .nodes.filter(isVisibleBullet)
      .map(({ text, mark }) => `- ${text}${mark ? ` (${mark})` : ""}`);
    const asked = read().nodes.find(({ id }) => id === step)?.text ?? step;
    const context = [
      `The student explains the section “${part.title}” in their own words, and has a question.`,
      `Current step: ${asked}`,
      `You have just said: ${line}`,
      `What the student has said so far:\n${notes.join("\n")}`,
    ];
    try {
      const reply = await this.counted(() => tutor.ask(question, context.join("\n\n")));
      if (this.turn === turn && reply.trim() && !isSilenceReport(reply)) this.update({ answer: reply });
    } catch (error) {
      failures().report(error, "Feynman tutor question failed");
      const line = translate("I could not answer that just now. Ask again, or say “continue”.");
      if (this.turn === turn) this.update({ line, answer: undefined });
    }
  }

  /** Makes bullets of all that was said up to a turn, one piece after the other. Without the backend's writer each piece is one. */
  private writeSpeech(last = this.parts.read().turns.at(-1)?.id ?? 0, under?: string): Promise<void> {
    this.writing = this.writing.then(async () => {
      while (!this.view.signal.aborted && (await this.writePiece(last, under)));
    });
    return this.writing;
  }

  /** Answers whether there was something to write. Until its edits are there it counts as not written: the window may close. */
  private async writePiece(throughTurn: number, under: string | undefined): Promise<boolean> {
    const { source, lessonKey, read, change } = this.parts;
    const { signal } = this.view;
    const { nodes, preparation, turns, ...outline } = read();
    const said = { ...outline, nodes, turns: turns.filter(({ id }) => id <= throughTurn) };
    const { newSpeech, previousSpeech, ...place } = takeUnwrittenSpeech(said, BUDGET);
    if (!newSpeech) return false;
    const args = { newSpeech, previousSpeech, nodes, topics: preparation?.topics ?? [], asked: under };
    const topic = preparation?.topics.length === 1 ? 1 : 0;
    const plain = { add: [{ topic, under, text: newSpeech }], remove: [], edit: [] };
    const given = { source, lessonKey, args, result: RepeatBackEdits, signal };
    const edits = hasBackend()
      ? await this.counted(() => callForLesson("repeatBackWrite", given)).catch((error) => {
          if (!signal.aborted) failures().report(error, "Writing the outline failed");
          return plain;
        })
      : plain;
    if (!signal.aborted) change((before) => ({ ...applyOutlineEdits(before, edits, currentTimeMs()), ...place }));
    return true;
  }
}
