/*
 * Has a model name the key topics of a section and keeps them in its record. The outline is first
 * freed of skipped topics and stored as the prompt's input, then the reply is read line by line
 * into terms and definitions. A lock for the section spans the check and the call, so openings at
 * the same time do not both ask. A reply without topics is remembered as a failure of its own
 * kind, unlike a call that rejects.
 */
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { richTextOfReply } from "#client/ai_calls/replies/reply_rich_text.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfKeyTopic, LearnPdfSection } from "#client/records/learning_source.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { changeSection, learnPdfPageGetSectionById } from "../state/plan_sections.ts";
import { learnPdfPageGetState } from "../state/source_state.ts";
import { getSkippedPaths, isUnderPath, listOutlineLines, topicTreeOf } from "../state/topic_tree.ts";
import { runLearningPrompt } from "./learning_prompt.ts";

const MOST_TOPICS = 6;

/** The outline of a section without the topics that the person has skipped. */
export const outlineOfWantedTopics = (section: OutlinedSection): string[] =>
  wantedLinesOf(section).map(({ line }) => line);

/** The same for prompts that cite: each bullet has the number that it has in the whole outline. */
export function numberedOutlineOfWantedTopics(section: OutlinedSection): string {
  // Lines without text of their own, which have no number, go in as they stand.
  const lines = wantedLinesOf(section).map(({ line, number, text }) => (text ? `${number} ${text}` : line.trim()));
  return lines.filter((line) => line).join("\n");
}

type OutlinedSection = Pick<LearnPdfSection, "outlineText" | "topicProgressTree">;

function wantedLinesOf(section: OutlinedSection) {
  const skipped = getSkippedPaths(topicTreeOf(section));
  let count = 0;
  // Counting comes before filtering. If the second of three bullets is skipped, the others are
  // still 1 and 3, so a cited number leads to the right bullet of the whole outline.
  return listOutlineLines(section.outlineText)
    .map((line) => ({ ...line, number: line.text ? ++count : 0 }))
    .filter(({ topicPath }) => !isUnderPath(topicPath, skipped));
}

/** What key topics and questions are written from. It is kept with the section: one that has it can be made anew. */
export async function prepareLearnPdfSectionText(
  source: ZibObject,
  sectionId: string,
  sourceSummaryInput: string,
): Promise<string> {
  const text = sourceSummaryInput.trim();
  const section = await learnPdfPageGetSectionById(source._id, sectionId);
  // Empty text does not replace what is kept, and equal text causes no write. The text is returned
  // even when the section is gone.
  if (text && section && section.promptPipelineCache?.sourceSummaryInput !== text) {
    await changeSection(source._id, sectionId, (old) => ({
      ...old,
      promptPipelineCache: { ...old.promptPipelineCache, sourceSummaryInput: text },
    }));
  }
  return text;
}

/** Asks once. A call that fails is no answer: the next opening asks again, and what was there stays. */
export function ensureLearnPdfSectionKeyTopics(
  source: ZibObject,
  sectionId: string,
  { forceRegenerate = false } = {},
): Promise<readonly LearnPdfKeyTopic[]> {
  // The section is read inside the lock: whoever waited finds the topics that the one before has
  // stored.
  return withLock(`learnPdfKeyTopics.${sectionId}`, async () => {
    const section = await learnPdfPageGetSectionById(source._id, sectionId);
    const known = section?.keyTopics ?? [];
    // The mark of failure stops further asking until somebody forces it.
    if (!section || (!forceRegenerate && (known.length > 0 || section.keyTopicsExtractionFailed))) return known;
    try {
      // Without `await` here a rejection would pass by the catch below.
      return await extractKeyTopics(source, section, forceRegenerate);
    } catch (error) {
      // Whoever asked for new topics has to hear of the failure. An ordinary opening only goes on
      // without them.
      if (forceRegenerate) throw error;
      reportErrorToSentry("PDF section topics extraction failed", { extra: { sectionId } }, error);
      return known;
    }
  });
}

async function extractKeyTopics(
  source: ZibObject,
  section: LearnPdfSection,
  isAnew: boolean,
): Promise<readonly LearnPdfKeyTopic[]> {
  const { sectionId, title } = section;
  // Only wanted topics reach the model. If all are skipped, the text is empty and no call is made.
  const text = await prepareLearnPdfSectionText(source, sectionId, outlineOfWantedTopics(section).join("\n"));
  if (!text) return [];
  const { output } = await runLearningPrompt(source, {
    promptName: "extract_key_topics",
    promptVersion: 1,
    args: {
      text: `SECTION TITLE: ${title}\n\nSECTION OUTLINE:\n${text}`,
      languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()),
    },
    dontReadCache: isAnew || (await learnPdfPageGetState(source._id))?.bypassAiCacheAfterRegeneration === true,
  });
  const keyTopics = readKeyTopics(output);
  // The old mark is taken off first, so a success clears it. A reply without topics sets it again
  // and leaves earlier topics in the record.
  await changeSection(source._id, sectionId, ({ keyTopicsExtractionFailed: _failed, ...old }) =>
    keyTopics.length > 0 ? { ...old, keyTopics } : { ...old, keyTopicsExtractionFailed: true },
  );
  return keyTopics;
}

/** Of lines such as "1. Osmosis — Water moves". */
export function readKeyTopics(output: string): LearnPdfKeyTopic[] {
  const topics = new Map<string, LearnPdfKeyTopic>();
  for (const line of output.split("\n")) {
    const item = line
      .trim()
      .replace(/^\d+[.)]\s*/, "")
      .replace(/^[-*]\s+/, "");
    // Whether the term is bold alone or with the sign behind it.
    const text = richTextToString(richTextOfReply(item));
    // A dash counts only with a space behind it, so "Self-assembly - It builds itself" is cut at
    // the second one. The colon is tried when no such dash is found. A line with neither yields
    // empty strings and is skipped.
    const [, term = "", definition = ""] = /^(.*?)\s*[—-]\s+(.*)$/.exec(text) ?? /^(.*?):\s+(.*)$/.exec(text) ?? [];
    const key = term.trim().toLowerCase();
    // Case does not tell terms apart, and the first definition wins: "osmosis: again" does not
    // replace "Osmosis".
    if (!key || !definition.trim() || topics.has(key)) continue;
    topics.set(key, { term: term.trim(), definition: definition.trim() });
    if (topics.size === MOST_TOPICS) break;
  }
  return [...topics.values()];
}
