/*
 * Gives the AI agent its tools for reading and showing images, drawings and PDF pages. A handler
 * resolves what the model named to a shared note or an accepted address, then returns a result,
 * sometimes with a proposal beside it, or an error the model can act on. PDF pages are read in two
 * ways: as text through readPages, or drawn as pictures and converted by readPicture. The study
 * session tool first needs an active session and then picks among the PDFs of its course.
 */
import { z } from "zod";
import { convertImageToText } from "#client/ai/cards/read_image.ts";
import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import { findSharedNote, isShared, sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { getTinygraphForCurrentKB } from "#client/storage/tinygraph/tiny_graph_cache.ts";
import { firstWords, MOST_WORDS } from "../contexts/context_text.ts";
import { isOwnFile } from "../drafts/draft_lines.ts";
import { findShownPictures } from "../drafts/shown_pictures.ts";
import { pdfPages, type StudySession, sourceWords, studySession } from "../needs.ts";
import { figuresOfPages, findFigureForPage } from "./pdf_figures.ts";
import { readPages, wordsByPage } from "./source_words.ts";
import { type AIAgentRuntimeContext, type AIAgentToolHandler, askToRead, makeToolErrorResult } from "./tool_handler.ts";

const { UploadedFile } = BuiltInPowerupCode;
/**
 * All pages of one call are drawn and converted at the same time, so this bounds the parallel work
 * as well as the length of the answer.
 */
const MOST_PICTURES = 5;
/** Enough for small writing. */
const PICTURE_WIDTH = 1240;
const PICTURE_HEIGHT = 1754;
const tutorSkills = ["study_session_tutor", "interactive_lesson_tutor"];

/** Pictures, handwriting, and the PDFs of a study session. */
export const sourceTools: Readonly<Record<string, AIAgentToolHandler>> = {
  read_img: {
    args: z.object({ url: z.string().trim() }),
    async execute({ url }, { isKnownUrl, isNamedUrl, signal, toldZibIds }) {
      // A file of the user's own counts only if one of the notes the model was told of shows it.
      // Other addresses skip this search and must pass the checks below.
      const [found] = isOwnFile(url) ? await findShownPictures(url, toldZibIds()) : [];
      if (!found && !isKnownUrl(url)) {
        if (isNamedUrl(url)) return askToRead(url);
        return makeToolErrorResult("Only read images that the user, a note or a source has shown.");
      }
      // The note goes along with its picture, so the conversion can take into account whose
      // content it is. A plain address has no such note and says so.
      const about: AboutNotes = found ? [found.zib] : "no note";
      const html = await convertImageToText(found?.image ?? { url }, { about, signal });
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
    async execute({ kind, id, page, caption = "", url = "" }, { isKnownUrl, isNamedUrl }) {
      if (kind === "image") {
        const proposal = { kind, url };
        // A known address is shown at once, while one that was merely named gets a button. The
        // proposal is the same in both cases; only the result tells the model which of them
        // happened.
        if (isKnownUrl(url)) return { result: { ok: true, shown: true }, proposal };
        if (!isNamedUrl(url))
          return makeToolErrorResult("Only show images that the user, a note or a source has named.");
        return { result: { ok: true, shown: false, message: "The user sees a button that shows it." }, proposal };
      }
      const pdf = await findSharedNote(id ?? "");
      if (!pdf?.hasPowerup(UploadedFile)) return makeToolErrorResult("Document is not an uploaded PDF source.");
      // A page that was given wins. The caption is searched for only without one, as that needs
      // the words of the whole PDF.
      const shown = page ?? (await pageOfFigure(pdf, caption));
      if (shown === undefined) return makeToolErrorResult("No page with such a figure was found. Give the page.");
      return {
        result: { ok: true, document_id: pdf._id, document_name: sharedName(pdf), page: shown },
        proposal: { kind: "pdf_page", zibId: pdf._id, page: shown },
      };
    },
  },

  read_handwritten_or_visual_pdf: {
    args: z.object({ id: z.string(), from: z.number().int().min(1).default(1), to: z.number().int().optional() }),
    async execute({ id, from, to = from }, { signal }) {
      const document = await findSharedNote(id);
      if (!document) return makeToolErrorResult("Document not found.");
      const names = { document_id: document._id, document_name: sharedName(document) };
      if (document.isDrawing()) {
        // A drawing is read as one text, so from and to play no part here.
        const { text, isCut } = firstWords(await sourceWords().read(document), MOST_WORDS);
        return { result: { ok: true, ...names, text, was_truncated: isCut } };
      }
      if (!document.hasPowerup(UploadedFile)) return makeToolErrorResult("Document is no drawing and no PDF.");
      // Only the page count is used from this read; the words come from the pictures below.
      const { pageCount } = await pdfPages().read(document, from, from);
      // With from 3, to 20 and 12 pages, this is min(20, 7, 12) = 7, so pages 3 to 7 are read.
      // With from 15 it is 12, the length becomes max(0, -2) = 0, and the text is empty instead of
      // an error.
      const last = Math.min(to, from + MOST_PICTURES - 1, pageCount);
      const numbers = Array.from({ length: Math.max(0, last - from + 1) }, (_, i) => from + i);
      // The results keep the order of the numbers, whichever page is done first. A single rejected
      // page rejects the whole call.
      const pages = await Promise.all(numbers.map((page) => readPicture(document, page, signal)));
      const place = { start_page: from, end_page: last, total_pages: pageCount };
      return { result: { ok: true, ...names, ...place, text: pages.join("\n\n") } };
    },
    sourceTexts: ({ text }) => [text],
  },

  study_session_file_pdf: {
    args: z.object({
      id: z.string().optional(),
      from: z.number().int().min(1).default(1),
      to: z.number().int().optional(),
    }),
    // Without an end, ten pages are asked for: from 1 gives 1 to 10.
    async execute({ id, from, to = from + 9 }, context) {
      const session = getActiveStudySessionForTools(context);
      if (!session) return makeToolErrorResult("No study session is under way.");
      const pdfs = await getStudySessionPdfs(session);
      // An only PDF is taken even if the id is missing or matches nothing. With several, or none,
      // the list goes back as a normal result so that the model can choose.
      const pdf = pdfs.find(({ _id }) => _id === id) ?? (pdfs.length === 1 ? pdfs[0] : undefined);
      if (!pdf) {
        const files = pdfs.map((each) => ({ document_id: each._id, document_name: sharedName(each) }));
        return { result: { ok: true, files, guidance: "Call this again with the id of one of them." } };
      }
      const names = { document_id: pdf._id, document_name: sharedName(pdf) };
      return { result: { ok: true, ...names, ...(await readPages(pdf, from, to)) } };
    },
    sourceTexts: ({ pdf_text }) => [pdf_text],
  },
};

/** What a page shows, also where the file has no words of its own. */
async function readPicture(pdf: ZibObject, page: number, signal: AbortSignal): Promise<string> {
  const picture = await pdfPages().draw(pdf, page, PICTURE_WIDTH, PICTURE_HEIGHT);
  // Without a picture nothing is converted, but the page keeps its heading, so the model can tell
  // an empty page from one that was not read.
  const html = picture && (await convertImageToText({ url: picture }, { about: [pdf], signal }));
  return `PAGE ${page}:\n${html || "(no text)"}`;
}

async function pageOfFigure(pdf: ZibObject, caption: string): Promise<number | undefined> {
  return findFigureForPage(figuresOfPages(await wordsByPage(pdf)), caption)?.page;
}

/** The tutor must have been told of the session: it goes by its plan. */
function getActiveStudySessionForTools({
  snapshot,
  loadedSkillNames,
}: AIAgentRuntimeContext): StudySession | undefined {
  const session = studySession().current();
  // Without a snapshot there are no contexts, so no session is given out.
  const contexts = snapshot ? [snapshot.primary_context, ...snapshot.additional_contexts] : [];
  const isTold = contexts.some((context) => context?.type === "study_plan");
  const hasSkill = tutorSkills.some((name) => loadedSkillNames.has(name));
  // All three conditions must hold, and even then the session may be undefined when none is
  // current.
  return enableAIFeatures(AiFeature.AiTutor) && isTold && hasSkill ? session : undefined;
}

/** Those of its course. */
async function getStudySessionPdfs({ courseId }: StudySession): Promise<ZibObject[]> {
  const graph = getTinygraphForCurrentKB();
  await graph.waitUntilLoaded();
  const pdfs: ZibObject[] = await graph.getZibTaggedWithPowerupAsync(UploadedFile);
  const above = await Promise.all(pdfs.map((pdf) => pdf.getAncestorsAsync()));
  // The ancestors in above[i] belong to pdfs[i], so the filter must run over the same unchanged
  // array that was mapped.
  return pdfs.filter((pdf, i) => isShared(pdf) && above[i]!.some(({ _id }) => _id === courseId));
}
