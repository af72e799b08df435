import { getPromptBucketForLessonSource, isMcatLessonSource } from "#client/ai_calls/calls/ai_call.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { runRpcCallAsCurrentUser } from "#client/ai_calls/calls/procedures.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { LongPollingJobKind, runLongPollingJob } from "#client/storage/backend/long_polling_jobs.ts";
import { getIndexedDBKeyValue, setIndexedDBKeyValue } from "#client/storage/local_store/device_key_value_store.ts";
import { runLearningPrompt } from "../../plan/pipeline/learning_prompt.ts";
import { VideoTextError, videoTextErrorOf } from "../../plan/source_text/video_transcript.ts";
import type { GuidedQuestion } from "../summary/questions/guided_questions.ts";
import { makeCues, readNumberedSentences, routingText, type VideoCue, type VideoText } from "./sentences.ts";
import { readVideoOutline, type VideoSection } from "./video_sections.ts";

const RETRIES = 3;
const RETRY_MS = 1000;

/** What is said in the video. On this device it is asked for once. `isUnplayable`: nobody needs it any more. */
export async function loadVideoText(
  source: ZibObject,
  videoId: string,
  isUnplayable: () => boolean,
): Promise<VideoText> {
  const key = `videoText:${videoId}`;
  const kept = await getIndexedDBKeyValue<VideoText>(key).catch(() => null);
  if (kept) return kept;
  const cues = await fetchTranscript(source, videoId, isUnplayable);
  if (cues.length === 0) throw new VideoTextError("no_spoken_content");
  const sentences = await numberTranscriptSentences(source, videoId, cues.length);
  // Kept, it would leave the video without words for ever.
  if (sentences.length === 0) throw new VideoTextError("transcript_fetch_failed");
  const text = { cues, sentences };
  await setIndexedDBKeyValue(key, text).catch(() => {});
  return text;
}

async function fetchTranscript(source: ZibObject, videoId: string, isUnplayable: () => boolean): Promise<VideoCue[]> {
  for (let attempt = 0; ; attempt++) {
    if (isUnplayable()) throw new Error("Video is unplayable");
    try {
      const call = { name: "getYoutubeTranscript", feature: AiFeature.VideoSummary, body: { videoId } };
      const { data } = await runRpcCallAsCurrentUser({ ...call, about: [source] });
      return makeCues(data.transcript);
    } catch (error) {
      const failure = videoTextErrorOf(error);
      if (failure.type !== "transcript_fetch_failed" || attempt >= RETRIES) throw failure;
      await sleep(RETRY_MS);
    }
  }
}

async function numberTranscriptSentences(source: ZibObject, videoId: string, cueCount: number) {
  try {
    const input = { videoId, bucket: getPromptBucketForLessonSource(source) };
    const { textWithPeriodsAndSentenceNumbers } = await runLongPollingJob(
      LongPollingJobKind.TranscriptSentenceNumbering,
      input,
    );
    return readNumberedSentences(textWithPeriodsAndSentenceNumbers, cueCount);
  } catch (error) {
    throw videoTextErrorOf(error);
  }
}

/** The video in parts, with what each of them says. Written once for this device. */
export async function loadVideoOutline(source: ZibObject, videoId: string, text: VideoText): Promise<VideoSection[]> {
  const languageSpec = Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage());
  const key = `videoOutline:${videoId}:${languageSpec}`;
  const kept = await getIndexedDBKeyValue<string>(key).catch(() => null);
  if (kept) return readVideoOutline(kept, text);
  const { output, wasCut } = await runLearningPrompt(source, {
    ...{ promptName: "generate_full_pdf_summary_outline", promptVersion: 1, modelType: "standard" },
    args: { text: routingText(text), languageSpec },
  });
  const sections = readVideoOutline(output, text);
  // What cannot be kept is made again next time.
  if (!wasCut && sections.length > 0) await setIndexedDBKeyValue(key, output).catch(() => {});
  return sections;
}

/** What the tutor asks about these parts. Written once for this device: answers are found by the words of their question. */
export async function loadVideoQuestions(
  source: ZibObject,
  videoId: string,
  sections: readonly VideoSection[],
): Promise<GuidedQuestion[]> {
  const languageSpec = Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage());
  const sectionTitles = sections.map(({ title }) => title);
  const key = `videoQuestions:${videoId}:${languageSpec}:${sectionTitles.join("\n")}`;
  const kept = await getIndexedDBKeyValue<GuidedQuestion[]>(key).catch(() => null);
  if (kept) return kept;
  const { data } = await runRpcCallAsCurrentUser({
    ...{ name: "getYoutubeTutorQuestions", feature: AiFeature.VideoSummary, about: [source] },
    body: { videoId, sectionTitles, languageSpec, outlineType: "normal" },
  });
  const written: unknown[] = [data?.allSectionsTutorQuestions].flat(2);
  const questions = written.filter((each): each is GuidedQuestion => {
    const { answer, question } = (each ?? {}) as Partial<GuidedQuestion>;
    return typeof question === "string" && typeof answer === "string";
  });
  // What cannot be kept is made again next time.
  if (questions.length > 0) await setIndexedDBKeyValue(key, questions).catch(() => {});
  return questions;
}

/** The id of the lesson of the curriculum to which the video belongs. */
export const curriculumLessonOf = (source: ZibObject): string | undefined =>
  isMcatLessonSource(source) ? source.lesson_source_info?.lessonId : undefined;

/** The questions that the curriculum has on one of its lessons: a shared article, with cards to practise. */
export async function findCurriculumQuiz(lessonId: string): Promise<string> {
  const data = { resourceId: lessonId, contentType: "get_quiz_for_lesson" };
  const { articleId } = await callServerApi("/", { method: "POST", data });
  if (!articleId) throw new Error(translate("There is no quiz for this lesson yet."));
  return articleId;
}
