/*
 * Fetches the transcript of a video from a server by its YouTube id and turns it into spoken lines
 * with their start in seconds. Callers get at least one line or an error with a translated
 * message.
 */
import { z } from "zod";
import { runRpcCallAsCurrentUser } from "#client/ai_calls/calls/procedures.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { youtubeVideoIdOf } from "#client/records/video_addresses.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import type { SpokenLine } from "../needs.ts";

const { Video } = BuiltInPowerupCode;

export const addressOfVideo = (video: ZibObject): string =>
  video.getPowerupProperty(Video, PowerupSlotCodes.Video.URL) ?? "";

/**
 * Checked as a whole: a single cue with a negative start or without text makes the entire
 * transcript invalid.
 */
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
  });
  // A missing reply and one of the wrong shape both become an empty list, and so end in the same
  // message below.
  const transcript = cues.safeParse(data?.transcript).data ?? [];
  if (transcript.length === 0) throw new Error(translate("There is no transcript of this video."));
  return transcript.map(({ start, text }) => ({ seconds: start, text: text.trim() }));
}
