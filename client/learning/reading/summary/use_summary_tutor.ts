import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { changeSection, learnPdfPageStoreSectionInteractiveTutorAnswer } from "../../plan/state/plan_sections.ts";
import { reportSummaryFailure, useAsked } from "./enrichments/use_asked.ts";
import {
  type AnswersByQuestion,
  GAVE_AWAY_ANSWER,
  type GuidedAnswer,
  type GuidedQuestion,
  parseContextQuestionAnswerLines,
} from "./questions/guided_questions.ts";
import { parsePickedSentence } from "./text/enrichment_replies.ts";

export interface TutorOfSummary {
  /** Nothing while they are being written. */
  questions?: readonly GuidedQuestion[];
  /** Where they could not be written. */
  askAgain?(): void;
  answers: AnswersByQuestion;
  /** It holds the answer that was missed last. `pulse` grows each time that one was picked. */
  found?: { sentence: string; pulse: number };
  submit(question: GuidedQuestion, answer: GuidedAnswer): void;
  explain(question: GuidedQuestion, answer: GuidedAnswer): void;
}

interface Options {
  source: ZibObject;
  section: LearnPdfSection;
  /** Answers are kept by it: the section's id, with the topics when only some were chosen. */
  answerKey: string;
  outline: string;
  summary: string;
  isOn: boolean;
}

/** After so long with an answer given, the section counts as read and learnt. */
const READING_MS = 30_000;

/** Asks what was read, and points at the sentence with the right answer when one was wrong. */
export function useSummaryTutor(options: Options): TutorOfSummary {
  const { source, section, answerKey, outline, isOn } = options;
  const latest = useLatestRef(options);
  const key = isOn && outline ? JSON.stringify([source._id, answerKey, outline]) : undefined;
  const asked = useAsked("Summary tutor questions failed", key, (signal) => writeQuestions(source, outline, signal));

  // Answers that were only looked at are not stored.
  const [revealed, setRevealed] = useState<AnswersByQuestion>(new Map());
  const stored = section.interactiveTutorAnswers?.[answerKey];
  const answers = useMemo(() => new Map([...revealed, ...Object.entries(stored ?? {})]), [revealed, stored]);
  const [found, setFound] = useState<TutorOfSummary["found"]>();
  const lastPick = useRef(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other questions begin anew
  useEffect(() => {
    lastPick.current++;
    setFound(undefined);
    setRevealed(new Map());
  }, [answerKey]);
  useMarkAsLearnt(latest, answerKey, stored !== undefined);

  const pointAtAnswer = useCallback(
    async ({ question, answer }: GuidedQuestion, isRight: boolean) => {
      const { source, summary } = latest.current;
      if (isRight || !summary) return;
      const pick = ++lastPick.current;
      try {
        const sentence = await pickSummarySentenceToHighlightAfterWrongAnswer(source, { summary, question, answer });
        if (sentence && pick === lastPick.current) setFound({ sentence, pulse: pick });
      } catch (error) {
        reportSummaryFailure("Summary answer sentence highlighting failed", error);
      }
    },
    [latest],
  );
  const submit = useCallback(
    (question: GuidedQuestion, answer: GuidedAnswer) => {
      const { source, answerKey } = latest.current;
      const record = { question: question.question, ...answer };
      void learnPdfPageStoreSectionInteractiveTutorAnswer(source._id, answerKey, record);
      setRevealed((before) => new Map([...before, [question.question, answer]]));
      void recordUsage("LearnPDFInteractiveTutorQuestion");
      void pointAtAnswer(question, answer.isRight);
    },
    [latest, pointAtAnswer],
  );
  const explain = useCallback(
    (question: GuidedQuestion, answer: GuidedAnswer) => {
      if (answer.grade === GAVE_AWAY_ANSWER) setRevealed((before) => new Map([...before, [question.question, answer]]));
      void pointAtAnswer(question, answer.isRight);
    },
    [pointAtAnswer],
  );
  const askAgain = asked.error ? asked.askAgain : undefined;
  return { questions: key && !askAgain ? asked.answer : [], askAgain, answers, found, submit, explain };
}

async function writeQuestions(source: ZibObject, outline: string, signal: AbortSignal): Promise<GuidedQuestion[]> {
  // Answers are found by the words of their question: the backend has to answer as it did before.
  const { output } = await runAIPromptCallAsync({
    promptName: "pdf_paragraph_to_question_answer",
    promptVersion: 1,
    args: { outline, languageSpec: getLanguageSpecForConfiguredUserDataStoreLanguage() },
    about: [source],
    aiArea: "LearnPdf",
    errorHandlers: silentAiErrors,
    signal,
  });
  return parseContextQuestionAnswerLines(output);
}

async function pickSummarySentenceToHighlightAfterWrongAnswer(
  source: ZibObject,
  { summary, question, answer }: { summary: string; question: string; answer: string },
): Promise<string | undefined> {
  const { output } = await runAIPromptCallAsync({
    promptName: "learn_page_pick_sentence_to_highlight_after_wrong_answer",
    promptVersion: 1,
    args: { summary, question, correct_answer: answer },
    about: [source],
    errorHandlers: silentAiErrors,
  });
  return parsePickedSentence(output);
}

function useMarkAsLearnt(latest: { readonly current: Options }, answerKey: string, hasAnswer: boolean): void {
  const [hasStayed, setStayed] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each section takes its own time
  useEffect(() => {
    setStayed(false);
    const timer = setTimeout(() => setStayed(true), READING_MS);
    return () => clearTimeout(timer);
  }, [latest.current.section.sectionId]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each set of questions
  useEffect(() => {
    if (!hasStayed || !hasAnswer) return;
    const { source, section } = latest.current;
    void changeSection(source._id, section.sectionId, ({ progress, ...others }) => ({
      ...others,
      progress: { ...progress, didOpenRead: true, hasLearned: true },
    }));
  }, [hasStayed, hasAnswer, answerKey, latest]);
}
