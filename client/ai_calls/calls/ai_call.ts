import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { isArticleKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";
import { Env } from "#libs/shared/env.ts";
import type { AiErrorTelling } from "./ai_call_error.ts";
import type { AboutNotes } from "./may_use_ai.ts";

/** What kind of feature calls. */
export type AiArea =
  "LearnPdf" | "BulkGenerateCards" | "TabCompletion" | "FlashcardInsights" | "Image" | "Chat" | "Grading" | "Other";

/** On whose account a call goes. */
export const AiPromptBucket = {
  GLOBAL: "global",
  /** Preparing an article that the user shares. */
  COMMUNITY: "community",
  TAB_COMPLETION: "tab_completion",
  /** Lessons, cards and quizzes of the curriculum. */
  MCAT: "mcat",
  INTERNAL: "internal",
} as const;
export type AiPromptBucket = (typeof AiPromptBucket)[keyof typeof AiPromptBucket];

/** What every call of a prompt names. The text of the prompt stays at the backend. */
export interface AiPromptRequest extends AiErrorTelling {
  promptName: string;
  /** Counted from 1. It goes with the prompt's text and the form of its answer. */
  promptVersion: number;
  args: Record<string, unknown>;
  /** The notes from which the texts in `args` come. When one of them is private, nothing is sent. */
  about: AboutNotes;
  /** The variant of the prompt, which decides on the model. */
  modelType?: string;
  bucket?: AiPromptBucket;
}

/** What the backend tells of a call. */
export interface AiUsage {
  model?: string;
  finishReason?: string;
  prompt_tokens?: { cached: number; uncached: number };
  completion_tokens?: { content: number; reasoning: number };
  thinkingTokens?: number;
  cost_breakdown?: {
    inputCostInMillicents: number;
    outputCostInMillicents: number;
    thinkingCostInMillicents: number;
  };
  /** The input was too long for the model, and the backend has cut it. */
  inputTruncation?: {
    strategy: string;
    args: string[];
    /** From 0 to 1. */
    keptShare: number;
    inputEstimateBeforeTruncation: number;
    inputCap: number;
    inputEstimateAfterTruncation: number;
  };
}

/** The answer ended at the model's limit: what it says last may be half, and what it does not say may be missing. */
export function isCutOff(usage: AiUsage | undefined): boolean {
  return ["MAX_TOKENS", "max_tokens", "length"].includes(usage?.finishReason ?? "");
}

/** While a test drives the windows, the backend answers with texts that are always the same. */
export function getAiStubEnvironment(): string | undefined {
  return Env.app.isAutomatedRun ? "playwright" : undefined;
}

export function stubQuery(): string {
  const environment = getAiStubEnvironment();
  return environment ? `?stubEnvironment=${environment}` : "";
}

/** Lessons of the curriculum, and the cards that were made from them, go on its own account. */
export function isMcatLessonSource(zib: ZibObject): boolean {
  return zib.lesson_source_info?.deckKind === "mcat";
}

export function getPromptBucketForLessonSource(zib: ZibObject | undefined): AiPromptBucket {
  if (zib && isMcatLessonSource(zib)) return AiPromptBucket.MCAT;
  return zib && isArticleKnowledgeBase(zib.owner) ? AiPromptBucket.COMMUNITY : AiPromptBucket.GLOBAL;
}
