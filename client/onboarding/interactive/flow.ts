import { learningPlace } from "#client/learning/needs.ts";
import { mayLearnWithAi } from "#client/learning/plan/pipeline/learning_prompt.ts";
import { planRunOf, startStudyPlan } from "#client/learning/plan/pipeline/plan_runs.ts";
import { getEffectiveStudyLanguage } from "#client/learning/plan/pipeline/source_profile.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { personNamePattern } from "#client/settings/account/account_forms.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { chooseFile } from "#client/ui/pickers/choose_file.ts";
import type { FailurePanelProps } from "../failure_panel.tsx";
import { countPages, uploadOnboardingPdf, validateOnboardingPdf } from "../first_pdf.ts";
import { markAsOver } from "../leaving.ts";
import { firstSteps } from "../needs.ts";
import { countSlideshowEnd } from "../slideshow_end.ts";
import { fileFirstSource } from "../subject_folder.ts";
import {
  chooseOnlyNotes,
  ONLY_NOTES,
  type SurveyAnswers,
  type SurveyQuestion,
  storeLearnerName,
  storeSurveyAnswer,
  withAnswer,
} from "../survey.ts";
import { prefetchLessonMedia } from "./lesson_media.ts";
import { isDemoPage, type OnboardingPageId, type OrderFacts, onboardingPageOrder } from "./page_order.ts";
import type { LessonDetail } from "./pdf_questions.tsx";
import type { SampleLesson } from "./sample_lessons.ts";
import { keepProgress, readProgress } from "./saved_progress.ts";

/** Asked by whoever makes the plan of the PDF, which waits for the answer. */
interface LanguageQuestion {
  after: OnboardingPageId;
  detected: string;
  choose(iso: string): void;
}

export interface InteractiveOnboardingState extends OrderFacts, SurveyAnswers {
  page: OnboardingPageId;
  /** What the lesson and the first folder are about. */
  subject?: string;
  languageQuestion?: LanguageQuestion;
  detailQuestion?: { after: OnboardingPageId; pageCount: number; chosen?: LessonDetail };
  detailsDraft: string;
  uploaded?: { pdfId: string };
  learnerName?: string;
  /** Whether the tutor can call somebody by what they have typed as their name. */
  learnerNameCheck?: { name: string; real: boolean };
}

/** Why the person is still on their page, and what can be done about it. */
export type OnboardingProblem = Omit<FailurePanelProps, "onSkip">;

interface RunOptions extends Partial<OnboardingProblem> {
  /** No page comes after it. */
  isEnd?: boolean;
}

/** With the PDF goes what was to be asked about it. */
const noPdf = { uploaded: undefined, languageQuestion: undefined, detailQuestion: undefined };

/** Whoever made so few has said more than they have written. */
const FEW_PAGES = 10;

/** One way through the first steps. The pages show its state and tell it what was chosen. */
export class InteractiveOnboardingFlow {
  readonly state: ReactiveVar<InteractiveOnboardingState>;
  readonly isBusy = new ReactiveVar<boolean>(false, Object.is, "interactiveOnboardingBusy");
  readonly problem = new ReactiveVar<OnboardingProblem | undefined>(
    undefined,
    Object.is,
    "interactiveOnboardingProblem",
  );

  private isClosed = false;

  constructor(readonly demoFirst: boolean) {
    const progress = readProgress(demoFirst) ?? { page: "welcome", answers: {}, goal: "personal", detailsDraft: "" };
    this.state = new ReactiveVar<InteractiveOnboardingState>(progress, Object.is, "interactiveOnboarding");
  }

  /** Whoever has left is led nowhere by what was still being done. */
  close(): void {
    this.isClosed = true;
  }

  patch(changes: Partial<InteractiveOnboardingState>): void {
    this.state.set({ ...this.current, ...changes });
    if (!this.isClosed) keepProgress(this.current);
  }

  /** To the page after the current one. After the last one it is over. */
  async goOn(): Promise<void> {
    if (this.isClosed) return;
    this.problem.set(undefined);
    const next = this.neighbour(1);
    if (next) this.patch({ page: next });
    else await this.completeInteractiveOnboarding();
  }

  goBack(): void {
    this.problem.set(undefined);
    const previous = this.neighbour(-1);
    if (previous) this.patch({ page: previous });
  }

  async chooseSurveyAnswer(question: SurveyQuestion, answer: string): Promise<void> {
    if (answer === ONLY_NOTES) {
      return this.run("answer", () => this.handOffToNotes(), { isEnd: true });
    }
    await this.run("answer", async () => {
      const { goal, typedSubject } = this.current;
      const after = withAnswer(this.current, question, answer);
      // One that was typed before the survey does not depend on it.
      const isOther = after.goal !== goal && typedSubject === undefined;
      this.patch({ ...after, ...(isOther && { subject: undefined, detailsDraft: "" }) });
      await storeSurveyAnswer(question, answer);
    });
  }

  async submitLearnerName(typed: string): Promise<void> {
    const name = typed.trim();
    if (!name) return;
    await this.run("name", async () => {
      await storeLearnerName(name);
      const real = personNamePattern.test(name);
      void recordUsage("ZibbyOnboardingNameSaved");
      void recordUsage("InteractiveOnboardingNameChecked", { real });
      this.patch({ learnerName: name, learnerNameCheck: { name, real } });
    });
  }

  async submitDetails(): Promise<void> {
    this.patch({ subject: this.current.detailsDraft.trim() || undefined });
    await this.goOn();
  }

  /** A first source of one's own. Its plan is made while the survey goes on. */
  async uploadAtUploadPage(files: readonly File[]): Promise<void> {
    if (files.length === 0) return;
    const upload = async () => {
      const source = await uploadOnboardingPdf(validateOnboardingPdf(files)!);
      // They may have come back from the way without a PDF.
      const uploaded = { pdfId: source._id };
      this.patch({ ...noPdf, uploaded, typedSubject: undefined, sampleId: undefined, skipDemo: false });
      if (!this.demoFirst) await this.prepareLesson(source);
    };
    await this.run("upload", upload, {
      title: translate("We couldn’t prepare your file"),
      retryLabel: translate("Choose another file"),
      skipLabel: translate("Skip the demo"),
      onRetry: async () => {
        const file = await chooseFile(".pdf", "onboarding-pdf");
        if (file) await this.uploadAtUploadPage([file]);
      },
    });
  }

  async chooseLessonLanguage(iso: string): Promise<void> {
    this.current.languageQuestion?.choose(iso);
    if (this.current.page === "lessonLanguage") await this.goOn();
  }

  async chooseLessonDetail(chosen: LessonDetail): Promise<void> {
    const { detailQuestion, page } = this.current;
    if (detailQuestion) this.patch({ detailQuestion: { ...detailQuestion, chosen } });
    if (page === "lessonDetail") await this.goOn();
  }

  async goOnWithoutPdf(): Promise<void> {
    this.patch({ ...noPdf, typedSubject: this.current.typedSubject ?? "", skipDemo: false });
    await this.goOn();
  }

  async submitTypedSubject(typed: string): Promise<void> {
    const subject = typed.trim();
    this.patch({ typedSubject: subject, subject: subject || undefined });
    await this.goOn();
  }

  async chooseSample(sample: SampleLesson): Promise<void> {
    this.patch({ sampleId: sample.id });
    void prefetchLessonMedia(sample);
    await this.goOn();
  }

  async skipCurrentPage(): Promise<void> {
    const { answers, page } = this.current;
    const isDemo = isDemoPage(page);
    void recordUsage("InteractiveOnboardingPageSkipped", { page, isDemo });
    this.problem.set(undefined);
    if (page === "lessonLanguage") return this.chooseLessonLanguage(getEffectiveStudyLanguage());
    if (page === "lessonDetail") return this.chooseLessonDetail("strict");
    // They may have named one before they came back.
    if (page === "details" || page === "noPdfSubject") this.patch({ subject: undefined });
    if (!isDemo || (this.demoFirst && page === "upload")) return this.goOn();
    const isSurveyOver = page === "sessionIntro" || page === "volume" || answers.identity !== undefined;
    this.patch({ skipDemo: true, page: isSurveyOver ? "closing" : "identity" });
  }

  /** The lesson needs a plan, which takes as long as the survey. */
  private async prepareLesson(source: ZibObject): Promise<void> {
    if (!(await mayLearnWithAi(source))) return this.patch({ skipDemo: true });
    this.makePlan(source);
    const pageCount = await countPages(source);
    if (pageCount && pageCount < FEW_PAGES) this.patch({ detailQuestion: { after: "upload", pageCount } });
  }

  /** What it has to ask comes after the page that is on screen then. */
  private makePlan(source: ZibObject): void {
    void startStudyPlan(source);
    Tracker.autorun((watch) => {
      const run = planRunOf(source._id);
      if (run && run.type !== "asking_language") return;
      watch.stop("asked or over");
      const { page, uploaded } = this.current;
      // Another PDF has taken its place. This one asks when somebody opens it.
      if (!run || uploaded?.pdfId !== source._id) return;
      const order = onboardingPageOrder(this.current, this.demoFirst);
      const isLate = order.indexOf(page) >= order.indexOf("sessionIntro");
      const { choose, detected } = run;
      this.patch({ languageQuestion: { after: isLate ? "sessionIntro" : page, detected, choose } });
    }, "planOfFirstPdf");
  }

  /** For who only wants to write. The same address shows another way then. */
  private async handOffToNotes(): Promise<void> {
    await chooseOnlyNotes();
    void recordUsage("InteractiveOnboardingHandedOffToNotes");
    firstSteps().beginAnew();
  }

  /** Ends it with what the person has begun: their PDF, or the folder of their subject. */
  private async completeInteractiveOnboarding(): Promise<void> {
    const finish = async () => {
      const { subject, uploaded } = this.current;
      // What may fail comes first: after the mark there is no page left to tell of it.
      const { folder, pdf } = await fileFirstSource(subject, uploaded?.pdfId);
      if (this.isClosed) return;
      markAsOver("finish");
      void recordUsage("InteractiveOnboardingCompleted");
      countSlideshowEnd();
      const opened = pdf ?? folder;
      if (!opened) return firstSteps().openNotes();
      firstSteps().openDocument(opened._id);
      if (!pdf) return;
      void recordUsage("InteractiveOnboardingOpenedPdf");
      await learningPlace().open(pdf._id);
    };
    await this.run("finish", finish, { isEnd: true });
  }

  private get current(): InteractiveOnboardingState {
    return this.state.getNonReactive();
  }

  private neighbour(offset: 1 | -1): OnboardingPageId | undefined {
    const order = onboardingPageOrder(this.current, this.demoFirst);
    return order[order.indexOf(this.current.page) + offset];
  }

  /** One thing at a time, then the next page. A failure leaves the person on this one, with a way to try again. */
  private async run(source: string, act: () => Promise<void>, options: RunOptions = {}): Promise<void> {
    if (this.isBusy.getNonReactive()) return;
    const { isEnd, ...texts } = options;
    this.isBusy.set(true);
    this.problem.set(undefined);
    try {
      await act();
    } catch (error) {
      const context = { step: this.current.page, source };
      this.problem.set({ context, error, onRetry: () => this.run(source, act, options), ...texts });
      return;
    } finally {
      this.isBusy.set(false);
    }
    if (!isEnd) await this.goOn();
  }
}
