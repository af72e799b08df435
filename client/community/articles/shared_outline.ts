import { z } from "zod";
import { ensureStudyPlan } from "#client/learning/plan/pipeline/plan_runs.ts";
import { learnPdfPageGetSectionsInOrder } from "#client/learning/plan/state/plan_sections.ts";
import { nameToPublish } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type LearnPdfSection, notBegun } from "#client/records/learning_source.ts";
import { translate } from "#client/runtime/translate.ts";
import { callServerApi, idInPath } from "#client/storage/backend/backend_request.ts";

/**
 * What others learn from a file, without the file: its plan, and nothing of how far its owner is. Where there is no plan yet it is
 * made first, which takes a while.
 */
export async function outlineToShare(file: ZibObject) {
  await ensureStudyPlan(file);
  const sections = await learnPdfPageGetSectionsInOrder(file._id);
  if (!sections?.length)
    throw new Error(translate("Make a study plan of this file first. The plan is what others get."));
  const totalWordCount = sections
    .flatMap(({ outlineText }) => outlineText)
    .join(" ")
    .split(/\s+/).length;
  return {
    title: nameToPublish(file).trim() || translate("Untitled document"),
    totalWordCount,
    sections: sections.map(contentOf),
  };
}

/** What is in a section, without what somebody has done with it. */
const contentOf = (section: Omit<LearnPdfSection, "progress">) => ({
  headers: section.headers,
  includedH1Sections: section.includedH1Sections,
  keyTopics: section.keyTopics,
  outlineText: section.outlineText,
  outlineTextWithPages: section.outlineTextWithPages,
  pageNumbers: section.pageNumbers,
  sectionId: section.sectionId,
  title: section.title,
});

const texts = z.array(z.string()).catch([]);
const numbers = z.array(z.number()).catch([]);
const sharedSection = z.object({
  sectionId: z.string().min(1),
  title: z.string(),
  includedH1Sections: numbers,
  outlineText: texts,
  outlineTextWithPages: texts,
  headers: texts,
  pageNumbers: numbers,
  keyTopics: z.array(z.object({ term: z.string(), definition: z.string() })).catch([]),
});
const sharedOutline = z.looseObject({
  title: z.string(),
  totalWordCount: z.number().catch(0),
  /** Strangers wrote them: what is no section falls away. */
  sections: z
    .array(z.unknown())
    .transform((sections) => sections.flatMap((section) => sharedSection.safeParse(section).data ?? [])),
});
export type SharedOutline = z.infer<typeof sharedOutline>;

export async function getSharedLearningOutline(outlineId: string): Promise<SharedOutline> {
  const path = `/api/platform/classes/shared_learning_outlines/${idInPath(outlineId)}`;
  return (await callServerApi(path, { schema: z.looseObject({ data: sharedOutline }) })).data;
}

/** As somebody has it who begins to learn. */
export const asNewSection = (section: Omit<LearnPdfSection, "progress">): LearnPdfSection => ({
  ...contentOf(section),
  progress: notBegun,
});
