/*
 * Grades answers with AI, either in one step or in two. The direct way builds a payload, runs one
 * prompt through grade and parses the tagged reply into a GradeResult. The queue way first gets a
 * decision, from equal texts, a precomputed decision or an AI decision call, and then asks a
 * second prompt what is missing. Spoken answers use the same decide helper as the queue. The count
 * of malformed replies and the time of the last rate limit notice are module variables, so all
 * callers share them.
 */
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { toasts } from "#client/model/needs.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import { toStringAsync } from "#client/model/rich_text/plain_text.ts";
import { hidesPrivate, sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import type { AiPromptBucket } from "../calls/ai_call.ts";
import { type AiCallError, makeAiCallError, silentAiErrors } from "../calls/ai_call_error.ts";
import { runAIDecisionCallAsync } from "../calls/decisions.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "../calls/language_spec.ts";
import type { AboutNotes } from "../calls/may_use_ai.ts";
import { type PromptCall, runAIPromptCallAsync } from "../calls/prompt_runner.ts";
import { addressOfImageForAi } from "../calls/sent_files.ts";
import {
  type AnswerExplanation,
  decideLocally,
  type GradeResult,
  type GradingDecision,
  parseAnswerExplanation,
  parseGradeResult,
  readGradingDecision,
} from "./grade_texts.ts";

/** What somebody has answered to a card, a question of an exam or one of a lesson. */
export interface GradingRequest {
  correctAnswer: string;
  studentAnswer: string;
  hint?: string;
  questionText: RichText;
  knowledgeBaseId: KnowledgeBaseId;
  /** The note of the card. What stands above it tells the grader what the question is about. */
  contextZib: ZibObject;
  /** Of a card that asks for a list: its other lines, one a line. */
  previousListItemResponses?: string;
  followingListItemResponses?: string;
  bucket?: AiPromptBucket;
  signal?: AbortSignal;
}

/** What the user has said about earlier grades of this card. */
export interface GradeOverride {
  studentAnswer: string;
  aiGrade: unknown;
  userSaysRight: boolean;
  explanation?: string;
}

/**
 * Follows from what buildGradingPayload returns, so a field added there appears here by itself.
 */
export type GradingPayload = Awaited<ReturnType<typeof buildGradingPayload>>["payload"];

interface GradeCall extends GradingRequest {
  modelType?: string;
  onStreamResponse?(result: GradeResult): void;
  /** Other failures are silent: the caller compares the texts instead. */
  onRateLimited?(error: AiCallError): void;
}

/**
 * The image stays beside the payload, because the payload is sent whole as prompt arguments and
 * just gradeAnswerWithImage wants the image. decideLocally reads correct_answer and student_answer
 * from it by name, through a loose record that the compiler does not check against these keys.
 */
export async function buildGradingPayload(request: GradingRequest) {
  const { questionText, knowledgeBaseId, hint, contextZib } = request;
  const hidesZib = hidesPrivate(knowledgeBaseId);
  const options = { knowledgeBaseId, replaceImagesWithOCRText: true, excludePins: true, hidesZib };
  // A hint is added to this text later, after a blank line: "Capital of France?" with the hint "on
  // the Seine" ends in "(Hint: on the Seine)". An empty or absent hint adds nothing.
  const question = await toStringAsync(questionText, options);
  return {
    questionImage: questionText.find(isRichTextImageItem),
    payload: {
      correct_answer: request.correctAnswer,
      student_answer: request.studentAnswer,
      previous_list_item_responses: request.previousListItemResponses ?? "",
      following_list_item_responses: request.followingListItemResponses ?? "",
      question: hint ? `${question}\n\n(Hint: ${hint})` : question,
      context: await contextOf(contextZib),
      languageSpec: getLanguageSpecForConfiguredUserDataStoreLanguage(),
    },
  };
}

/** The names of what it stands in, from the top. Not its own: that may be the answer. */
async function contextOf(zib: ZibObject): Promise<string> {
  // The filter by _id keeps the note's own name out even if the list of ancestors holds the note
  // itself.
  const above = (await zib.getAncestorsAsync()).filter(({ _id }) => _id !== zib._id);
  // A blank name becomes an empty list, which flatMap drops: "Biology", " " and "Cells" give two
  // lines, not three.
  return above.flatMap((ancestor) => sharedName(ancestor).trim() || []).join("\n");
}

/** Grades while somebody waits. */
export async function gradeAnswerWithAI(call: GradeCall): Promise<GradeResult> {
  const { payload } = await buildGradingPayload(call);
  return grade(call, { promptName: "grade_answer", args: payload, modelType: call.modelType, aiArea: "Grading" });
}

/** Shows the grader the image of the question too, where there is one. */
export async function gradeAnswerWithImage(call: GradeCall): Promise<GradeResult> {
  const { payload, questionImage } = await buildGradingPayload(call);
  // Without an image the address is not asked for. Both a missing image and a missing address lead
  // to the text prompt on the next line, which still streams.
  const url = questionImage && (await addressOfImageForAi(questionImage, [call.contextZib], call.signal));
  if (!url) return grade(call, { promptName: "grade_answer", args: payload, aiArea: "Image" });
  const { correct_answer, student_answer, context, languageSpec } = payload;
  // The question text does not go along, and so neither does the hint that buildGradingPayload put
  // into it, nor the neighbouring list lines.
  const args = { correct_answer, question_image_url: url, student_answer, context, languageSpec };
  // Overwrites the callback in a copy, so grade passes no onMessage and the result comes in one
  // piece at the end. The caller's own object stays as it was.
  const withoutStream = { ...call, onStreamResponse: undefined };
  return grade(withoutStream, { promptName: "grade_image_occlusion_answer", args, aiArea: "Image" });
}

/**
 * Runs either grading prompt and parses its output twice over: each streamed message for the
 * callback, where the grade may still be undefined, and the final output for the return value,
 * where a grade is required.
 */
async function grade(
  { contextZib, bucket, signal, onStreamResponse, onRateLimited }: GradeCall,
  prompt: Pick<PromptCall, "promptName" | "args" | "modelType" | "aiArea">,
): Promise<GradeResult> {
  // The "rate-limited" entry stands after the spread of silentAiErrors and so replaces the one
  // from there. In the other order onRateLimited could be lost.
  const { output } = await runAIPromptCallAsync({
    ...{ ...prompt, promptVersion: 1, about: [contextZib], bucket, signal },
    errorHandlers: { ...silentAiErrors, "rate-limited": onRateLimited ?? null },
    onMessage: onStreamResponse && ((reply) => onStreamResponse(parseGradeResult(reply.output))),
  });
  const result = parseGradeResult(output);
  // A reply with a text but no closed GRADE section ends here. Callers can therefore rely on a
  // grade in the resolved result, though the type leaves it optional.
  if (!result.grade) throw makeAiCallError("server-error", "The answer holds no grade.");
  return result;
}

interface Comparison {
  contextZib: ZibObject;
  payload: Record<string, unknown>;
  bucket?: AiPromptBucket;
  signal?: AbortSignal;
  /** What is known already, as from a spoken answer. */
  precomputedDecision?: GradingDecision;
  /**
   * Called once, before the explanation is asked for.
   */
  onGrade?(decision: GradingDecision): void;
  /**
   * Called for each partial text and once more with isPartial false when the whole text is there.
   * If the explanation fails, that last call may not come.
   */
  onExplanation?(decision: GradingDecision, text: string, isPartial: boolean): void;
}

/** Grades first, and then says what is missing. The grade stands also without a reason. */
async function compareQueueAnswer(comparison: Comparison): Promise<GradingDecision> {
  const { contextZib, payload, bucket, signal, precomputedDecision, onGrade, onExplanation } = comparison;
  // The cheapest source wins: equal texts beat a precomputed decision, and the AI is asked when
  // neither gives one. A failure here rejects the whole call, since without a decision there is
  // nothing to return.
  const decision =
    decideLocally(payload) ??
    precomputedDecision ??
    readGradingDecision(await decide("compare_queue_answer", payload, comparison));
  onGrade?.(decision);
  // A complete answer lacks nothing, so the second prompt is not run and onExplanation is never
  // called.
  if (decision.choice === "COMPLETE") return decision;
  const { core, details } = decision.facets;
  // The explaining prompt is told the decision, so that it gives reasons for this grade instead of
  // making its own. Without facets, core_conflicting is false and missing_details is undefined.
  const facts = { assessment: decision.choice, core_conflicting: core === "conflicting", missing_details: details };
  try {
    const { output } = await runAIPromptCallAsync({
      ...{ promptName: "explain_flashcard_answer", promptVersion: 1, aiArea: "Grading" },
      ...{ args: { ...payload, ...facts }, about: [contextZib], bucket, signal, errorHandlers: silentAiErrors },
      onMessage: (reply) => onExplanation?.(decision, reply.output, true),
    });
    // With isPartial false the parser now also checks the form; a partial text without sections
    // may just not have reached them yet.
    onExplanation?.(decision, output, false);
  } catch (error) {
    // An abort must reach the caller as an abort. Were this after the report, each cancelled
    // explanation would be reported, and without it the caller would get a decision it no longer
    // wants.
    signal?.throwIfAborted();
    const { type } = error as AiCallError;
    // Being offline is an ordinary state and is not reported. Other errors are, and after them the
    // decision is still returned.
    if (type !== "offline") reportErrorToSentry("Flashcard grading explanation failed", { tags: { type } });
  }
  return decision;
}

/**
 * Limits the reports for as long as the module stays loaded, not for each card.
 */
const MOST_REPORTS = 5;
let reports = 0;

/** Grades an answer in the queue, and tells what is missing as it becomes known. */
export async function explainFlashcardAnswer(
  call: GradingRequest & {
    gradingOverrides?: readonly GradeOverride[];
    precomputedDecision?: GradingDecision;
    onGrade?(grade: Pick<AnswerExplanation, "facets" | "missing"> & Pick<GradingDecision, "choice">): void;
    onStreamResponse?(explanation: AnswerExplanation): void;
  },
): Promise<AnswerExplanation> {
  // Each onExplanation call replaces this value. If the stream breaks off, the last partial one
  // stays and is returned; if no text came, it is undefined.
  let explanation: AnswerExplanation | undefined;
  const { facets } = await compareQueueAnswer({
    ...call,
    payload: await explainFlashcardAnswerPayload(call),
    // Shows the grade at once. The list of missing parts is empty here because they are not known
    // yet, not because nothing is missing.
    onGrade: ({ choice, facets }) => call.onGrade?.({ choice, facets, missing: [] }),
    onExplanation({ facets }, text, isPartial) {
      explanation = parseAnswerExplanation(text, facets, isPartial);
      // Partial texts are never marked malformed, so one explanation leads to at most one report.
      if (explanation.malformed) reportMalformed(explanation.malformed, text);
      call.onStreamResponse?.(explanation);
    },
  });
  // The order of the spreads matters: the empty list is a default that a parsed explanation
  // replaces, and the facets come from the decision in either case.
  return { missing: [], ...explanation, facets };
}

async function explainFlashcardAnswerPayload({
  gradingOverrides = [],
  ...request
}: GradingRequest & { gradingOverrides?: readonly GradeOverride[] }): Promise<Record<string, unknown>> {
  const { payload } = await buildGradingPayload(request);
  // Without earlier judgements the key grading_overrides is left out altogether, rather than sent
  // as an empty list.
  if (gradingOverrides.length === 0) return payload;
  const overrides = gradingOverrides.map(({ studentAnswer, aiGrade, userSaysRight, explanation }) => ({
    student_answer: studentAnswer,
    ai_grade: aiGrade,
    user_says_right: userSaysRight,
    explanation,
  }));
  return { ...payload, grading_overrides: overrides };
}

function reportMalformed({ category, detail }: { category: string; detail: string }, response: string): void {
  // Counts before it compares: the first five calls are reported, the sixth makes the count 6 and
  // returns.
  if (++reports > MOST_REPORTS) return;
  reportErrorToSentry(`Malformed explain_flashcard_answer response (${category})`, {
    tags: { promptName: "explain_flashcard_answer", malformationCategory: category },
    // The answer itself speaks of the user's notes.
    extra: { detailCharacters: detail.length, responseCharacters: response.length },
  });
}

interface SpokenCall {
  /** "no note" for what the application itself says. */
  contextZib: ZibObject | "no note";
  bucket?: AiPromptBucket;
  signal?: AbortSignal;
}

/** Probabilities from 0 to 1. */
export interface SpokenAnswerDecision {
  decision: GradingDecision;
  questionProbability: number;
  gaveUpProbability: number;
  wantsHintProbability: number;
  /**
   * This one and the next stay undefined when the reply has no such answer, while the three above
   * become 0. A reader can tell "not asked or not answered" from "unlikely".
   */
  offCardProbability?: number;
  misheardProbability?: number;
}

/** Whether what somebody said to a card is an answer, and how good. `args` are those of grading, and what was said. */
export async function decideQueueAnswerOrQuestion(
  args: Record<string, unknown>,
  call: SpokenCall,
): Promise<SpokenAnswerDecision> {
  // The AI is asked even when the texts are equal, unlike in compareQueueAnswer, because the
  // probabilities come from the same reply.
  const reply = await decide("queue_answer_or_question", args, call);
  const { asking_question, gave_up, wants_hint, off_card, misheard } = reply.answers;
  // Equal texts overrule the model's assessment, and then a reply without one does no harm.
  // Otherwise readGradingDecision throws when it is absent.
  return {
    decision: decideLocally(args) ?? readGradingDecision(reply),
    questionProbability: asking_question?.noul ?? 0,
    gaveUpProbability: gave_up?.noul ?? 0,
    wantsHintProbability: wants_hint?.noul ?? 0,
    offCardProbability: off_card?.noul,
    misheardProbability: misheard?.noul,
  };
}

/** What somebody wants who speaks while the answer is shown: "next", "question", a grade, or "other". */
export async function classifyBackOfCardSpeech(
  args: { question: string; referenceAnswer: string; speech: string },
  call: SpokenCall,
): Promise<string> {
  // A reply without an intent counts as "other", so callers get a string in any case.
  return (await decide("queue_back_of_card_speech", args, call)).answers.intent?.choice ?? "other";
}

/**
 * Makes each decision call of this module under the flashcard grading feature. "no note" is passed
 * on as it is, while a note is wrapped in a list.
 */
function decide(promptName: string, args: Record<string, unknown>, { contextZib, bucket, signal }: SpokenCall) {
  const feature = AiFeature.FlashcardGrading;
  const about: AboutNotes = contextZib === "no note" ? contextZib : [contextZib];
  return runAIDecisionCallAsync({ promptName, feature, args, about, bucket, signal });
}

/**
 * Five minutes.
 */
const NOTICE_PAUSE_MS = 300_000;
/**
 * With 0 here, a notice in the first five minutes would be swallowed, since performance.now()
 * starts near zero. Minus infinity lets the first one through.
 */
let lastNoticeAt = Number.NEGATIVE_INFINITY;

export function showAiGradingRateLimitedNotice(): void {
  // A notice at minute 0 silences those at minutes 2 and 4, and one at minute 5 shows again.
  // Silenced calls do not move the time, so steady failures cannot put the next notice off.
  if (performance.now() - lastNoticeAt < NOTICE_PAUSE_MS) return;
  lastNoticeAt = performance.now();
  const text = translate(
    "AI grading is temporarily unavailable because a third-party AI provider is overloaded. Please try again in a few minutes.",
  );
  toasts().warning(text, { id: "ai-grading-rate-limit", autoClose: 10_000 });
}
