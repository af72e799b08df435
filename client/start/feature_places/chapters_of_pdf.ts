import { type Chapter, chaptersOfContents } from "#client/ai/cards/chapters.ts";
import { sourceReading } from "#client/learning/needs.ts";
import { getLearnPdfSectionsInDocumentOrder, mergeLearnPdfState } from "#client/learning/plan/state/source_state.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";

/** Those of its study plan, else of its own table of contents. Many files have neither. */
export async function chaptersOf(pdf: ZibObject, pageCount: number): Promise<Chapter[]> {
  const { sections } = await pdf.getLearningContent();
  const planned = getLearnPdfSectionsInDocumentOrder(mergeLearnPdfState(pdf._id, pdf), sections).flatMap(
    ({ title, pageNumbers = [] }) => (pageNumbers.length > 0 ? [{ title, pages: pageNumbers }] : []),
  );
  if (planned.length > 0) return planned;
  try {
    const opened = await sourceReading().openPdf?.(pdf);
    const structure = await opened?.readStructure().finally(opened.close);
    return chaptersOfContents(structure?.bookmarks ?? [], pageCount);
  } catch (error) {
    console.warn("The contents of a PDF could not be read", error);
    return [];
  }
}
