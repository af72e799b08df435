import { sharedText } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type LearnPdfSection, notBegun } from "#client/records/learning_source.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { tryRunningConsumerJobsImmediate__DO_NOT_CALL_INSIDE_WRITE_GUARANTEE__ as makeCardsOfNewLines } from "#client/storage/locks/consumer_jobs.ts";
import { extractHeadersFromOutlineText } from "../outline/numbered_outline.ts";

/** A plan that was made from typed notes covers the cards among them. */

/** Ids of the cards of these notes, paused ones too. */
export async function findCardsOfSourceZibs(
  knowledgeBaseId: string,
  sourceZibIds: readonly string[],
): Promise<string[]> {
  const zibs = await getZibCollection(knowledgeBaseId).findManyAsync([...sourceZibIds]);
  const cards = await Promise.all(zibs.map((zib) => zib.getCards({ ignorePausing: true })));
  return cards.flat().map(({ _id }) => _id);
}

/** For notes with cards that no section was written from, or nobody would be led to them. Nothing when there are none. */
export async function extraCardsSection(
  source: ZibObject,
  sections: readonly LearnPdfSection[],
  zibIds: readonly string[],
  { now, sectionId }: { now: number; sectionId: string },
): Promise<LearnPdfSection | undefined> {
  // Those of lines that were typed just now.
  await makeCardsOfNewLines(source.owner);
  const covered = new Set(sections.flatMap(({ sourceZibIds = [] }) => sourceZibIds));
  const ids = new Set(zibIds);
  const left = await getZibCollection(source.owner).findManyAsync([...ids].filter((id) => !covered.has(id)));
  const withCards = await Promise.all(
    left.map(async (zib) => ((await zib.getCards({ ignorePausing: true })).length > 0 ? zib : undefined)),
  );
  const notes = withCards.filter((zib) => zib !== undefined);
  if (notes.length === 0) return undefined;
  const title = translate("Extra Cards");
  const lines = await Promise.all(notes.map((note) => lineOf(note, ids)));
  const outlineText = [`# ${title}`, ...lines.map((line) => `- ${line || title}`)];
  return {
    sectionId,
    title,
    includedH1Sections: [Math.max(0, ...sections.flatMap(({ includedH1Sections }) => includedH1Sections)) + 1],
    outlineText,
    outlineTextWithPages: outlineText,
    headers: extractHeadersFromOutlineText(outlineText),
    pageNumbers: [],
    sourceZibIds: notes.map(({ _id }) => _id),
    progress: notBegun,
    generatedAt: now,
  };
}

/** Some cards have their answers in the lines below. */
async function lineOf(note: ZibObject, ids: ReadonlySet<string>): Promise<string> {
  const below = (await note.childrenZibAsync()).filter(({ _id }) => ids.has(_id));
  const textOf = (zib: ZibObject) =>
    Tracker.nonreactive(() => sharedText(zib, zib.getText()))
      .replace(/\s+/g, " ")
      .trim();
  const right = below.filter((child) => child[ZibFieldKeys.MULTIPLE_CHOICE_CORRECT_ANSWER]);
  const answers = right.length > 0 ? right : below.filter((child) => child.getIsCardItem());
  return answers.length > 0 ? `${textOf(note)} → ${answers.map(textOf).join(", ")}` : textOf(note);
}
