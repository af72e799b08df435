/*
 * Fetches the transcript of a YouTube video by a remote call and turns its cues into spoken lines.
 * What goes wrong with the call, or an answer without usable cues, becomes a `VideoTextError`,
 * whose type is for code and whose message is for people. A video without a usable link fails
 * earlier, with a plain error.
 */
import { z } from "zod";
import { getStandardAiErrorMessage, makeAiCallError, toAiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import { runRpcCallAsCurrentUser } from "#client/ai_calls/calls/procedures.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { youtubeVideoIdOf } from "#client/records/video_addresses.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import type { SpokenLine } from "../../needs.ts";

const { Video } = BuiltInPowerupCode;

export const addressOfVideo = (video: ZibObject): string =>
  video.getPowerupProperty(Video, PowerupSlotCodes.Video.URL) ?? "";

export type VideoTextFailure =
  "out_of_ai_credits" | "transcript_fetch_failed" | "no_spoken_content" | "captions_too_long" | "transcript_not_found";

/** Its message is for people. */
export class VideoTextError extends Error {
  constructor(
    readonly type: VideoTextFailure,
    cause?: unknown,
  ) {
    super(wordsOfFailure(type), { cause });
  }
}

/**
 * Has no default: a new kind of failure needs its own words here, or the compiler complains that a
 * string is not returned on every path.
 */
function wordsOfFailure(type: VideoTextFailure): string {
  switch (type) {
    case "out_of_ai_credits":
      return getStandardAiErrorMessage(makeAiCallError("out-of-ai-credits", ""));
    case "captions_too_long":
      return translate("This video is too long to be read as a whole.");
    case "transcript_fetch_failed":
      return translate("The transcript of this video could not be loaded.");
    case "no_spoken_content":
    case "transcript_not_found":
      return translate("There is no transcript of this video.");
  }
}

/**
 * Sorts a failed call into one of four kinds and keeps the error as the cause.
 */
export function videoTextErrorOf(error: unknown): VideoTextError {
  // Asked first, as the status says that there is no transcript, which the general AI error types
  // below don't tell apart from a failed fetch.
  if ((error as { transportStatusCode?: number }).transportStatusCode === 404) {
    return new VideoTextError("transcript_not_found", error);
  }
  const { type } = toAiCallError(error);
  if (type === "out-of-ai-credits") return new VideoTextError("out_of_ai_credits", error);
  // Whatever is not known more closely counts as a failed fetch.
  return new VideoTextError(type === "input-length" ? "captions_too_long" : "transcript_fetch_failed", error);
}

const cues = z.array(z.object({ start: z.number().nonnegative(), text: z.string() }));

/** What is said in a video on the web, as a server reads it: a line for each cue. */
export async function transcriptOfVideo(video: ZibObject): Promise<SpokenLine[]> {
  const videoId = youtubeVideoIdOf(addressOfVideo(video));
  if (!videoId) throw new Error(translate("This video is missing its YouTube link."));
  const { data } = await runRpcCallAsCurrentUser({
    name: "getYoutubeTranscript",
    feature: AiFeature.SummarizeYouTube,
    body: { videoId },
    about: [video],
  }).catch((error) => {
    throw videoTextErrorOf(error);
  });
  // One malformed cue, such as a negative start, fails the whole list. It is then treated like an
  // empty one.
  const transcript = cues.safeParse(data?.transcript).data ?? [];
  if (transcript.length === 0) throw new VideoTextError("transcript_not_found");
  return transcript.map(({ start, text }) => ({ seconds: start, text: text.trim() }));
}
