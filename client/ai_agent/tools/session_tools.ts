import { z } from "zod";
import { readSharedOutline } from "#client/editor/note_views/shared_notes.ts";
import { findSharedNote, sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { screensWithActions } from "#client/ui/registries/screen_actions.ts";
import { firstWords, MOST_WORDS } from "../contexts/context_text.ts";
import { type CourseText, pdfPages, studySession } from "../needs.ts";
import { wordsByPage } from "./source_words.ts";
import { type AIAgentToolHandler, type AIAgentToolOutcome, makeToolErrorResult } from "./tool_handler.ts";

const { UploadedFile } = BuiltInPowerupCode;
const MOST_LINES = 2000;
const MOST_HITS = 5;
const EXCERPT = 300;

/** In a period of guided study. They read what the course has and turn its pages; what they would write is put on a card. */
export const sessionTools: Readonly<Record<string, AIAgentToolHandler>> = {
  learning_session_go_home: doing((session) => session.goHome(), { opened: "the page of the course" }),
  learning_session_open_homework: doing((session) => session.openHomework(), { opened: "the homework" }),
  learning_session_complete_homework: doing((session) => session.finish(), {
    message: "The user is asked whether the homework is done. It is not done before they say so.",
  }),

  learning_session_set_study_timing: {
    args: z.object({ phase: z.enum(["study", "break", "pause", "resume"]) }),
    async execute({ phase }) {
      await studySession().setTiming(phase);
      return { result: { ok: true, phase } };
    },
  },

  learning_session_use_screen: {
    args: z.object({ action: z.string(), input: z.string().trim().default("") }),
    async execute({ action: id, input }) {
      // The actions are gathered at the moment of the call, so an id that the model saw earlier
      // may be gone. If two screens use the same id, the first one found is run.
      const action = screensWithActions()
        .flatMap(({ actions }) => actions)
        .find((each) => each.id === id);
      if (!action) return makeToolErrorResult(`The screen has no action "${id}" now.`);
      // Only an action that lists its inputs has them checked. For the others the text is passed
      // on as it is.
      if (typeof action.input === "object" && !action.input.includes(input)) {
        return makeToolErrorResult(`The input must be one of ${action.input.join(", ")}.`);
      }
      action.run(input);
      return { result: { ok: true, action: id } };
    },
  },

  learning_session_course_overview: {
    args: z.object({}),
    execute: () => withCourse(async ({ deadlines, lectures, title }) => ({ ok: true, title, deadlines, lectures })),
  },

  learning_session_list_lectures: {
    args: z.object({}),
    execute: () => withCourse(async ({ lectures }) => ({ ok: true, lectures })),
  },

  learning_session_read_lecture: {
    args: z.object({ lecture_id: z.string() }),
    execute: ({ lecture_id }) =>
      withCourse(async ({ lectures }) => {
        const lecture = lectures.find((each) => each.lecture_id === lecture_id);
        // The id must first be among the lectures of this course, so another note's id doesn't get
        // its text read.
        const notes = lecture && (await findSharedNote(lecture_id));
        // The callback of withCourse gives a bare result and not an outcome, so the failure is
        // written out by hand.
        if (!notes) return { ok: false, error: "Lecture not found." };
        const files = await filesOf(lecture.file_ids);
        // The lecture's own notes stand first, followed by the files in the order of file_ids.
        // When the word limit is reached, the last files are lost first.
        const texts = [(await readSharedOutline(notes, MOST_LINES)).text, ...(await Promise.all(files.map(textOf)))];
        return { ok: true, lecture_id, ...firstWords(texts.join("\n\n"), MOST_WORDS) };
      }),
    sourceTexts: ({ text }) => [text],
  },

  learning_session_find_slides: {
    args: z.object({ query: z.string().trim().min(1) }),
    execute: ({ query }) =>
      withCourse(async ({ lectures }) => {
        const files = await filesOf(lectures.flatMap(({ file_ids }) => file_ids));
        const found = await Promise.all(files.map(async (file) => findPages(file, await textOf(file), query)));
        // Sorting is stable, so pages with equal hits stay in the order of lectures, files and
        // pages.
        const slides = found.flat().sort((a, b) => b.hits - a.hits);
        // The hit count serves the sorting and is taken out before the model sees the slides.
        return { ok: true, slides: slides.slice(0, MOST_HITS).map(({ hits: _, ...slide }) => slide) };
      }),
    sourceTexts: ({ slides }) => slides.map(({ excerpt }: { excerpt: string }) => excerpt),
  },

  learning_session_show_slide: {
    args: z.object({ file_id: z.string(), page: z.number().int().min(1) }),
    async execute({ file_id, page }) {
      const file = await findSharedNote(file_id);
      if (!file?.hasPowerup(UploadedFile)) return makeToolErrorResult("File not found.");
      await pdfPages().show(file, page);
      return { result: { ok: true, file_id, page } };
    },
  },

  learning_session_note: {
    args: z.object({ text: z.string().trim().min(1) }),
    execute: ({ text }) => onCard(text),
  },

  learning_session_update_plan: {
    args: z.object({ steps: z.array(z.string().trim().min(1)).min(1) }),
    // White space inside a step, line breaks too, becomes one blank. Otherwise a step of two lines
    // would break out of its list item.
    execute: ({ steps }) => onCard((steps as string[]).map((step) => `- ${step.replace(/\s+/g, " ")}`).join("\n")),
  },

  learning_session_add_todo: {
    args: z.object({ title: z.string().trim().min(1), due_date: z.iso.date().optional() }),
    async execute({ title, due_date }) {
      const { courseId } = studySession().current() ?? {};
      return {
        result: { ok: true, message: NOT_WRITTEN },
        proposal: { kind: "todo", title, parentId: courseId, dueDay: due_date },
      };
    },
  },
};

/**
 * These constants stand below sessionTools, which is built first. That works because they are read
 * when a tool runs; used directly as an argument of doing up there, they would throw while the
 * module loads.
 */
const NOT_WRITTEN = "The user sees it on a card with a button. Nothing is written before they press it.";
const NO_SESSION = "No study session is running.";

function doing(
  act: (session: ReturnType<typeof studySession>) => void,
  result: Record<string, unknown>,
): AIAgentToolHandler {
  return {
    args: z.object({}),
    async execute() {
      // The session object can be had even when no session is running, so current() has to be
      // asked before anything is done with it.
      if (!studySession().current()) return makeToolErrorResult(NO_SESSION);
      act(studySession());
      return { result: { ok: true, ...result } };
    },
  };
}

async function withCourse(read: (course: CourseText) => Promise<AIAgentToolOutcome["result"]>) {
  const { courseId = "" } = studySession().current() ?? {};
  const course = await findSharedNote(courseId);
  if (!course) return makeToolErrorResult("This study session belongs to no course.");
  return { result: await read(await studySession().readCourse(course)) };
}

/** Below the homework, or in the course. */
async function onCard(markdownText: string): Promise<AIAgentToolOutcome> {
  const { courseId = "", homeworkId = "" } = studySession().current() ?? {};
  // The homework goes first, and the course is looked up only when no homework is found.
  const target = (await findSharedNote(homeworkId)) ?? (await findSharedNote(courseId));
  if (!target) return makeToolErrorResult(NO_SESSION);
  return {
    result: { ok: true, document_id: target._id, document_name: sharedName(target), message: NOT_WRITTEN },
    proposal: { kind: "append_to_document", zibId: target._id, markdownText, position: "bottom", images: [] },
  };
}

async function filesOf(fileIds: readonly string[]): Promise<ZibObject[]> {
  const found = await Promise.all(fileIds.map((id) => findSharedNote(id)));
  // Files that aren't found are left out without a word, so there may be fewer files than ids.
  return found.filter((zib) => zib !== undefined);
}

/** Of a PDF its pages, each below "PAGE 1:" and so on. */
async function textOf(file: ZibObject): Promise<string> {
  // This text is an outline without page headings of its own making, and findPages looks only
  // below such headings.
  if (!file.hasPowerup(UploadedFile)) return (await readSharedOutline(file, MOST_LINES)).text;
  return wordsByPage(file);
}

function findPages(file: ZibObject, text: string, query: string) {
  const words = query.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  // With the m flag "$" matches at each line end, so the end of the whole text is written as "no
  // character follows". A page thus runs to the next heading or to the very end.
  return [...text.matchAll(/^PAGE (\d+):\n([\s\S]*?)(?=^PAGE \d+:$|(?![\s\S]))/gm)].flatMap(([, page, content]) => {
    const lower = content!.toLowerCase();
    // Counts how many words of the query occur on the page, not how often. Parts of words count
    // too: "cell" is found in "cellular".
    const hits = words.filter((word) => lower.includes(word)).length;
    if (hits === 0) return [];
    // The excerpt starts 100 characters before the first query word that the page has. Found at
    // 450, it covers 350 to 650; found at 40, it starts at 0. There is such a word, as pages
    // without hits have already returned.
    const from = Math.max(0, lower.indexOf(words.find((word) => lower.includes(word))!) - EXCERPT / 3);
    const excerpt = content!.slice(from, from + EXCERPT).trim();
    return { file_id: file._id, file_name: sharedName(file), page: Number(page), excerpt, hits };
  });
}
