/*
 * Gives each quiz question a quality label, mostly by asking AI prompts, and may reword a
 * multiple-choice question on the way. All questions of a batch go through classifyQuestion at
 * once, which picks the figure check, the multiple-choice check with its single repair, or the
 * free-response check. The prompt runner is handed down as an argument, so classifyOnRecord can
 * wrap it and note each answer without the checks knowing. A prompt that fails ends in GOOD,
 * except during a repair, where the earlier bad label stays.
 */
import type { AiPromptBucket } from "#client/ai_calls/calls/ai_call.ts";
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { runAIDecisionCallAsync } from "#client/ai_calls/calls/decisions.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { GeneratedQuizQuestion, QuestionCheckRecord } from "#client/records/practice_exam.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { plainQuestion } from "../questions/plain_question.ts";

/**
 * An answer has to match one of these letter for letter. Respelling one here turns answers with
 * the old word into OTHER_BAD.
 */
const classes = [
  "GOOD",
  "BAD",
  "BAD_AMBIGIOUS",
  "BAD_AMBIGIOUS_QUESTION",
  "BAD_WRONG_ANSWER",
  "BAD_DOESNT_NEED_MEMORY",
  "BAD_REFERENCES_MISSING_ENTITY",
  "BAD_NOT_AT_ALL_USEFUL",
  "BAD_NOT_EXTREMELY_USEFUL",
] as const;
/**
 * Of the labels added to the list, parseQuizQuestionQuality yields only OTHER_BAD. An answer that
 * says BAD_FIGURE_SHOWS_ANSWER is read as OTHER_BAD too.
 */
export type QuizQuestionQuality =
  | (typeof classes)[number]
  | "OTHER_BAD"
  | "BAD_FIGURE_SHOWS_ANSWER"
  | "BAD_ANSWER_LENGTH_GIVEAWAY"
  | "BAD_OUTSIDE_COURSE_RULES";

export interface ClassifiedQuestion {
  /** As written, or mended. */
  question: GeneratedQuizQuestion;
  classification: QuizQuestionQuality;
}

/** Runs a prompt and answers its text. */
export type CheckPromptRunner = (
  promptName: string,
  promptVersion: number,
  args: Record<string, unknown>,
  /** Gets what the model has thought. */
  onReasoning?: (text: string) => void,
) => Promise<string>;

export interface CheckedMaterial {
  examDescription: string;
  sourceText: string;
  /** Exhibits refer to them by number, from 1. */
  imageUrls: readonly string[];
  /** The text of some pages only. */
  textOfPages?(pages: readonly number[]): string;
  /**
   * Keyed by the bullet numbers that a question carries in outlineBulletNumbers. It narrows the
   * source only together with textOfPages.
   */
  pagesByBullet?: ReadonlyMap<number, readonly number[]>;
  source: ZibObject;
  bucket?: AiPromptBucket;
}

const LONGEST_SOURCE = 60_000;
const TIME_LIMIT_MS = 60_000;
const ADD_CONTEXT = "learn_pdf_add_context_to_question";

/**
 * Only the first word counts, in any case: "good, because" fails on its comma and becomes
 * OTHER_BAD, while "good because" is GOOD. An empty answer is OTHER_BAD.
 */
export function parseQuizQuestionQuality(output: string): QuizQuestionQuality {
  const word = output.trim().toUpperCase().split(/\s/)[0];
  return classes.find((name) => name === word) ?? "OTHER_BAD";
}

/**
 * Whether the right answer stands out by its length. A little longer is often let pass, or only short ones would be right.
 * `draw` is from 0 to 1.
 */
export function isGivenAwayByLength(question: GeneratedQuizQuestion, draw: number): boolean {
  const length = question.type === "multiple_choice" ? (question.correct_answer?.trim().length ?? 0) : 0;
  if (length === 0) return false;
  const longest = Math.max(0, ...(question.wrong_answers ?? []).map((answer) => answer.trim().length));
  // With a longest wrong answer of 20 characters and a right one of 22, a draw of 0.5 gives true,
  // but a draw of 0.9 allows up to 24 and gives false. Without wrong answers the limit is 0, so
  // any right answer stands out.
  return length > (draw < 0.75 ? longest : 1.2 * longest);
}

/** All at the same time. A check that can't run lets its question pass. */
export function classifyQuizQuestionsQuality(
  questions: readonly GeneratedQuizQuestion[],
  material: CheckedMaterial,
  run: CheckPromptRunner = runnerFor(material),
): Promise<ClassifiedQuestion[]> {
  const isForDevelopers = UserDataStore.devToolsOpen.getNonReactive() === true;
  const classify = isForDevelopers ? classifyOnRecord : classifyQuestion;
  // The results keep the order of the questions, whichever check ends first.
  return Promise.all(questions.map((question) => classify(question, material, run)));
}

async function classifyQuestion(
  question: GeneratedQuizQuestion,
  material: CheckedMaterial,
  run: CheckPromptRunner,
): Promise<ClassifiedQuestion> {
  const answer = question.type === "free_response" ? question.sample_answer : question.correct_answer;
  // Without a question or an answer there is nothing to judge, so no prompt is spent.
  if (!question.question?.trim() || !answer?.trim()) return { question, classification: "OTHER_BAD" };
  // Any Markdown image in the question leads here, and the text prompts below are then skipped for
  // it.
  if (/!\[[^\]]*\]\([^)]*\)/.test(question.question)) {
    return { question, classification: await checkFigureShowsAnswer(question, material) };
  }
  try {
    if (question.type === "multiple_choice") {
      // The await matters: without it a rejected check would get past the catch below and fail the
      // whole batch.
      return await evaluateLearnPdfMcqQualityWithRepair(question, material, run);
    }
    const args = { concept: question.question, question: question.question, answer };
    const study_goals = material.examDescription;
    const output = await run("learn_pdf_check_is_good_free_response", 1, { ...args, study_goals });
    return { question, classification: parseQuizQuestionQuality(output) };
  } catch {
    return { question, classification: "GOOD" };
  }
}

/** The question takes along what each check has answered. */
async function classifyOnRecord(...[question, material, run]: Parameters<typeof classifyQuestion>) {
  const promptTraces: QuestionCheckRecord["promptTraces"][number][] = [];
  const { classification, question: checked } = await classifyQuestion(
    question,
    material,
    async (name, version, args) => {
      // The runner has to hand over its reasoning before it resolves, since the trace is put
      // together right after the await.
      let reasoning: string | undefined;
      const output = await run(name, version, args, (text) => {
        reasoning = text;
      });
      // A repair answers with a question and not with a label. Parsing it would put a false
      // OTHER_BAD on record.
      const isRepair = name === ADD_CONTEXT;
      // Traces stand in the order in which answers arrive, which can differ between the two
      // parallel checks. A prompt that throws leaves none, so a failed repair doesn't show in
      // didRunAddContextPrompt.
      promptTraces.push({
        promptName: name,
        ...(reasoning && { reasoning }),
        output,
        ...(!isRepair && { classification: parseQuizQuestionQuality(output) }),
      });
      return output;
    },
  );
  const developmentDebugMetadata: QuestionCheckRecord = {
    finalClassification: classification,
    didRunAddContextPrompt: promptTraces.some(({ promptName }) => promptName === ADD_CONTEXT),
    promptTraces,
  };
  return { classification, question: { ...checked, developmentDebugMetadata } };
}

/** A question that speaks of something which only its source shows is written anew once. */
export async function evaluateLearnPdfMcqQualityWithRepair(
  question: GeneratedQuizQuestion,
  material: Pick<CheckedMaterial, "examDescription" | "sourceText" | "textOfPages" | "pagesByBullet">,
  run: CheckPromptRunner,
): Promise<ClassifiedQuestion> {
  const answers = { answer: question.correct_answer, wrong_answers: (question.wrong_answers ?? []).join("\n") };
  const check = async (text: string): Promise<QuizQuestionQuality> => {
    const args = { question: text, ...answers, study_goals: material.examDescription };
    // Both prompts judge the same text. If either fails, the whole check fails, even when the
    // other has answered.
    const [one, other] = (
      await Promise.all([run("learn_pdf_check_is_good_mcq", 2, args), run("learn_pdf_check_is_good_mcq_2", 2, args)])
    ).map(parseQuizQuestionQuality) as [QuizQuestionQuality, QuizQuestionQuality];
    // This label wins over any other, as it is the only one that leads to a repair. Otherwise the
    // first bad one counts: GOOD and BAD_AMBIGIOUS give BAD_AMBIGIOUS.
    if ([one, other].includes("BAD_REFERENCES_MISSING_ENTITY")) return "BAD_REFERENCES_MISSING_ENTITY";
    return one === "GOOD" ? other : one;
  };
  const classification = await check(question.question);
  if (classification !== "BAD_REFERENCES_MISSING_ENTITY") return { question, classification };
  // This needs its own catch. In the one of classifyQuestion, a failed repair would turn a
  // question already found bad into a GOOD one.
  try {
    const output = await run(ADD_CONTEXT, 3, {
      question: question.question,
      ...answers,
      source_text: sourceTextFor(question, material),
      languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()),
    });
    const text = readRepairedText(output);
    if (!text) return { question, classification };
    // The second verdict is final, even if it is BAD_REFERENCES_MISSING_ENTITY again. The reworded
    // question is a copy, and the given one stays as it was.
    return { question: { ...question, question: text }, classification: await check(text) };
  } catch {
    return { question, classification };
  }
}

function sourceTextFor(
  { outlineBulletNumbers = [] }: GeneratedQuizQuestion,
  { pagesByBullet, sourceText, textOfPages }: Pick<CheckedMaterial, "sourceText" | "textOfPages" | "pagesByBullet">,
): string {
  // Bullets on pages 4, 5 and 5, 6 ask for pages 4, 5 and 6 once each. Bullets without known pages
  // add nothing, and if no page is left, the whole source is used, cut at its end to
  // LONGEST_SOURCE characters.
  const pages = outlineBulletNumbers.flatMap((bullet) => pagesByBullet?.get(bullet) ?? []);
  const text = pages.length > 0 && textOfPages ? textOfPages([...new Set(pages)]) : sourceText;
  return text.slice(0, LONGEST_SOURCE);
}

/** What stands in `<QUESTION>`, or all of it, without the fences and elements that models put around a text. */
export function readRepairedText(output: string): string {
  // An empty element counts as none, so the whole output is then taken.
  const tagged = /<question>([\s\S]*?)<\/question>/i.exec(output)?.[1]?.trim();
  let text = (tagged || output)
    .trim()
    .replace(/^```(?:xml|markdown|md|text)?\s*/i, "")
    .replace(/\s*```$/, "")
    .trim();
  // Takes off up to three elements that each enclose the whole text, one per round. One with
  // attributes, or one that closes before the end of the text, stays.
  for (let depth = 0; depth < 3; depth++) {
    const inner = /^<([a-z_][\w:.-]*)>([\s\S]*)<\/\1>$/i.exec(text)?.[2];
    if (inner === undefined) break;
    text = inner.trim();
  }
  return text;
}

/** Whether somebody who sees the exhibit needs to know nothing any more. */
async function checkFigureShowsAnswer(
  question: GeneratedQuizQuestion,
  { bucket, imageUrls, source }: CheckedMaterial,
): Promise<QuizQuestionQuality> {
  // Exhibit 3 is imageUrls[2]. A link with alt text, number 0 or a number past the list finds no
  // picture, and the question passes.
  const number = /!\[\]\(learn-pdf-image:(\d+)\)/.exec(question.question)?.[1];
  const image = number && imageUrls[Number(number) - 1];
  if (!image?.startsWith("data:")) return "GOOD";
  try {
    const { answers } = await runAIDecisionCallAsync({
      promptName: "quiz_figure_shows_answer",
      feature: AiFeature.QuizQuestionGeneration,
      args: {
        question: plainQuestion(question.question),
        correct_answer: question.correct_answer ?? question.sample_answer,
        wrong_answers: question.wrong_answers ?? [],
      },
      images: [image],
      about: [source],
      bucket,
    });
    // A score of exactly 0.5 already counts as shown, and a missing one as 0.
    return (answers.shows_answer?.noul ?? 0) >= 0.5 ? "BAD_FIGURE_SHOWS_ANSWER" : "GOOD";
  } catch (error) {
    // The call to this function stands outside the try of classifyQuestion, so an error let out
    // here would reject the whole batch.
    reportErrorToSentry("Learn PDF quiz figure answer check failed", { extra: { error } });
    return "GOOD";
  }
}

function runnerFor({ bucket, source }: CheckedMaterial): CheckPromptRunner {
  return async (promptName, promptVersion, args, onReasoning) => {
    const { output, reasoning = "" } = await runAIPromptCallAsync({
      ...{ promptName, promptVersion, args, bucket, about: [source], errorHandlers: silentAiErrors },
      aiArea: "LearnPdf",
      apiTimeoutMs: TIME_LIMIT_MS,
    });
    onReasoning?.(reasoning);
    return output;
  };
}
