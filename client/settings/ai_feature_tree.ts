/*
 * Holds the tree of AI features with their translated names, and answers questions about it.
 * `aiFeatureTree` builds the nested groups, and `iterateAiFeatureDefinitions` flattens them into
 * pairs of definition and depth, each group before its children. Finding a definition and finding
 * the groups above a feature both read this one sequence, so they depend on its order.
 */
import { translate } from "#client/runtime/translate.ts";
import { AiFeature } from "./ai_features.ts";

/** What the settings show of a feature. Nothing before the first screen needs it. */
export interface AiFeatureDefinition {
  feature: AiFeature;
  name: string;
  /**
   * Nesting is more than layout: `aiFeaturesAbove` derives from it which groups a feature depends
   * on.
   */
  children?: AiFeatureDefinition[];
}

export function getDisabledAiFeatureMessage(feature: AiFeature): string {
  // A feature that the tree does not list leaves the quotes in the message empty instead of
  // throwing.
  const featureName = findAiFeatureDefinition(feature)?.name ?? "";
  return translate('You have switched off "{{featureName}}" in the AI settings.', { featureName });
}

/** Why people cannot switch them off one by one. */
export function alwaysOnAiFeatureReasons(): { [Feature in AiFeature]?: string } {
  // The keys are optional, so the compiler does not notice when a feature is added to `alwaysOn`
  // in `ai_features.ts` without a reason here.
  return {
    [AiFeature.ClassManagement]: translate("Courses and their dates cannot be read without it."),
  };
}

export function findAiFeatureDefinition(feature: AiFeature): AiFeatureDefinition | undefined {
  return [...iterateAiFeatureDefinitions()].find(({ definition }) => definition.feature === feature)?.definition;
}

/** The groups that it stands in. It works only together with them. */
export function aiFeaturesAbove(feature: AiFeature): AiFeature[] {
  const path: AiFeature[] = [];
  for (const { definition, depth } of iterateAiFeatureDefinitions()) {
    // Cuts the path back to the ancestors of this definition. After "AI Tutor" at depth 1 the path
    // has one entry; "Explain Words" at depth 2 keeps that entry and returns it, while the next
    // group at depth 1 empties the path. This works only because a parent comes before its
    // children.
    path.length = depth - 1;
    if (definition.feature === feature) return path;
    path.push(definition.feature);
  }
  // Reached only for a feature outside the tree. One at the top level gives an empty list too, so
  // the result does not tell the two apart.
  return [];
}

/** All of them in the order in which the settings show them. The top level has the depth 1. */
export function* iterateAiFeatureDefinitions({
  include = () => true,
}: {
  include?(definition: AiFeatureDefinition): boolean;
} = {}): Generator<{ definition: AiFeatureDefinition; depth: number }> {
  function* walk(definitions: AiFeatureDefinition[], depth: number): ReturnType<typeof iterateAiFeatureDefinitions> {
    // A definition that `include` refuses takes its whole subtree with it, for the walk never gets
    // to its children.
    for (const definition of definitions.filter(include)) {
      yield { definition, depth };
      yield* walk(definition.children ?? [], depth + 1);
    }
  }
  yield* walk(aiFeatureTree(), 1);
}

/** Made at each call, for the interface language can change. */
function aiFeatureTree(): AiFeatureDefinition[] {
  // List each feature once: the lookups stop at the first match, so a second place would be shown
  // but never found.
  return [
    {
      feature: AiFeature.MagicCopyPasteFlashcards,
      name: translate("AI Flashcards"),
      children: [
        { feature: AiFeature.InstantFlashcards, name: translate("Flashcards from Selected Text") },
        { feature: AiFeature.TabFlashcardsInEditor, name: translate("Complete Flashcards with Tab") },
        { feature: AiFeature.StrugglingCardRewrites, name: translate("Rewrite Struggling Cards") },
        { feature: AiFeature.ImageOcclusion, name: translate("Image Occlusions") },
      ],
    },
    {
      feature: AiFeature.FlashcardInsightsCore,
      name: translate("Flashcard Insights"),
      children: [
        { feature: AiFeature.FlashcardInsightsExplanation, name: translate("Explanation") },
        { feature: AiFeature.FlashcardInsightsCorrectness, name: translate("Correctness Check") },
      ],
    },
    { feature: AiFeature.FlashcardGrading, name: translate("Grade Typed Answers") },
    {
      feature: AiFeature.AiTutor,
      name: translate("AI Tutor"),
      children: [
        { feature: AiFeature.ExplainPopup, name: translate("Explain Words") },
        { feature: AiFeature.FeynmanMode, name: translate("Explain It Yourself") },
        { feature: AiFeature.TextToSpeech, name: translate("Text to Speech") },
      ],
    },
    {
      feature: AiFeature.AskAi,
      name: translate("Ask AI in Notes"),
      children: [
        { feature: AiFeature.TabTables, name: translate("Fill Out Tables") },
        { feature: AiFeature.ImageToText, name: translate("Text of Images") },
      ],
    },
    {
      feature: AiFeature.LearnPDF,
      name: translate("Learn from Documents"),
      children: [
        { feature: AiFeature.SummarizePdf, name: translate("Summarize PDFs") },
        { feature: AiFeature.SummarizeYouTube, name: translate("Summarize Videos") },
        { feature: AiFeature.VideoSummary, name: translate("Video Lessons") },
        { feature: AiFeature.TitlePDF, name: translate("Titles of PDFs") },
        { feature: AiFeature.PDFOCR, name: translate("Text Recognition in PDFs") },
        { feature: AiFeature.MCATInteractive, name: translate("MCAT Lessons") },
      ],
    },
    {
      feature: AiFeature.LectureRecorder,
      name: translate("Lecture Recorder"),
      children: [{ feature: AiFeature.SummarizeRecording, name: translate("Summarize Recordings") }],
    },
    {
      feature: AiFeature.QuizQuestionGeneration,
      name: translate("Quizzes"),
      children: [
        { feature: AiFeature.QuizExplanationsAndHintsInQueue, name: translate("Explanations and Hints in Practice") },
      ],
    },
    { feature: AiFeature.ClassManagement, name: translate("Courses") },
  ];
}
