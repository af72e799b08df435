/*
 * Turns the open lesson into what a voice session tells the model, and picks the language in which
 * the student is expected to speak. A snapshot of contexts becomes one text for the screen, with
 * the slides of a lesson split off beside it. When the lesson changes, a new snapshot is built,
 * stored on the conversation and formatted in the same way. The language is the chosen setting,
 * unless that follows the input: then the longest slide of the lesson is sent for detection.
 */
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { AiLanguages } from "#client/ai_calls/calls/ai_languages.ts";
import { FOLLOW_INPUT_LANGUAGE } from "#client/ai_calls/calls/language_spec.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import { type AIAgentContextSnapshot, wrapUserMessageWithInjectedContext } from "../contexts/context_text.ts";
import { type LessonContext, type LessonState, lessonIn } from "../contexts/lesson_state.ts";
import type { AgentConversation } from "../controller/agent_conversation.ts";
import { getLanguageIso, isKnown } from "../controller/answer_language.ts";
import type { AgentToolSetName } from "../skills/tool_sets.ts";
import type { VoiceContext } from "./voice_agent_session.ts";

/**
 * In characters. With a longest slide of 199 the setting stands and nothing is asked; 200 is
 * enough to ask.
 */
const SHORTEST_TEXT = 200;

/** What a voice session is told of the screen. The slides stand apart from the rest, since they seldom change. */
export function formatLiveVoiceContext(
  conversation: AgentConversation,
  snapshot: AIAgentContextSnapshot,
): VoiceContext {
  const contexts = [snapshot.primary_context, ...snapshot.additional_contexts];
  const lesson = lessonIn(contexts);
  const isFilled = contexts.some((context) => context !== null);
  // Without a lesson this is undefined and `lessonContent` is left out below. A lesson with only
  // blank slides gives an empty list, which still counts as true, so `lessonContent` is then made
  // from an empty text.
  const slides = lesson?.interactiveLesson.slides.map(({ content }) => content.trim()).filter(Boolean);
  return {
    context: conversation.forModel(wrapUserMessageWithInjectedContext("", isFilled ? snapshot : undefined)),
    toolSets: snapshot.tool_sets,
    ...(slides && { lessonContent: conversation.forModel(slides.join("\n\n")) }),
  };
}

export interface LiveVoiceLessonUpdate extends VoiceContext {
  /**
   * Undefined while the lesson has no current slide; `pageKey` then ends with its colon, as in
   * "s1:" against "s1:2".
   */
  slideKind?: string;
  /** Differs on each page of a lesson. */
  pageKey: string;
}

/** For each change of a lesson during a voice session. `respondToContext`: the tutor is to say something about it. */
export function getLiveVoiceLessonUpdate(
  conversation: AgentConversation,
  lessonContext: LessonContext,
  {
    toolSets = [],
    respondToContext = false,
  }: { toolSets?: readonly AgentToolSetName[]; respondToContext?: boolean } = {},
): LiveVoiceLessonUpdate {
  const { summaryId, currentSlide } = lessonContext.lesson;
  // Of the earlier snapshot only the study plans are carried over. They add the "learning_session"
  // tools, and the set below keeps that name single if the caller passed it too.
  const plans = conversation.snapshot?.additional_contexts.filter(({ type }) => type === "study_plan") ?? [];
  const snapshot: AIAgentContextSnapshot = {
    primary_context: lessonContext,
    additional_contexts: plans,
    tool_sets: plans.length > 0 ? [...new Set([...toolSets, "learning_session" as const])] : toolSets,
  };
  // The next update reads the plans from here, so a snapshot stored without them would lose them
  // for the rest of the lesson.
  conversation.snapshot = snapshot;
  return {
    ...formatLiveVoiceContext(conversation, snapshot),
    slideKind: currentSlide?.kind,
    pageKey: `${summaryId}:${currentSlide?.index ?? ""}`,
    respondToContext,
    // The student explains there, and the slide listens.
    deferTranscriptResponse: currentSlide?.kind === "repeat-back",
  };
}

/** In which language the student is likely to speak. A lesson is asked once for its own. */
export class LessonLanguages {
  private readonly byLesson = new PromiseMap<string, string | undefined>();

  constructor(private readonly detect: (text: string) => Promise<string> = detectLanguage) {}

  async getLiveVoiceLanguageIso(lesson?: LessonState): Promise<string> {
    const chosen = getLanguageIso();
    const texts = lesson?.interactiveLesson.slides.map(({ content }) => content) ?? [];
    // Of two slides with equal length the earlier one stays. No slides give an empty text, which
    // is too short to ask about.
    const longest = texts.reduce((one, other) => (other.length > one.length ? other : one), "");
    if (!lesson || chosen !== FOLLOW_INPUT_LANGUAGE || longest.length < SHORTEST_TEXT) return chosen;
    // A failed detection is reported and becomes undefined instead of a rejection, so the voice
    // goes on with the setting.
    const detecting = this.byLesson.getOrAsk(lesson.summaryId, () =>
      this.detect(longest).catch((error) => {
        reportErrorToSentry("AI tutor voice: lesson language detection failed.", { extra: { error: String(error) } });
        return undefined;
      }),
    );
    const detected = (await detecting)?.trim().toLowerCase();
    // An answer like " DE\n" has become "de" and is used if it is known. For "en", an unknown code
    // or no answer the result stays FOLLOW_INPUT_LANGUAGE.
    return detected && detected !== "en" && isKnown(detected) ? detected : chosen;
  }
}

async function detectLanguage(text: string): Promise<string> {
  const { output } = await runAIPromptCallAsync({
    promptName: "detect_language_of_text",
    promptVersion: 1,
    args: { text, languageCodes: AiLanguages.map(({ iso }) => iso).join(", ") },
    aiArea: "Chat",
    // What the tutor is told of the screen holds nothing private.
    about: "no note",
    errorHandlers: silentAiErrors,
  });
  return output;
}
