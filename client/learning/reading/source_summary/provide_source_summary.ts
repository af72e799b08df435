/*
 * Answers what the summary service wants to know about the source on screen: whether a summary is
 * kept, asked for, switched off or to be written unasked, and how to write one. A request is only
 * a mark under the source's id in a reactive map, which `openSource` reads back as `isRequested`.
 * The modules that read the text and call the model are imported at the first need.
 */
import { sourceSummaries } from "#client/ai/needs.ts";
import { isMcatLessonSource } from "#client/ai_calls/calls/ai_call.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { provide } from "#libs/shared/service.ts";
import { sourceOnScreen } from "../../needs.ts";

const { AudioRecording, Video } = BuiltInPowerupCode;

/** Those whose summary somebody has asked for since the window is open. */
const runSummaryForSourceReactiveDict = new ReactiveMap<string, true>("runSummaryForSourceReactiveDict");

/** Longer sources are summarised only when somebody asks. */
const MOST_WORDS = 20_000;

/** Called once, at start-up. */
export function provideSourceSummary(): void {
  provide(sourceSummaries, {
    openSource() {
      const zib = sourceOnScreen().current();
      return (
        zib && {
          zib,
          cachedHash: (zib[ZibFieldKeys.SUMMARY_CONTENT] && zib[ZibFieldKeys.SUMMARY_HASH]) || undefined,
          isRequested: runSummaryForSourceReactiveDict.has(zib._id),
          isRecording: sourceOnScreen().isRecording(zib),
          disabledFeature: getDisabledSummaryAiFeature(zib),
        }
      );
    },
    request: (sourceId) => runSummaryForSourceReactiveDict.set(sourceId, true),
    async shouldGenerate(source) {
      if (source.hasPowerup(Video)) return true;
      if (source.hasPowerup(AudioRecording)) return false;
      // This mark outlives `forgetSourceSummary`, which clears the text and its hash, so a long
      // source that had a summary once needs no count.
      if (source[ZibFieldKeys.ALREADY_GENERATED_SUMMARY]) return true;
      const text = await (await import("./write_source_summary.ts")).storedWordsOfSource(source);
      // Counts the pieces between single spaces, so "a b\nc" is 2. Exactly 20,000 still passes.
      return text.split(" ").length <= MOST_WORDS;
    },
    async sentencesOf(source, { areCited } = { areCited: false }) {
      const [{ storedWordsOfSource, wordsOfSource }, { numberSentences }] = await Promise.all([
        import("./write_source_summary.ts"),
        import("./cited_sentences.ts"),
      ]);
      // Cited numbers were given to the words that `writeSourceSummary` sends, so they must be
      // looked up in those same words. The stored ones spare a PDF its repair.
      return numberSentences(await (areCited ? wordsOfSource : storedWordsOfSource)(source));
    },
    write: async (source, run) => (await import("./write_source_summary.ts")).writeSourceSummary(source, run),
  });
}

/** Reactive. Nothing when all are on that the source needs. */
function getDisabledSummaryAiFeature(source: ZibObject): AiFeature | undefined {
  const { MCATInteractive, SummarizePdf, SummarizeRecording, SummarizeYouTube } = AiFeature;
  // What belongs to the curriculum has one switch for all of it.
  if (source.hasPowerup(Video) && isMcatLessonSource(source))
    return enableAIFeatures(MCATInteractive) ? undefined : MCATInteractive;
  const needed: AiFeature[] = [SummarizePdf];
  if (source.hasPowerup(Video)) needed.push(SummarizeYouTube);
  else if (source.hasPowerup(AudioRecording)) needed.push(SummarizeRecording);
  // Names the first that is off: a video with both off answers `SummarizePdf`, and
  // `SummarizeYouTube` once that one is on.
  return needed.find((feature) => !enableAIFeatures(feature));
}
