import type { SourceSummary } from "#client/ai/needs.ts";
import {
  FOLLOW_INPUT_LANGUAGE,
  getAiGenerationLanguage,
  getLanguageSpecForConfiguredUserDataStoreLanguage,
} from "#client/ai_calls/calls/language_spec.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { sourceReading } from "../../needs.ts";
import { isAiCallError, runLearningPrompt } from "../../plan/pipeline/learning_prompt.ts";
import { getFileTextForSourceFile, readWholePdf } from "../../plan/source_text/source_text.ts";
import { VideoTextError } from "../../plan/source_text/video_transcript.ts";
import { sourceRevisionOf } from "../../plan/state/source_revision.ts";
import { numberSentences } from "./cited_sentences.ts";
import { getCachedSourceSummary, storeSourceSummaryCache, UNSUMMARIZABLE } from "./summary_cache.ts";

/** As they are stored: to be counted, not to be understood. */
export const storedWordsOfSource = (source: ZibObject): Promise<string> =>
  getFileTextForSourceFile(source, { htmlMode: "readable", includePageNumbers: false });

/** The last PDF that was repaired: each page of it may be paid for. */
let lastRepaired: { revision: string; words: Promise<string> } | undefined;

/** As somebody reads them: a PDF may have other letters than it shows. */
export function wordsOfSource(source: ZibObject): Promise<string> {
  const { repairTexts } = sourceReading();
  if (!source.hasPowerup(BuiltInPowerupCode.UploadedFile) || !repairTexts) return storedWordsOfSource(source);
  const revision = `${source._id}|${sourceRevisionOf(source)}`;
  if (lastRepaired?.revision === revision) return lastRepaired.words;
  const forget = () => {
    if (lastRepaired === repaired) lastRepaired = undefined;
  };
  const repaired = { revision, words: repairedWords(source, repairTexts, forget) };
  lastRepaired = repaired;
  repaired.words.catch(forget);
  return repaired.words;
}

async function repairedWords(
  source: ZibObject,
  repairTexts: NonNullable<ReturnType<typeof sourceReading>["repairTexts"]>,
  onFailure: () => void,
): Promise<string> {
  const { pages } = await readWholePdf(source);
  const given = pages.map(({ text }) => text);
  const texts = await repairTexts(source, given);
  // No model could be asked, or it has found nothing. The next time it may.
  if (texts === given || texts.length === 0) onFailure();
  return texts.filter(Boolean).join("\n\n");
}

/** Takes the summary that is kept, or has one written and keeps it. Fails with a `code` that says why. */
export async function writeSourceSummary(
  source: ZibObject,
  { signal, onPartial }: { signal: AbortSignal; onPartial(summary: SourceSummary): void },
): Promise<SourceSummary & { cachedHash?: string }> {
  const cached = getCachedSourceSummary(source);
  if (cached) return { outline: cached.summary, language: cached.language, cachedHash: cached.summaryHash };
  const text = await wordsOfSource(source).catch((error) => failWith(codeOfUnreadable(error), error));
  if (text.trim() === "") return failWith("source-text-not-available");
  signal.throwIfAborted();
  const { language, languageSpec } = Tracker.nonreactive(() => ({
    language: getAiGenerationLanguage() ?? FOLLOW_INPUT_LANGUAGE,
    languageSpec: getLanguageSpecForConfiguredUserDataStoreLanguage(),
  }));
  const { output, wasCut, usage } = await runLearningPrompt(source, {
    promptName: "generate_full_pdf_summary_outline",
    promptVersion: 1,
    modelType: "standard",
    args: { text: numberSentences(text).textWithSentenceNumbers, languageSpec },
    signal,
    onMessage: (reply) => onPartial({ outline: reply.output }),
  }).catch((error) => failWith(isAiCallError(error) ? error.type : "unknown", error));
  const outline = output.trim() || UNSUMMARIZABLE;
  // One that ends in the middle is shown, and asked for again the next time.
  const cachedHash = wasCut
    ? undefined
    : await storeSourceSummaryCache(source, { hashedText: text, summary: outline, language });
  return { outline, language, outputTokens: usage?.completion_tokens?.content, cachedHash };
}

/** The source may have a text all the same. */
export const UNREADABLE = "source-unreadable";

function codeOfUnreadable(error: unknown): string {
  if (!(error instanceof VideoTextError)) return UNREADABLE;
  if (error.type === "out_of_ai_credits") return "out-of-ai-credits";
  return error.type === "no_spoken_content" ? "transcript_not_found" : error.type;
}

/** What somebody has made of the source already. */
export async function keepAsSummary(source: ZibObject, summary: string): Promise<void> {
  const language = Tracker.nonreactive(getAiGenerationLanguage) ?? FOLLOW_INPUT_LANGUAGE;
  await storeSourceSummaryCache(source, { hashedText: await wordsOfSource(source), summary, language });
}

function failWith(code: string, cause?: unknown): never {
  throw Object.assign(new Error(`The source has no summary: ${code}`, { cause }), { code });
}
