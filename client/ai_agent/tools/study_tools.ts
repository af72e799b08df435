/*
 * Answers the model's wish to start studying with a proposal for a card, never by starting
 * anything itself. A handler finds its source or takes the given text, checks that it will do, and
 * returns a message for the model beside a proposal that carries the kind of card and its data.
 * What studyPlaces offers decides whether exams, guides and activities are available at all. Where
 * length matters for notes, textOf supplies the text, preferring the source's own words to the
 * outline of its note.
 */
import { z } from "zod";
import { readSharedOutline } from "#client/editor/note_views/shared_notes.ts";
import { findSharedNote, sharedName } from "#client/model/zib/shared_text.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { enableOct2026PDFAITutorRightSidebar } from "#client/settings/experiments/feature_switches.ts";
import { addressesIn } from "../controller/url_sources.ts";
import { agentWindow, studyPlaces } from "../needs.ts";
import { wordsByPage } from "./source_words.ts";
import { type AIAgentToolHandler, makeToolErrorResult, timestampsOf } from "./tool_handler.ts";

/**
 * Counted in characters of the string, not words: 999 are refused, 1000 pass. The message below
 * repeats the number as plain text, so the two must change together.
 */
const SHORTEST_SOURCE = 1000;
const MOST_LINES = 5000;
const TOO_SHORT = "This text is too short. At least 1000 characters are needed.";
const NOT_THERE = "This is not available here.";

/** The model must not say that something has happened. */
const shown = (what: string, purpose: string) =>
  `${what} has been shown to the user. They must press a button to ${purpose}. Do NOT claim that it has happened yet; tell them to click the button instead.`;

/** Studying is too large, or too personal, to begin on a model's word. Each of these shows a card, and a press goes on from there. */
export const studyTools: Readonly<Record<string, AIAgentToolHandler>> = {
  make_cards_from_doc: {
    args: z.object({ id: z.string() }),
    async execute({ id }) {
      const zib = await findSharedNote(id);
      if (!zib) return makeToolErrorResult("Source document not found.");
      // The detour needs both switches, a place that can start activities, and a learning source.
      // If one of them is lacking, the flashcard widget is still offered. The error names the tool
      // and argument to use, so the model can go on by itself.
      const isForActivity = enableOct2026PDFAITutorRightSidebar() && enableAIFeatures(AiFeature.LearnPDF);
      if (isForActivity && studyPlaces().startActivity && zib.isLearningSourceFile()) {
        return makeToolErrorResult(
          'For PDFs, webpages, recordings and videos, call offer_study_activity with activity "flashcards" instead.',
        );
      }
      // This comes after the detour, so a recording without words yet is sent to the activities
      // rather than called too short.
      if ((await textOf(zib)).length < SHORTEST_SOURCE) return makeToolErrorResult(TOO_SHORT);
      const message = shown("A flashcard widget", "start making cards");
      return {
        result: { ok: true, message, ...sourceFields(zib) },
        proposal: { kind: "flashcards", zibIds: [id], title: titleOrUntitled(zib) },
      };
    },
  },

  make_flashcards_from_text: {
    args: z.object({ text: z.string().trim() }),
    async execute({ text }) {
      // The schema has trimmed the text, so blanks around it don't help to reach the minimum.
      if (text.length < SHORTEST_SOURCE) return makeToolErrorResult(TOO_SHORT);
      return {
        result: { ok: true, message: shown("A flashcard widget", "start making cards") },
        proposal: { kind: "flashcards", title: translate("Text of this chat"), text },
      };
    },
  },

  prepare_practice_exam_from_document: {
    args: z.object({ ids: z.array(z.string()).min(1) }),
    async execute({ ids }) {
      if (!studyPlaces().setUpPracticeExam) return makeToolErrorResult(NOT_THERE);
      // Ids that lead to no shared note are dropped without a word, and the exam goes on with the
      // others. Of three ids with one unknown, two remain, and only those two appear in the result
      // and the proposal.
      const found = (await Promise.all((ids as string[]).map((id) => findSharedNote(id)))).filter((zib) => !!zib);
      if (found.length === 0) {
        return makeToolErrorResult("No source documents were found to create a practice exam.");
      }
      const texts = await Promise.all(found.map(textOf));
      // The minimum holds for all sources together: two of 600 characters make 1200 and pass,
      // though each alone would be refused.
      if (texts.join("").length < SHORTEST_SOURCE) return makeToolErrorResult(TOO_SHORT);
      const [first, ...others] = found;
      // A single source lends its title to the exam; several share a general one.
      const title = others.length === 0 ? titleOrUntitled(first!) : translate("selected documents");
      const zibIds = found.map(({ _id }) => _id);
      return {
        result: { ok: true, message: shown("A practice exam widget", "set it up"), source_zib_ids: zibIds },
        proposal: { kind: "practice_exam", zibIds, title },
      };
    },
  },

  prepare_practice_exam_from_text: {
    args: z.object({ text: z.string().trim() }),
    async execute({ text }) {
      if (!studyPlaces().setUpPracticeExam) return makeToolErrorResult(NOT_THERE);
      if (text.length < SHORTEST_SOURCE) return makeToolErrorResult(TOO_SHORT);
      return {
        result: { ok: true, message: shown("A practice exam widget", "set it up") },
        proposal: { kind: "practice_exam", title: translate("provided text"), text },
      };
    },
  },

  schedule_exam: {
    args: z.object({ id: z.string().optional() }),
    async execute({ id }) {
      // The source is optional here. An id that isn't found is no error either: the card still
      // appears, without source fields and with an undefined zibId.
      const zib = id ? await findSharedNote(id) : undefined;
      const message =
        "An exam scheduler setup widget has been shown to the user. They must press a button to continue setup. Do NOT claim the exam schedule has been configured yet; tell them to click the button instead. You cannot see their final schedule yet.";
      return {
        result: { ok: true, message, ...(zib && sourceFields(zib)) },
        proposal: { kind: "exam_schedule", zibId: zib?._id },
      };
    },
  },

  view_guide: {
    args: z.object({ id: z.string().optional() }),
    async execute({ id }) {
      if (!studyPlaces().openStudyGuide) return makeToolErrorResult(NOT_THERE);
      // An explicit id is never replaced by an open document. The two errors below depend on this:
      // one means that nothing suitable is open, the other that the given id led nowhere.
      const zib = id ? await findSharedNote(id) : await openSource();
      if (!zib && !id) {
        return makeToolErrorResult(
          "No learning source is selected. Provide a learning-source document id from see_context, read_open_documents, or search_docs.",
        );
      }
      if (!zib) return makeToolErrorResult("Source document not found.");
      const message =
        "A study guide widget has been shown to the user. They must press a button to open the study guide. Do NOT claim the study guide is open yet; tell them to click the button instead. You cannot see the study guide contents yet.";
      return { result: { ok: true, message, ...sourceFields(zib) }, proposal: { kind: "study_guide", zibId: zib._id } };
    },
  },

  offer_study_activity: {
    args: z.object({ id: z.string().optional(), activity: z.string().trim().min(1) }),
    async execute({ id, activity }) {
      // An absent list becomes an empty one, so a place that can start activities but names none
      // refuses every name.
      const { startActivity, activities = [] } = studyPlaces();
      if (!startActivity) return makeToolErrorResult(NOT_THERE);
      // Names must match exactly, including case. The error lists the valid ones, so that the
      // model can correct its call.
      if (!activities.some(({ name }) => name === activity)) {
        return makeToolErrorResult(`Unknown activity. There are: ${activities.map(({ name }) => name).join(", ")}.`);
      }
      const zib = id ? await findSharedNote(id) : await openSource();
      if (!zib) return makeToolErrorResult("Source document not found.");
      return {
        result: { ok: true, message: shown("A study activity widget", "begin"), ...sourceFields(zib) },
        proposal: { kind: "study_activity", zibId: zib._id, activity },
      };
    },
  },

  offer_lesson_topics: {
    args: z.object({ topic: z.string().trim().min(1), options: z.array(z.string()) }),
    async execute({ topic, options: given }) {
      // The choice becomes a message of the user, whose addresses may be read: none must come from the model.
      const isPlain = (option: string) => option !== "" && addressesIn(option).length === 0;
      // Trimming comes first, so an option of blanks counts as empty. From " Cells ", " " and an
      // option with an address in it, only "Cells" is left, and the result reports just the
      // options that remain.
      const options = (given as string[]).map((option) => option.trim()).filter(isPlain);
      if (options.length === 0) return makeToolErrorResult("Give at least one option.");
      const note = `The user sees "${topic} is a big subject. What would you like to focus on?" with these options as tappable buttons. Do not repeat the question; their choice arrives as their next message.`;
      return {
        result: { ok: true, options_shown: options, note },
        proposal: { kind: "lesson_topics", topic, options },
      };
    },
  },

  create_lesson: {
    args: z.object({ title: z.string().trim().min(1), text: z.string() }),
    // Only the title must be non-empty; the text goes into the proposal as it was given, without a
    // minimum length.
    execute: async ({ title, text }) => ({
      result: {
        ok: true,
        lesson_name: title,
        note: "The user sees a Create Lesson button. The lesson document is created when they tap it.",
      },
      proposal: {
        ...{ kind: "create_document", title, markdownText: text, position: "bottom", images: [] },
        isLessonSource: true,
      },
    }),
  },
};

/** The first one on screen that one reads or hears, as PDFs. */
async function openSource(): Promise<ZibObject | undefined> {
  // The results keep the order of the open documents, so the first match doesn't depend on which
  // lookup ends first. Documents that aren't shared come back undefined and are passed over.
  const open = await Promise.all(
    agentWindow()
      .openDocumentIds()
      .map((id) => findSharedNote(id)),
  );
  return open.find((zib) => zib?.isLearningSourceFile());
}

/**
 * Spread into the results of tools that deal with one source, so the model meets the same names in
 * each of them.
 */
const sourceFields = (zib: ZibObject) => ({
  source_zib_id: zib._id,
  source_zib_name: sharedName(zib),
  is_learning_source: zib.isLearningSourceFile(),
  ...timestampsOf(zib, "source"),
});

async function textOf(zib: ZibObject): Promise<string> {
  // Trimmed before the test, so that words made only of blanks also fall back to the outline.
  const words = (await wordsByPage(zib)).trim();
  if (words) return words;
  const { text } = await readSharedOutline(zib, MOST_LINES);
  // The ids in the outline are markup for the model. Left in, they would count towards the minimum
  // length and let a nearly empty note pass.
  return text.replace(/<ZibId>[^<]*<\/ZibId>/g, "").trim();
}
