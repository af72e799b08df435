/*
 * Builds the table of tools through which a tutor reads, steers and draws in a lesson, each with a
 * schema for its arguments and a handler. Handlers get the lesson through a function and call it
 * when they run, so they work on its state at that moment and not on that of when the table was
 * made. Most go through a few helpers: withSlide checks a slide number, onBoard needs a
 * whiteboard, and clock steers the narration. Expected failures come back as error results with a
 * sentence that the model can act on.
 */
import { z } from "zod";
import {
  type AIAgentToolHandler,
  type AIAgentToolOutcome,
  makeToolErrorResult,
} from "#client/ai_agent/tools/tool_handler.ts";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import type { WhiteboardAction } from "#client/records/lessons/whiteboard_script.ts";
import type { NarrationClock } from "../whiteboard/narration_clock.ts";
import { isLessonSlideSkippable } from "./lesson_flow.ts";
import type { AnswerFieldInUse, BoardInUse } from "./lesson_in_play.tsx";
import { lessonPreferences } from "./lesson_settings.ts";
import { describeSlidesForTutor } from "./lesson_text_for_tutor.ts";

/** The lesson as its tutor works with it. */
export interface LessonAtHand {
  slides: readonly LessonSlide[];
  index: number;
  /** What the student sees, with their answer. */
  describeScreen(): string;
  /**
   * Callers take this off the object before calling it, as they do with skip, showBeside and
   * insert, so an implementation cannot rely on "this". Places count from 0 here, while the tools
   * count slides from 1.
   */
  select(index: number): void;
  skip(index: number): void;
  showBeside(slide: LessonSlide): void;
  /** Adds a slide behind that place, and turns to it where it is the next one. Answers its own place. */
  insert(content: { title: string; markdown: string }, place: number): number;
  clock: NarrationClock;
  answerField?: AnswerFieldInUse;
  /** Only in the format of the whiteboard. */
  board?: BoardInUse;
}

const slideNumber = z.int().min(1);
const words = z.string().trim().min(1);
const nothing = z.object({});

/** What the tutor of a lesson can do in it. The student could do each of it too. */
export function lessonTools(lesson: () => LessonAtHand): Readonly<Record<string, AIAgentToolHandler>> {
  // Turns the tool's number into a place and refuses numbers beyond the last slide; the lower end
  // is held by slideNumber. The title is looked up in the slides read before the action, so the
  // answer names the slide that was asked for even if the action replaces the list.
  const withSlide = (number: number, use: (index: number, lesson: LessonAtHand) => void): AIAgentToolOutcome => {
    const { slides } = lesson();
    if (number > slides.length) return noSuchSlide();
    use(number - 1, lesson());
    return { result: { ok: true, slide: number, title: slides[number - 1].title } };
  };
  const noSuchSlide = () => makeToolErrorResult(`The lesson has ${lesson().slides.length} slides.`);
  // The present slide has number index + 1, so the next one has index + 2. On the last of 4
  // slides, min(3 + 2, 4) gives 4 and the lesson stays where it is.
  const next = () => Math.min(lesson().index + 2, lesson().slides.length);
  /** `use` answers false when something is missing. */
  const onBoard = async (use: (board: BoardInUse) => unknown, missing = ""): Promise<AIAgentToolOutcome> => {
    const { board } = lesson();
    if (!board) return makeToolErrorResult("The lesson is not on the whiteboard now.");
    // The board may answer at once or with a promise. Only a strict false is a failure; an object
    // is merged into the result, and anything else, undefined included, just gives ok.
    const result = await use(board);
    if (result === false) return makeToolErrorResult(missing);
    return { result: { ok: true, ...(typeof result === "object" && result) } };
  };
  // For tools that add one action to the board. The message is what the model reads when draw
  // answers false, so tools that can fail for another reason pass their own.
  const drawing = <Args>(
    args: z.ZodType<Args>,
    toAction: (args: Args) => WhiteboardAction,
    missing = "This page is still being written: nothing can be drawn on it yet.",
  ): AIAgentToolHandler => ({
    args,
    execute: (given) => onBoard((board) => board.draw(toAction(given)), missing),
  });
  const clock = (use: (clock: NarrationClock) => void): AIAgentToolHandler => ({
    args: nothing,
    async execute() {
      use(lesson().clock);
      // Read after the action, so the model learns the state that its call led to.
      return { result: { ok: true, status: lesson().clock.state.getNonReactive().status } };
    },
  });
  return {
    lesson_read_slides: {
      args: z.object({ slides: z.array(slideNumber).min(1) }),
      async execute({ slides: numbers }: { slides: number[] }) {
        const { slides } = lesson();
        // Numbers past the end are left out, and the call fails only when none remains: in a
        // lesson of 4 slides, [2, 9] gives slide 2. Order and repeats stay as asked.
        const found = numbers.filter((number) => number <= slides.length);
        const texts = found.map((number) => describeSlidesForTutor([slides[number - 1]], number));
        if (texts.length === 0) return noSuchSlide();
        return { result: { ok: true, slides: texts.join("\n\n") } };
      },
      sourceTexts: ({ slides }) => [slides],
    },
    lesson_screenshot: {
      args: nothing,
      // The picture of the screen is given in words, not as an image.
      execute: async () => ({ result: { ok: true, text_on_screen: lesson().describeScreen() } }),
      sourceTexts: ({ text_on_screen }) => [text_on_screen],
    },
    lesson_submit_answer: {
      args: z.object({ answer: words }),
      async execute({ answer }) {
        const { answerField: field } = lesson();
        // A field that is busy is left alone, so a new answer does not replace one that is still
        // being checked.
        if (!field || field.busy) return makeToolErrorResult("No question waits for a written answer now.");
        // The text has to be in the field before the check starts. The verdict is not waited for,
        // which is why the result only says that checking has begun.
        field.change(answer);
        field.check();
        return { result: { ok: true, message: "It is being checked. The verdict shows on the slide." } };
      },
    },
    lesson_navigate: {
      args: z.object({ slide: slideNumber.optional() }),
      execute: async ({ slide = next() }) => withSlide(slide, (index, { select }) => select(index)),
    },
    lesson_skip_slide: {
      args: z.object({ slide: slideNumber.optional() }),
      async execute({ slide = lesson().index + 1 }) {
        const skipped = lesson().slides[slide - 1];
        // A number beyond the end finds no slide here and goes on to withSlide, which gives the
        // error for it.
        if (skipped && !isLessonSlideSkippable(skipped)) return makeToolErrorResult("This page cannot be skipped.");
        return withSlide(slide, (index, { skip }) => skip(index));
      },
    },
    lesson_restart_from_beginning: {
      args: nothing,
      execute: async () => withSlide(1, (index, { select }) => select(index)),
    },
    lesson_insert_slide: {
      args: z.object({ title: words, text: words, after_slide: slideNumber.optional() }),
      async execute({ title, text, after_slide = lesson().index + 1 }) {
        const { insert, slides } = lesson();
        if (after_slide > slides.length) return noSuchSlide();
        // Insert takes and answers places from 0. After slide 2 it gets place 1, puts the new
        // slide at place 2, and the tool reports slide 3.
        return { result: { ok: true, slide: insert({ title, markdown: text }, after_slide - 1) + 1, title } };
      },
    },
    lesson_reexplain_slide: {
      args: z.object({ slide: slideNumber.optional() }),
      execute: async ({ slide = lesson().index + 1 }) =>
        withSlide(slide, (index, { clock, index: present, select }) => {
          // Another slide is only turned to; the clock is wound back just for the one already
          // open.
          if (index !== present) select(index);
          else {
            clock.seek(0);
            clock.play();
          }
        }),
    },
    lesson_show_slide_beside: {
      args: z.object({ slide_number: slideNumber }),
      // Leaves the student on the present slide, since nothing is selected.
      execute: async ({ slide_number }) =>
        withSlide(slide_number, (index, { showBeside, slides }) => showBeside(slides[index])),
    },

    lesson_whiteboard_view: {
      args: nothing,
      execute: () => onBoard((board) => ({ columns: board.describe(), items: board.items() })),
      sourceTexts: ({ columns }) => [columns],
    },
    lesson_whiteboard_camera: {
      args: z.object({ column: slideNumber.optional() }),
      execute: ({ column }) => onBoard((board) => board.lookAt(column), `There is no column ${column} on the board.`),
    },
    lesson_whiteboard_write: drawing(z.object({ text: words }), ({ text }) => ({
      type: "write",
      text,
    })),
    lesson_whiteboard_draw: drawing(
      z.object({ svg: z.string(), size: z.enum(["small", "medium", "large"]).optional() }),
      ({ svg, size }) => ({ type: "sketch", markup: svg, size }),
    ),
    lesson_whiteboard_add_picture: drawing(
      z.object({ name: words }),
      ({ name }) => ({ type: "picture", name }),
      "The pages of this lesson have no such picture.",
    ),
    lesson_whiteboard_mark: drawing(
      z.object({ id: z.string(), style: z.enum(["mark", "circle", "underline"]).optional() }),
      ({ id, style = "mark" }) => ({ type: "annotate", id, style }),
      "Nothing on the board has this id.",
    ),
    lesson_whiteboard_pause: clock((each) => each.pause()),
    lesson_whiteboard_resume: clock((each) => each.play()),
    lesson_whiteboard_get_speed: {
      args: nothing,
      execute: async () => ({ result: { ok: true, speed: lessonPreferences.get("speed") } }),
    },
    lesson_whiteboard_set_speed: {
      args: z.object({ speed: z.number().min(0.5).max(3) }),
      async execute({ speed }) {
        // Goes to the preferences, which hold for all lessons, and not to this lesson's clock. The
        // schema keeps it between 0.5 and 3.
        lessonPreferences.set("speed", speed);
        return { result: { ok: true, speed } };
      },
    },
  };
}
