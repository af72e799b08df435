import { z } from "zod";
import { convertImageToText } from "#client/ai/images/read_image.ts";
import { findSharedNote, isShared, sharedName } from "#client/editor/note_views/shared_notes.ts";
import { LOCAL_FILE_PLACEHOLDER } from "#client/model/files/stored_files.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { getTinygraphForCurrentKB } from "#client/storage/tinygraph/tiny_graph_cache.ts";
import { pdfPages, type StudySession, studySession } from "../needs.ts";
import { figuresOfPages, findFigureForPage } from "./pdf_figures.ts";
import { type AIAgentRuntimeContext, type AIAgentToolHandler, makeToolErrorResult } from "./tool_handler.ts";

const { UploadedFile } = BuiltInPowerupCode;
const tutorSkills = ["study_session_tutor", "interactive_lesson_tutor"];

/** Pictures, and the PDFs of a study session. */
export const sourceTools: Readonly<Record<string, AIAgentToolHandler>> = {
  read_img: {
    args: z.object({ url: z.string().trim() }),
    async execute({ url }, { isKnownUrl, signal }) {
      // Files of notes have names that nobody can guess.
      if (!url.startsWith(LOCAL_FILE_PLACEHOLDER) && !isKnownUrl(url)) {
        return makeToolErrorResult("Only read images that the user, a note or a source has shown.");
      }
      const html = await convertImageToText(url, { about: [], signal });
      return html ? { result: { ok: true, text: html } } : makeToolErrorResult("There is no text in this image.");
    },
    sourceTexts: ({ text }) => [text],
  },

  show_media: {
    args: z.object({
      kind: z.enum(["pdf_page", "image"]),
      id: z.string().optional(),
      page: z.number().int().min(1).optional(),
      caption: z.string().optional(),
      url: z.string().optional(),
    }),
    async execute({ kind, id, page, caption = "", url = "" }, { isKnownUrl }) {
      if (kind === "image") {
        if (!isKnownUrl(url))
          return makeToolErrorResult("Only show images that the user, a note or a source has named.");
        return { result: { ok: true, shown: true }, proposal: { kind: "image", url } };
      }
      const pdf = await findSharedNote(id ?? "");
      if (!pdf?.hasPowerup(UploadedFile)) return makeToolErrorResult("Document is not an uploaded PDF source.");
      const shown = page ?? (await pageOfFigure(pdf, caption));
      if (shown === undefined) return makeToolErrorResult("No page with such a figure was found. Give the page.");
      return {
        result: { ok: true, document_id: pdf._id, document_name: sharedName(pdf), page: shown },
        proposal: { kind: "pdf_page", zibId: pdf._id, page: shown },
      };
    },
  },

  study_session_file_pdf: {
    args: z.object({
      id: z.string().optional(),
      from: z.number().int().min(1).default(1),
      to: z.number().int().optional(),
    }),
    async execute({ id, from, to = from + 9 }, context) {
      const session = getActiveStudySessionForTools(context);
      if (!session) return makeToolErrorResult("No study session is under way.");
      const pdfs = await getStudySessionPdfs(session);
      const pdf = pdfs.find(({ _id }) => _id === id) ?? (pdfs.length === 1 ? pdfs[0] : undefined);
      if (!pdf) {
        const files = pdfs.map((each) => ({ document_id: each._id, document_name: sharedName(each) }));
        return { result: { ok: true, files, guidance: "Call this again with the id of one of them." } };
      }
      const { text, pageCount } = await pdfPages().read(pdf, from, to);
      const names = { document_id: pdf._id, document_name: sharedName(pdf) };
      return { result: { ok: true, ...names, total_pages: pageCount, pdf_text: text } };
    },
    sourceTexts: ({ pdf_text }) => [pdf_text],
  },
};

async function pageOfFigure(pdf: ZibObject, caption: string): Promise<number | undefined> {
  const { text } = await pdfPages().read(pdf, 1, Number.POSITIVE_INFINITY);
  return findFigureForPage(figuresOfPages(text), caption)?.page;
}

/** The tutor must have been told of the session: it goes by its plan. */
export function getActiveStudySessionForTools({
  snapshot,
  loadedSkillNames,
}: AIAgentRuntimeContext): StudySession | undefined {
  const session = studySession().current();
  const contexts = snapshot ? [snapshot.primary_context, ...snapshot.additional_contexts] : [];
  const isTold = contexts.some((context) => context?.type === "study_plan");
  const hasSkill = tutorSkills.some((name) => loadedSkillNames.has(name));
  return enableAIFeatures(AiFeature.AiTutor) && isTold && hasSkill ? session : undefined;
}

/** Those of its course. */
export async function getStudySessionPdfs({ courseId }: StudySession): Promise<ZibObject[]> {
  const graph = getTinygraphForCurrentKB();
  await graph.waitUntilLoaded();
  const pdfs: ZibObject[] = await graph.getZibTaggedWithPowerupAsync(UploadedFile);
  const above = await Promise.all(pdfs.map((pdf) => pdf.getAncestorsAsync()));
  return pdfs.filter((pdf, i) => isShared(pdf) && above[i]!.some(({ _id }) => _id === courseId));
}
