import { dequal } from "dequal/lite";
import { z } from "zod";
import {
  isFileThere,
  LOCAL_FILE_PLACEHOLDER,
  pathOfFile,
  readStoredFile,
  wordsFileOf,
  writeWhole,
} from "#client/model/files/stored_files.ts";
import { translate } from "#client/runtime/translate.ts";
import { getAuthHeaders } from "#client/storage/backend/backend_request.ts";
import { addressOfUserFile, UploadRoute, uploadersOf, uploadFile } from "#client/storage/backend/file_uploads.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { sendRequest } from "#libs/shared/http_request.ts";
import { reportAudioError } from "../audio_log.ts";
import type { FileWords, TranscriptTurn } from "../player/recorded_words.ts";

/**
 * What each file of a recording says, on the server beside the sound. The outline comes last, so that it stands for all. What was
 * read here once stays here, for when the server can't be reached or belongs to another account.
 */
const endings = {
  outlineWithTimestampsStep1: "outline_1.txt",
  outlineWithTimestampsStep2: "outline_2.txt",
  paragraphs: "paragraphs.txt",
  turns: "timestamps.json",
  outlineWithTimestampsStep3: "outline_3.txt",
} as const;
type Part = keyof typeof endings;

export interface WordsOfFile extends FileWords {
  /** Their words count from the beginning of the file. */
  turns: readonly TranscriptTurn[];
}

const nameOf = (audioFileName: string, part: Part) => `${audioFileName}.${endings[part]}`;

export async function writeWords(audioFileName: string, words: WordsOfFile, knowledgeBaseId: string): Promise<void> {
  // Nobody may be able to hear them once more.
  await keepHere(audioFileName, words, knowledgeBaseId);
  // On the server, words stand for all that was said.
  if (words.isPartial) return;
  const { isPartial: _, outlineWithTimestampsStep3, turns, ...others } = words;
  const write = (part: Part, text: string) => uploadRecordingMetadataFile(nameOf(audioFileName, part), text);
  const plainWords = turns.map(({ transcript }) => transcript).join("\n");
  await Promise.all([
    write("turns", JSON.stringify({ turns })),
    // For whoever reads the files without this application.
    uploadRecordingMetadataFile(`${audioFileName}.raw_outline.txt`, plainWords),
    ...Object.entries(others).map(([part, text]) => write(part as Part, text)),
  ]);
  await write("outlineWithTimestampsStep3", outlineWithTimestampsStep3);
}

/** Nothing when nobody has written them down yet. Another device may have newer ones, so the server is asked first. */
export async function readWords(audioFileName: string, knowledgeBaseId: string): Promise<WordsOfFile | undefined> {
  const readKept = () => readHere(audioFileName, knowledgeBaseId);
  if (!backendBaseUrl) return readKept();
  try {
    const words = await readSentWords(audioFileName, knowledgeBaseId);
    if (!words) return await readKept();
    await keepHere(audioFileName, words, knowledgeBaseId);
    return words;
  } catch (error) {
    const kept = await readKept();
    if (!kept) throw error;
    return kept;
  }
}

const text = z.string().catch("");
/** It may come from somebody else's backup. */
const keptWords = z.object({
  ...{ outlineWithTimestampsStep1: text, outlineWithTimestampsStep2: text, outlineWithTimestampsStep3: text },
  paragraphs: text,
  isPartial: z.boolean().optional(),
  turns: z
    .array(
      z.looseObject({
        unixTimestampOfStartOfTurn: z.number(),
        transcript: z.string().optional(),
        turn_order: z.number().optional(),
        end_of_turn: z.boolean().optional(),
        words: z.array(z.looseObject({ start: z.number(), text: z.string().optional() })),
      }),
    )
    .catch([]),
});

async function readHere(audioFileName: string, knowledgeBaseId: string): Promise<WordsOfFile | undefined> {
  try {
    const url = LOCAL_FILE_PLACEHOLDER + wordsFileOf(audioFileName);
    if (!(await isFileThere(url, knowledgeBaseId))) return undefined;
    return keptWords.parse(JSON.parse(await (await readStoredFile(url, knowledgeBaseId)).text()));
  } catch {
    // What others have shared has no folder here.
    return undefined;
  }
}

/** Nobody who reads them minds a full disk. */
async function keepHere(audioFileName: string, words: WordsOfFile, knowledgeBaseId: string): Promise<void> {
  if (dequal(await readHere(audioFileName, knowledgeBaseId), words)) return;
  try {
    const path = pathOfFile(LOCAL_FILE_PLACEHOLDER + wordsFileOf(audioFileName), knowledgeBaseId);
    await writeWhole(path, new Blob([JSON.stringify(words)]));
  } catch (error) {
    console.warn("The words of a recording are not kept here", error);
  }
}

/** They lie with whichever member of the knowledge base has had the recording written down. */
export async function readSentWords(audioFileName: string, knowledgeBaseId: string): Promise<WordsOfFile | undefined> {
  for await (const userId of uploadersOf(knowledgeBaseId)) {
    const read = (part: Part) => readText(nameOf(audioFileName, part), userId);
    const outlineWithTimestampsStep3 = await read("outlineWithTimestampsStep3");
    if (!outlineWithTimestampsStep3?.trim()) continue;
    const [step1, step2, paragraphs, turns] = await Promise.all(
      (["outlineWithTimestampsStep1", "outlineWithTimestampsStep2", "paragraphs", "turns"] as const).map(read),
    );
    return {
      outlineWithTimestampsStep1: step1 ?? "",
      outlineWithTimestampsStep2: step2 ?? "",
      outlineWithTimestampsStep3,
      paragraphs: paragraphs ?? "",
      turns: turnsOf(turns),
    };
  }
  return undefined;
}

function turnsOf(text: string | undefined): readonly TranscriptTurn[] {
  try {
    const { turns } = JSON.parse(text ?? "{}");
    return Array.isArray(turns) ? turns : [];
  } catch {
    return [];
  }
}

async function readText(fileName: string, userId: string): Promise<string | undefined> {
  const { status, data } = await sendRequest(addressOfUserFile(fileName, userId), {
    method: "GET",
    responseType: "text",
    ...getAuthHeaders(),
  });
  if (status === 403 || status === 404) return undefined;
  if (status >= 400) throw new Error(`${fileName}: ${status}`);
  return String(data);
}

async function uploadRecordingMetadataFile(fileName: string, text: string): Promise<void> {
  // A server may refuse an empty file.
  const file = new Blob([text || " "], { type: "text/plain" });
  try {
    const names = { fileName, forceFileName: fileName, knowledgeBaseId: currentKnowledgeBaseId() };
    await uploadFile(UploadRoute.UploadRecordingMetadata, file, names);
  } catch (error) {
    console.error("Failed to upload recording metadata", error);
    reportAudioError("metadata-upload", error, { audioFileName: fileName });
    toast.error(translate("Failed to upload recording metadata. Please try again."), {
      id: "failedToUploadRecordingMetadata",
    });
    throw error;
  }
}
