/*
 * Turns the sound files of a recording into written words and keeps them. Writing down uploads
 * what the server lacks, reuses words that are complete, has a long polling job listen to the
 * rest, then makes and stores an outline per file. After that the recording is flagged, announced
 * as a source, and given a summary and a title. Progress and outcome travel through the processing
 * state under the recording's id, which has to be final before the closing toast is chosen from
 * it. Reading goes the other way and joins the stored words of several files on one timeline.
 */
import { getStandardAiErrorMessage, silentAiErrors, toAiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { sourceAdded } from "#client/model/documents/sources.ts";
import { openLines } from "#client/model/lines/needs.ts";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { addressOfUserFile, findUserFile } from "#client/storage/backend/file_uploads.ts";
import { LongPollingJobKind, runLongPollingJob } from "#client/storage/backend/long_polling_jobs.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { reportAudioError } from "../audio_log.ts";
import { recordingSummaries } from "../needs.ts";
import { getCurrentAudioPlayer } from "../player/current_player.ts";
import type { RecordedWords, TranscriptTurn } from "../player/recorded_words.ts";
import { aboutRecording, isPrivateRecording, whyUnheard } from "../recording/private_recordings.ts";
import { uploadAllQueuedAudioRecordings } from "../recording/queued_recordings.ts";
import { type RecordedFile, recordedFilesOf, titleOfRecording } from "../recording/recording_document.ts";
import { recordingQueue } from "../recording/recording_queue.ts";
import { codeOfHeardLanguage } from "./heard_language.ts";
import {
  chunksOf,
  finalTurns,
  numberedText,
  paragraphsOf,
  plainBullets,
  readOutline,
  spokenText,
  withoutMarks,
  withTimes,
} from "./outline.ts";
import {
  beginProcessing,
  completeSegment,
  failProcessing,
  type RecordingProcessingStep,
  setRecordingProcessingState,
  whileProcessing,
} from "./processing.ts";
import { tellOfProcessedRecording } from "./tell_result.ts";
import { readSentWords, readWords, writeWords } from "./transcript_files.ts";

const { AudioRecording } = BuiltInPowerupCode;
const { HasAIComputedTitle, HasTranscript, TranscriptionLanguageCode } = PowerupSlotCodes.AudioRecording;
/**
 * Counted in characters: the title prompt gets the beginning of a longer transcript, and the rest
 * is cut off.
 */
const MOST_TITLE_LETTERS = 40_000;
const EMPTY = {
  outlineWithTimestampsStep1: "",
  outlineWithTimestampsStep2: "",
  outlineWithTimestampsStep3: "",
  paragraphs: "",
};

/** What these files of a recording say, on one timeline. */
export async function readRecordedWords(
  recording: ZibObject,
  audioFileNames: readonly string[],
): Promise<RecordedWords> {
  const files = recordedFilesOf(recording);
  const words = await Promise.all(audioFileNames.map((name) => readWords(name, recording.owner)));
  // Milliseconds that the files before the current one last. With files of 60 and 30 seconds, a
  // word at 500 in the second one moves to 60,500. A file without words still moves the later ones
  // on, while one of unknown length adds 0. The order is that of audioFileNames, so callers must
  // pass the names in playing order.
  let start = 0;
  const turns = words.flatMap((file, index) => {
    const before = start;
    start += 1000 * (files.find(({ name }) => name === audioFileNames[index])?.seconds ?? 0);
    return (file?.turns ?? []).map((turn) => ({
      ...turn,
      words: turn.words.map((word) => ({ ...word, start: before + word.start })),
    }));
  });
  // Once one file has words, the others get empty ones, so that an index here still fits the same
  // index in audioFileNames. An empty list means that none has been written down.
  return { files: words.some(Boolean) ? words.map((file) => file ?? EMPTY) : [], turns };
}

/** Has the server listen to the files, and keeps what it heard. Its state says to the user how it went. */
export const writeDownRecording = (recording: ZibObject, audioFileNames: readonly string[]): Promise<void> =>
  whileProcessing(recording._id, () => writeDownFiles(recording, audioFileNames));

async function writeDownFiles(recording: ZibObject, audioFileNames: readonly string[]): Promise<void> {
  const { _id: id } = recording;
  // Asked before processing begins and outside the try below: a refusal sets the failed state and
  // rejects, but brings no toast.
  const reason = await whyUnheard(recording);
  if (reason) {
    failProcessing(id, reason);
    throw new Error(reason);
  }
  // Names that the recording doesn't list are dropped, and the files come in the recording's
  // order. Their number is what the progress counts against, so writeDown has to complete each
  // step once per file.
  const files = recordedFilesOf(recording).filter(({ name }) => audioFileNames.includes(name));
  beginProcessing(
    id,
    files.length,
    files.reduce((sum, { seconds = 0 }) => sum + seconds, 0),
  );
  // Silence is an answer, not an error: it sets a failed state of its own, yet the promise
  // resolves. Errors are put into words for the user and thrown on. The toast waits for the
  // finally because it reads the state that was set just before.
  try {
    if (await writeDown(recording, files)) {
      setRecordingProcessingState(id, (before) => ({ ...before, status: "success" }));
    } else {
      failProcessing(id, translate("Nobody speaks in this recording."), "transcription", true);
    }
  } catch (error) {
    const isFromServer = error instanceof DomainError;
    failProcessing(id, isFromServer ? getStandardAiErrorMessage(toAiCallError(error)) : messageOf(error));
    throw error;
  } finally {
    tellOfProcessedRecording(recording);
  }
}

/** Answers whether anybody speaks. */
async function writeDown(recording: ZibObject, files: readonly RecordedFile[]): Promise<boolean> {
  const complete = (step: RecordingProcessingStep) => completeSegment(recording._id, step);
  for (const { name, startTime = 0 } of files) {
    // One that nobody wanted to be written down may still be on its way, or only here.
    if ((await recordingQueue.get(name)) || (await findUserFile(name, recording.owner))) continue;
    await recordingQueue.put({
      ...{ audioFileName: name, knowledgeBaseId: recording.owner, startTime, uploadReady: true },
      audioRecordingDocumentId: recording._id,
    });
  }
  // This sends the whole queue, including files of other recordings. Their failures are left alone
  // here; one that concerns these files stops the work before the server is asked to listen.
  const failures = await uploadAllQueuedAudioRecordings();
  const failure = files.map(({ name }) => failures.get(name)).find((each) => each !== undefined);
  if (failure) throw new Error(failure.reason);
  for (const _ of files) complete("saving");
  const heard: TranscriptTurn[][] = [];
  const isNew: boolean[] = [];
  // Both lists grow by one entry per file, also for silent ones, since the next loop finds them by
  // index.
  for (const { name, startTime = 0 } of files) {
    // Another window, or a second press, was there before. What is only here is sent now.
    const sent = await readSentWords(name, recording.owner);
    const known = sent ?? (await readWords(name, recording.owner));
    isNew.push(!sent);
    // Partial words come from live listening and don't stand for the whole file, so the server
    // listens to it after all.
    heard.push(known && !known.isPartial ? [...known.turns] : await hear(recording, name, startTime));
    complete("transcription");
  }
  for (const [index, { name }] of files.entries()) {
    // Words that came from the server are already there in full and aren't written again. Those
    // heard now or found only on this device are.
    if (isNew[index]) await keepWords(recording, name, heard[index]!);
    complete("cleanup");
  }
  // One file with speech is enough to go on. When all are silent, the recording isn't marked as
  // having a transcript.
  if (heard.every((turns) => turns.length === 0)) return false;
  // A sound file that was brought in doesn't say when it was recorded.
  const isTimeKnown = files.every(({ startTime }) => !!startTime);
  await markAsWritten(recording, heard.flat(), { isTimeKnown });
  for (const _ of files) complete("summary");
  return true;
}

/** From live words, which have their outline already, or from the file. `isPartial`: until the server has listened to it. */
export async function keepWords(
  recording: ZibObject,
  name: string,
  turns: readonly TranscriptTurn[],
  liveOutline?: string,
  isPartial = false,
): Promise<void> {
  // Without a final turn nothing is written, so a silent file leaves no words behind. The outline
  // is made from the final turns, but the stored turns are all that came in.
  const final = finalTurns(turns);
  if (final.length === 0) return;
  const outline = liveOutline ?? (await outlineOf(recording, final));
  const outlineWithTimestampsStep3 = withTimes(outline, final);
  const words = {
    outlineWithTimestampsStep1: withTimes(plainBullets(final), final),
    outlineWithTimestampsStep2: spokenText(final),
    outlineWithTimestampsStep3,
    paragraphs: paragraphsOf(outlineWithTimestampsStep3),
    turns,
    ...(isPartial && { isPartial }),
  };
  await writeWords(name, words, recording.owner);
  // A player that already holds this file would go on showing its earlier transcript until it
  // reads the words anew.
  const player = getCurrentAudioPlayer();
  if (player?.includesAudioFile(name)) await player.reloadTranscripts();
}

/**
 * The flag comes first and its failure is thrown, as the rest builds on a recording that has
 * words. Summary and title are extras: their errors are reported and swallowed, so that they can't
 * turn a finished transcript into a failed one.
 */
export async function markAsWritten(
  recording: ZibObject,
  turns: readonly TranscriptTurn[],
  { isTimeKnown = true } = {},
): Promise<void> {
  await writeGuarantee("recordingHasTranscript", { pauseUndoRedo: true }, () =>
    recording.setPowerupPropertyAsEnum(AudioRecording, HasTranscript, "true"),
  );
  const text = turns.map(({ transcript }) => transcript).join("\n");
  const startTime = turns[0]?.unixTimestampOfStartOfTurn;
  // A start of 0 or a missing first turn leaves the date out, as does a caller who says that the
  // time isn't known. Otherwise a file without a start time would be dated to 1970.
  const recordedAt = isTimeKnown && startTime ? new Date(startTime) : undefined;
  // A model looks for dates in it.
  if (!(await isPrivateRecording(recording)))
    sourceAdded.dispatchEvent({ source: recording, text, sourceKey: `words ${startTime}`, recordedAt });
  await keepSummary(recording).catch((error) =>
    reportAudioError("summary-cache", error, { recordingDocumentId: recording._id }, false),
  );
  await generateRecordingTitle(recording, text).catch((error) =>
    reportAudioError("recording-title", error, { recordingDocumentId: recording._id }, false),
  );
}

/** Of all its files: another one may have been added to an earlier recording. */
async function keepSummary(recording: ZibObject): Promise<void> {
  // Files that have no words yet come back undefined and add no lines. If nothing is left but
  // blanks, the summary kept earlier isn't overwritten.
  const words = await Promise.all(recordedFilesOf(recording).map(({ name }) => readWords(name, recording.owner)));
  const outline = words.flatMap((file) => (file ? withoutMarks(file.outlineWithTimestampsStep3) : [])).join("\n");
  if (outline.trim()) await recordingSummaries().keep?.(recording, outline);
}

/**
 * Has the server transcribe one uploaded file. An empty list means that it found no speech; other
 * failures are thrown.
 */
async function hear(recording: ZibObject, audioFileName: string, startTime: number): Promise<TranscriptTurn[]> {
  // Sending a long lecture takes a while.
  const reason = await whyUnheard(recording);
  // Asked again although writeDownFiles has asked already, because the answer may have changed
  // while the files were being sent.
  if (reason) throw new Error(reason);
  const languageCode = recording.getPowerupProperty(AudioRecording, TranscriptionLanguageCode) || undefined;
  try {
    const url = (await findUserFile(audioFileName, recording.owner)) ?? addressOfUserFile(audioFileName);
    const { language, turns } = await runLongPollingJob<{ language?: string; turns?: TranscriptTurn[] }>(
      LongPollingJobKind.AudioTranscription,
      { url, languageCode },
    );
    const heard = codeOfHeardLanguage(language);
    // A language that was set beforehand went along with the job and stays. The heard one is
    // stored only where there was none, and then counts for the files that are still to be heard.
    if (!languageCode && heard) {
      await writeGuarantee("recordingLanguage", { pauseUndoRedo: true }, () =>
        recording.setPowerupPropertyAsEnum(AudioRecording, TranscriptionLanguageCode, heard),
      );
    }
    // The server knows the file, not when it was recorded.
    return (turns ?? []).map((turn, index) => ({
      ...turn,
      turn_order: turn.turn_order ?? index,
      unixTimestampOfStartOfTurn: startTime + (turn.words[0]?.start ?? 0),
    }));
  } catch (error) {
    // No speech becomes an empty list, which lets writeDown go on with the other files and decide
    // at the end whether all were silent. Thrown on, it would end the whole run as a failure.
    const code = error instanceof DomainError ? error.code : "";
    if (code === "AUDIO_TRANSCRIPTION_NO_SPEECH") return [];
    if (code === "AUDIO_FILE_TOO_LARGE") {
      throw new Error(translate("This recording is too long for the server."), { cause: error });
    }
    throw error;
  }
}

/** What a model makes of it, or the turns as they are: a lecture never stays without its outline. */
export async function outlineOf(recording: ZibObject, turns: readonly TranscriptTurn[]): Promise<string> {
  // The chunks are asked for at the same time, but Promise.all returns them in their own order, so
  // the outline follows the lecture whichever reply comes first.
  const outlines = chunksOf(turns).map(async (chunk) => {
    for (let attempt = 0; attempt < 2; attempt++) {
      // A reply counts when it wasn't cut off and readOutline can make something of it. The second
      // attempt goes past the cache, which might otherwise hand back the same unusable reply.
      // After two misses this chunk falls back to plain bullets, and the others keep their
      // outlines.
      const reply = await runAIPromptCallAsync({
        promptName: "audio_transcript_to_cleaned_bullets_step_2",
        promptVersion: 3,
        args: { transcript: numberedText(chunk) },
        about: await aboutRecording(recording),
        errorHandlers: silentAiErrors,
        dontReadCache: attempt > 0,
      }).catch(() => undefined);
      const outline = reply && !reply.wasCut && readOutline(reply.output, chunk);
      if (outline) return outline;
    }
    return plainBullets(chunk);
  });
  return (await Promise.all(outlines)).join("\n");
}

/** Only where the title is still the one that the recorder gave. */
async function generateRecordingTitle(recording: ZibObject, transcript: string): Promise<void> {
  // It was made within a minute after the document.
  const defaults = ["", ...[0, 60_000].map((later) => titleOfRecording((recording.createdAt ?? 0) + later))];
  const isDefault = (key: ZibObject["key"]) => defaults.includes(richTextToString(key).trim());
  // Looks the recording up anew at each call. It is asked before the prompt, to spare the call,
  // and once more after it, because the user may have named the recording while the model was at
  // work.
  const hasOwnTitle = () => !isDefault(recording.refind()?.key);
  if (!transcript.trim() || hasOwnTitle()) return;
  const { output } = await runAIPromptCallAsync({
    promptName: "generate_audio_recording_title",
    promptVersion: 1,
    args: { transcript: transcript.slice(0, MOST_TITLE_LETTERS) },
    about: await aboutRecording(recording),
    errorHandlers: silentAiErrors,
  });
  // Leading blanks and hashes go, and quotes, asterisks and line breaks become spaces wherever
  // they stand: "# **Cell Biology**" ends as "Cell Biology". A reply with NONE in it is no title,
  // and the old one stays.
  const title = output.replace(/^[\s#]+|["*\n]+/g, " ").trim();
  if (!title || title.includes("NONE") || hasOwnTitle()) return;
  await writeGuarantee("setAITitle", { pauseUndoRedo: true }, async () => {
    // Somebody may be typing one.
    await openLines().rewrite(recording, (text) => (isDefault(text.key) ? { ...text, key: [title] } : text));
    await recording.setPowerupPropertyAsEnum(AudioRecording, HasAIComputedTitle, "true");
  });
}
