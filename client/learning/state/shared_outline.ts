/*
 * Builds the outline of a study plan that can be passed on to others, from the stored sections and
 * the word count of the source.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { translate } from "#client/runtime/translate.ts";
import { learnPdfPageGetSectionsInOrder } from "./sections.ts";
import { learnPdfPageGetState } from "./source_state.ts";

/** What others need to learn the same: the sections, and nothing of how far one has come. The file itself stays here. */
export async function learningOutlineOf(source: ZibObject) {
  const sections = (await learnPdfPageGetSectionsInOrder(source._id)) ?? [];
  // An empty plan is refused like a missing one, before the state is read.
  if (sections.length === 0) {
    throw new Error(translate("This document has no study plan yet. Make one with “Learn This” first."));
  }
  // There may be sections without a state; the word count is then undefined.
  const state = await learnPdfPageGetState(source._id);
  return {
    title: source.getKeyAsString().trim() || translate("Untitled document"),
    totalWordCount: state?.totalWordCount,
    sections: sections.map(toSharedSection),
  };
}

/**
 * Names each field it passes on instead of spreading the section. A field added to
 * `LearnPdfSection` therefore stays private until it is listed here.
 */
function toSharedSection(section: LearnPdfSection) {
  const { chapterIndex, headers, includedH1Sections, keyTopics, outlineText, pageNumbers, sectionId, title } = section;
  return { sectionId, title, includedH1Sections, outlineText, headers, pageNumbers, chapterIndex, keyTopics };
}
