import { z } from "zod";
import { murmurHash3 } from "#client/runtime/values/murmur_hash.ts";
import { parseIfJson } from "#libs/shared/http_request.ts";

/** Of a source of a page or two with little text. */
export interface ThinSourceDetail {
  pageCount: number;
  wordCount: number;
}

/** What a run of the backend makes a lesson of. */
export interface LessonInput {
  generationId: string;
  mode: "lesson";
  figures?: boolean;
  simpleEnglish?: boolean;
  sectionTitle: string;
  pageNumbers: readonly number[];
  lessonOutlineText: string;
  /** What the student has had before. */
  priorSectionsOutline: string;
  languageSpec: string;
  thinSource?: ThinSourceDetail;
  /** Pictures of the pages, as the backend has named them. */
  pdfPages: readonly { pageNumber: number; imageId: string }[];
  occlusionPages: readonly { pageNumber: number; imageId: string }[];
  /** Those with a drawing that has a name. */
  figurePages?: readonly { page: number; figure: string; imageId: string }[];
  rangePages?: readonly unknown[];
  /** The run goes on with this lesson instead of writing one. */
  seedCompletedLesson?: unknown;
}

/** By which a later visit finds the run again. */
export interface LessonRunRecord {
  sourceKey: string;
  runId: string;
  input: LessonInput;
}

/** Equal for what would make the same lesson. */
export function getLessonSourceKey(
  source: { zibId: string; sectionId: string },
  input: Pick<
    LessonInput,
    "sectionTitle" | "pageNumbers" | "lessonOutlineText" | "priorSectionsOutline" | "languageSpec" | "thinSource"
  >,
): string {
  const { sectionTitle, pageNumbers, lessonOutlineText, priorSectionsOutline, languageSpec } = input;
  const facts = [sectionTitle, pageNumbers, lessonOutlineText, priorSectionsOutline, languageSpec];
  const detail = input.thinSource ? `detail:${JSON.stringify(input.thinSource)}` : "";
  return JSON.stringify([source.zibId, source.sectionId, ...facts]) + detail;
}

const hashOf = (sourceKey: string) => murmurHash3(sourceKey).toString(36);

/** Without pictures and outlines, which the source still has. */
export function serializeLessonRunRecord({ sourceKey, runId, input }: LessonRunRecord): string {
  const { figurePages, rangePages, seedCompletedLesson, lessonOutlineText, priorSectionsOutline, ...kept } = input;
  return JSON.stringify({
    sourceKeyHash: hashOf(sourceKey),
    runId,
    input: { ...kept, pdfPages: [], occlusionPages: [] },
  });
}

const StoredRecord = z.object({
  sourceKeyHash: z.string().optional(),
  sourceKey: z.string().optional(),
  runId: z.string().min(1),
  input: z.looseObject({ generationId: z.string().min(1) }),
});

/** Nothing when the source is another one by now. */
export function parseLessonRunRecord(
  stored: string | undefined,
  sourceKey: string,
  current: LessonInput,
): LessonRunRecord | undefined {
  const record = StoredRecord.safeParse(parseIfJson(stored ?? "")).data;
  // Older records have the whole key.
  const isSame = record?.sourceKey ? record.sourceKey === sourceKey : record?.sourceKeyHash === hashOf(sourceKey);
  if (!record || !isSame) return undefined;
  const { lessonOutlineText, priorSectionsOutline } = current;
  return {
    sourceKey,
    runId: record.runId,
    input: { ...current, ...record.input, lessonOutlineText, priorSectionsOutline },
  };
}
