import { AiLanguages } from "#client/ai_calls/calls/ai_languages.ts";
import { runAIDecisionCallAsync } from "#client/ai_calls/calls/decisions.ts";
import {
  FOLLOW_INPUT_LANGUAGE,
  getAiGenerationLanguage,
  getLanguageSpecForConfiguredUserDataStoreLanguage,
} from "#client/ai_calls/calls/language_spec.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSourceClassification } from "#client/records/learning_source.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { getInterfaceLanguageCode } from "#client/runtime/translate.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { getUploadedPdfTextAndPageCount } from "../source_text/source_text.ts";
import { sourceRevisionOf } from "../state/source_revision.ts";
import { learnPdfPageGetState, learnPdfPageSetClassification } from "../state/source_state.ts";
import { wordsForFailure } from "./failure_words.ts";
import { runLearningPrompt } from "./learning_prompt.ts";

/** What kind of text a source is, and in which language. */

const classificationsByChoice: Record<string, LearnPdfSourceClassification> = {
  list_of_lectures: "LIST_OF_LECTURES",
  lecture_notes: "LECTURE_NOTES",
  textbook: "TEXTBOOK",
  lecture_slides: "LECTURE_SLIDES",
  exam_study_guide: "EXAM_STUDY_GUIDE",
  exam_topics: "EXAM_STUDY_GUIDE",
  existing_flashcards: "EXISTING_FLASHCARDS",
  existing_multiple_choice_quiz: "EXISTING_MULTIPLE_CHOICE_QUIZ",
  practice_exam: "PRACTICE_EXAM",
  past_exam: "PAST_EXAM",
  homework: "HOMEWORK",
  generic_syllabus: "GENERIC_SYLLABUS",
  nonsense: "NONSENSE",
  unclear: "UNCLEAR",
};

/** The source is a quiz or an exam itself. */
export const hasOwnQuestions = (classification: LearnPdfSourceClassification | undefined): boolean =>
  ["EXISTING_MULTIPLE_CHOICE_QUIZ", "PRACTICE_EXAM", "PAST_EXAM"].includes(classification ?? "");

/** Of the first source that somebody has learnt from. */
const onboardingFirstPdfClassification = createSetting<LearnPdfSourceClassification | null>({
  key: "onboardingFirstPdfClassification",
  syncType: SettingSyncType.Sync,
  defaultValue: null,
});

const WORDS_SENT = 1000;
const MOST_SIGNS_SENT = 59_999;

/** A failure is told, and counts as "UNCLEAR". Nothing for an answer that nobody knows. */
export async function classifyLearnPdfSourceText(
  source: ZibObject,
  text: string,
): Promise<LearnPdfSourceClassification | undefined> {
  try {
    const classification = await askForKind(source, text);
    if (classification && !onboardingFirstPdfClassification.getNonReactive()) {
      await onboardingFirstPdfClassification.set(classification, NOT_FOR_UNDO);
    }
    return classification;
  } catch (error) {
    reportErrorToSentry("PDF text classification failed", { extra: { inputLength: text.length } }, error);
    toast.error(wordsForFailure(error));
    return "UNCLEAR";
  }
}

const PAGES_READ = Array.from({ length: 20 }, (_, index) => index + 1);

/** Quizzes follow the past exams of their course, also those of which nobody wants a plan. Nobody has asked for it: it may fail. */
export async function classifyLearnSourceOnOpen(pdf: ZibObject): Promise<void> {
  const revision = sourceRevisionOf(pdf);
  const before = await learnPdfPageGetState(pdf._id);
  if (before?.classification && before.classificationSourceRevision === revision) return;
  const { text } = await getUploadedPdfTextAndPageCount(pdf, { pagesToInclude: PAGES_READ });
  const classification = text && (await askForKind(pdf, text));
  // Meanwhile its pages may have been recognised.
  if (classification && sourceRevisionOf(pdf) === revision) {
    await learnPdfPageSetClassification(pdf._id, classification, revision);
  }
}

async function askForKind(source: ZibObject, text: string): Promise<LearnPdfSourceClassification | undefined> {
  const words = text.match(/\S+/g);
  if (!words) return "NONSENSE";
  const { answers } = await runAIDecisionCallAsync({
    promptName: "learn_pdf_source_profile",
    feature: AiFeature.LearnPDF,
    args: {
      topicTitle: "",
      sourceText: words.slice(0, WORDS_SENT).join(" ").slice(0, MOST_SIGNS_SENT),
      languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()),
    },
    about: [source],
  });
  const choice = answers.document_type?.choice ?? "";
  return Object.hasOwn(classificationsByChoice, choice) ? classificationsByChoice[choice] : undefined;
}

/** A code of `AiLanguages`. Nothing where no language can be told. */
export async function detectLanguageOfText(source: ZibObject, text: string): Promise<string | undefined> {
  if (!text.trim()) return undefined;
  const { output } = await runLearningPrompt(source, {
    promptName: "detect_language_of_text",
    promptVersion: 1,
    args: {
      text: text.slice(0, 1000),
      languageCodes: AiLanguages.map(({ iso, name }) => `${iso} (${name})`).join("\n"),
    },
  });
  const code = output.trim().toLowerCase();
  return AiLanguages.find(({ iso }) => iso === code)?.iso;
}

/** In which AI writes for somebody who has chosen none: that of the interface. */
export function getEffectiveStudyLanguage(): string {
  const ofInterface = getInterfaceLanguageCode().split("-")[0]!.toLowerCase();
  const known = AiLanguages.some(({ iso }) => iso === ofInterface) ? ofInterface : "en";
  return Tracker.nonreactive(getAiGenerationLanguage) ?? known;
}

/** Nobody is asked who wants all in the language of its source. */
export function shouldAskStudyLanguage(detected: string): boolean {
  const chosen = UserDataStore.overrideAiGenerationLanguage.getNonReactive({ default: undefined });
  return chosen !== FOLLOW_INPUT_LANGUAGE && detected !== getEffectiveStudyLanguage();
}
