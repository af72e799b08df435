/*
 * Runs findLearntSections over a course of three files, one of them private, and checks which
 * sections come back, in which order and with which place.
 */
import { expect, test } from "vitest";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { provide } from "#libs/shared/service.ts";
import { type CourseOfSource, coursesOfSources } from "../../needs.ts";
import { findLearntSections } from "./learnt_sections.ts";

const section = (sectionId: string, hasLearned = true) =>
  ({ sectionId, title: sectionId, outlineText: [], progress: { hasLearned } }) as unknown as LearnPdfSection;

const file = (_id: string, sections: LearnPdfSection[], isPrivate = false) =>
  ({
    _id,
    [ZibFieldKeys.LEARN_PDF_GENERATION]: { sectionOrder: sections.map(({ sectionId }) => sectionId) },
    getLearningContent: async () => ({ sections: new Map(sections.map((each) => [each.sectionId, each])) }),
    getHasAncestorWithPrivatePowerup: () => isPrivate,
    hasPowerup: () => true,
  }) as unknown as ZibObject;

// "open" and "unread" drop out because they were not learnt, "this" because it is the section of
// the lesson itself, and "x" because its file is private.
test("what was learnt counts from all of the source and from the other files of its course, but not from private ones", async () => {
  const sections = [section("first"), section("open", false), section("this"), section("last")];
  const zib = file("source", sections);
  const files = [zib, file("other", [section("elsewhere"), section("unread", false)]), file("x", [section("x")], true)];
  // The course lists the source too. Its sections still come back once, since the file with the
  // same _id is passed over there.
  provide(coursesOfSources, { courseOf: () => ({ files }) as unknown as CourseOfSource });
  // The section has to be the very object from the list, as it is found and left out by identity.
  const learnt = await findLearntSections({ zib, section: sections[2], sections });
  expect(learnt.map(({ place, sectionId, source }) => [sectionId, place, source.zib._id])).toEqual([
    ["first", "earlier", "source"],
    ["last", "later", "source"],
    ["elsewhere", "other source", "other"],
  ]);
});
