import { type Chapter, chaptersOfContents, withOtherPages } from "#client/ai/cards/chapters.ts";
import { sourceReading } from "#client/learning/needs.ts";
import { getLearnPdfSectionsInDocumentOrder, mergeLearnPdfState } from "#client/learning/plan/state/source_state.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";

/** Those of its study plan, which may have come to a part of it only, and of its own table of contents. Many files have neither. */
export async function chaptersOf(pdf: ZibObject, pageCount: number): Promise<readonly Chapter[]> {
  const { sections } = await pdf.getLearningContent();
  const planned = getLearnPdfSectionsInDocumentOrder(mergeLearnPdfState(pdf._id, pdf), sections).flatMap(
    ({ title, pageNumbers = [] }) => (pageNumbers.length > 0 ? [{ title, pages: pageNumbers }] : []),
  );
  const contents = await contentsOf(pdf, pageCount);
  return planned.length > 0 ? withOtherPages(planned, contents, pageCount) : contents;
}

async function contentsOf(pdf: ZibObject, pageCount: number): Promise<Chapter[]> {
  try {
    const opened = await sourceReading().openPdf?.(pdf);
    const structure = await opened?.readStructure().finally(opened.close);
    return chaptersOfContents(structure?.bookmarks ?? [], pageCount);
  } catch (error) {
    console.warn("The contents of a PDF could not be read", error);
    return [];
  }
}
