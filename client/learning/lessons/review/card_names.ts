/*
 * Asks models two things about the cards of a lesson: whether a card's name gives its answers
 * away, and what to remember of each card in a line. Both start with the same test of setting and
 * privacy, and send nothing if it fails. Neither passes a failed call on to its caller: the first
 * then gives undefined, the second an empty map.
 */
import { z } from "zod";
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { runAIDecisionCallAsync } from "#client/ai_calls/calls/decisions.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import type { LessonCardCluster } from "#client/records/lessons/lesson.ts";
import { failures } from "#client/runtime/needs.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { parseIfJson } from "#libs/shared/http_request.ts";
import type { LessonSource } from "../run/lesson_source.ts";

/**
 * Reads the setting without subscribing, so a reactive caller does not run again when it changes.
 */
const mayAsk = ({ zib }: LessonSource) =>
  Tracker.nonreactive(() => enableAIFeatures(AiFeature.LearnPDF)) && !isAnyPrivate([zib]);

/** By what was asked. */
const answers = new PromiseMap<string, boolean | undefined>();

/** Whether the name of a card tells the answers to its questions. Nothing when nobody knows. */
export function checkClusterTitleGivesAway(
  source: LessonSource,
  { title, questions }: LessonCardCluster,
): Promise<boolean | undefined> {
  if (!mayAsk(source)) return Promise.resolve(undefined);
  const args = {
    title,
    questions: questions.map(({ question }) => question),
    answers: questions.map(({ answer }) => answer),
  };
  const call = { promptName: "learn_cluster_title_gives_away", feature: AiFeature.LearnPDF, args };
  // The key is the content and not the block id. A card whose text was edited is asked about anew,
  // while two cards with equal text share a key, even across sources.
  const asked = answers.getOrAsk(JSON.stringify(args), async () => {
    const { gives_away } = (await runAIDecisionCallAsync({ ...call, about: [source.zib] })).answers;
    // The limit itself counts: 0.5 means the name gives the answers away, 0.49 means it does not.
    return gives_away?.noul !== undefined && gives_away.noul >= 0.5;
  });
  // Caught outside the map's callback, so that the map sees the rejection and not an undefined
  // that would pass for a result.
  return asked.catch((error) => {
    failures().report(error, "Checking the cluster name failed");
    return undefined;
  });
}

const Summaries = z.object({ summaries: z.array(z.object({ cluster: z.int(), text: z.string() })) });

/**
 * What to remember of each card, in a line. The words between "==" matter most. Nobody waits for it: whatever goes wrong, there are
 * fewer of them.
 */
export async function summarizeSavedLessonCards(
  source: LessonSource,
  clusters: readonly LessonCardCluster[],
): Promise<ReadonlyMap<string, string>> {
  // An empty map is also what a caller gets when asking is not allowed; it cannot tell the two
  // apart.
  if (clusters.length === 0 || !mayAsk(source)) return new Map();
  // Numbers the cards from 1. The model refers to them by these numbers, so the order must stay
  // that of clusters until the reply is read.
  const written = clusters.map(({ title, questions }, i) =>
    [`${i + 1}. ${title}`, ...questions.map(({ question, answer }) => `- ${question} → ${answer}`)].join("\n"),
  );
  const args = {
    sectionTitle: source.section.title,
    clusters: written.join("\n\n"),
    languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()),
  };
  const reply = await runAIPromptCallAsync({
    ...{ promptName: "interactive_learn_saved_card_summaries", promptVersion: 1, aiArea: "LearnPdf", args },
    ...{ about: [source.zib], errorHandlers: silentAiErrors },
  }).catch(() => undefined);
  // A failed call counts as empty text. The schema is checked as a whole, so a single malformed
  // entry discards all the summaries of that reply.
  const { summaries } = Summaries.safeParse(parseIfJson(reply?.output ?? "")).data ?? { summaries: [] };
  return new Map(
    summaries.flatMap(({ cluster, text }) => {
      // Undoes the numbering from 1: cluster 2 is clusters[1]. A 0 or a number past the end finds
      // no card, and its summary is dropped.
      const blockId = clusters[cluster - 1]?.blockId;
      // Blank texts are left out. If the model sends two lines for one card, the later one stays
      // in the map.
      return blockId && text.trim() ? [[blockId, text.trim()]] : [];
    }),
  );
}
