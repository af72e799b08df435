/*
 * Turns the name and arguments of a tool call into two phrases, one for while it runs and one for
 * when it is done. The arguments serve only to make a phrase more exact, such as by naming a
 * slide, and whatever does not fit falls back to general words. The transcript picks one of the
 * two by the status of the call and has its own answer for tools that get no label here.
 */
import { translate } from "#client/runtime/translate.ts";
import { parseIfJson } from "#libs/shared/http_request.ts";

/**
 * Both phrases are already translated and are made together, since the label does not know how far
 * the call has come.
 */
interface StatusLabel {
  running: string;
  done: string;
}

/** What a call does, in the words of the user. Nothing for tools whose work nobody would recognise. */
export function getToolCallStatusLabel(toolName: string, argsText?: string): StatusLabel | undefined {
  // Missing and empty arguments are read as an empty object.
  const given = parseIfJson(argsText || "{}");
  // JSON may also be a number, a string or null, on which fields could not be read as below. Those
  // become an empty object. An array passes, but has none of the named fields and so leads to the
  // general words.
  const args = (typeof given === "object" && given !== null ? given : {}) as Record<string, unknown>;
  // Shared by the two tools that move through a lesson. Without a usable number the phrase speaks
  // of the next slide.
  const turnedTo = (slide: number | undefined) =>
    slide === undefined
      ? label(translate("Turning to the next slide"), translate("Turned to the next slide"))
      : label(
          translate("Turning to slide {{slide, number}}", { slide }),
          translate("Turned to slide {{slide, number}}", { slide }),
        );
  switch (toolName) {
    case "lesson_read_slides": {
      // A number is named only for exactly one slide: `[4]` gives "Reading slide 4", while `[4,
      // 5]`, `[]` and `["4"]` give "Reading the slides".
      const slide = Array.isArray(args.slides) && args.slides.length === 1 ? countOf(args.slides[0]) : undefined;
      if (slide === undefined) return label(translate("Reading the slides"), translate("Read the slides"));
      return label(
        translate("Reading slide {{slide, number}}", { slide }),
        translate("Read slide {{slide, number}}", { slide }),
      );
    }
    case "lesson_screenshot":
      return label(translate("Looking at the slide"), translate("Looked at the slide"));
    case "lesson_submit_answer":
      return label(translate("Checking your answer"), translate("Checked your answer"));
    case "lesson_add_quiz_question":
      return label(translate("Writing a practice question"), translate("Wrote a practice question"));
    case "lesson_add_quiz_questions": {
      // A count that is missing or not usable is taken as one. So 3 gives "Writing 3 more
      // questions", and 0 or 2.5 gives "Writing another question".
      const count = countOf(args.count) ?? 1;
      if (count === 1) return label(translate("Writing another question"), translate("Wrote another question"));
      return label(
        translate("Writing {{count, number}} more questions", { count }),
        translate("Wrote {{count, number}} more questions", { count }),
      );
    }
    case "lesson_restart_quiz_with_style":
      return label(translate("Rebuilding the quiz"), translate("Rebuilt the quiz"));
    case "lesson_insert_slide":
      return label(translate("Making an extra slide"), translate("Made an extra slide"));
    case "lesson_reexplain_slide": {
      // This tool calls its argument `slide`, the one below `slide_number`. A wrong name here
      // would raise no error, but the phrase would lose its number.
      const slide = countOf(args.slide);
      if (slide === undefined)
        return label(translate("Going back over the slide"), translate("Went back over the slide"));
      return label(
        translate("Going back over slide {{slide, number}}", { slide }),
        translate("Went back over slide {{slide, number}}", { slide }),
      );
    }
    case "lesson_show_slide_beside": {
      const slide = countOf(args.slide_number);
      if (slide === undefined)
        return label(translate("Opening an earlier slide"), translate("Opened an earlier slide"));
      return label(
        translate("Opening slide {{slide, number}} beside you", { slide }),
        translate("Opened slide {{slide, number}} beside you", { slide }),
      );
    }
    // Skipping reads the same as navigating, because the user sees the same thing happen: another
    // slide.
    case "lesson_navigate":
    case "lesson_skip_slide":
      return turnedTo(countOf(args.slide));
    case "lesson_restart_from_beginning":
      return label(translate("Starting the lesson over"), translate("Started the lesson over"));
    case "lesson_whiteboard_write":
      return label(translate("Writing on the whiteboard"), translate("Wrote on the whiteboard"));
    case "lesson_whiteboard_draw":
      return label(translate("Sketching on the whiteboard"), translate("Sketched on the whiteboard"));
    case "lesson_whiteboard_add_picture":
      return label(translate("Pinning a figure from your PDF"), translate("Pinned a figure from your PDF"));
    case "lesson_whiteboard_view":
      return label(translate("Looking over the board"), translate("Looked over the board"));
    // Tools that look alike to the user share a phrase. The summary line of the transcript drops
    // equal phrases, so a search in both places reads as one step.
    case "search_docs":
    case "search_shared":
      return label(translate("Looking through your notes"), translate("Looked through your notes"));
    case "read_docs":
    case "read_docs_raw":
    case "read_folders_raw":
    case "read_open_documents":
    case "see_text_around_zib":
      return label(translate("Reading your notes"), translate("Read your notes"));
    case "read_pdf":
    case "study_session_file_pdf":
      return label(translate("Reading your PDF"), translate("Read your PDF"));
    case "find_quotes":
      return label(translate("Finding the exact passage"), translate("Found the exact passage"));
    case "read_handwritten_or_visual_pdf":
      return label(translate("Reading your handwriting"), translate("Read your handwriting"));
    case "learning_session_find_slides":
      return label(translate("Finding the right slides"), translate("Found the right slides"));
    case "learning_session_read_lecture":
    case "learning_session_list_lectures":
      return label(translate("Reading the lecture"), translate("Read the lecture"));
    case "make_flashcards_from_text":
    case "make_cards_from_doc":
      return label(translate("Making flashcards"), translate("Made flashcards"));
    case "prepare_practice_exam_from_text":
    case "prepare_practice_exam_from_document":
      return label(translate("Building a practice exam"), translate("Built a practice exam"));
    case "offer_study_activity":
      return label(translate("Getting your study activity ready"), translate("Got your study activity ready"));
    case "show_media":
      // The finished phrase says "Looked for" and not "Found", since the label is made from the
      // arguments and cannot tell whether anything turned up.
      if (args.kind === "pdf_page")
        return label(translate("Finding the page in your PDF"), translate("Looked for the page in your PDF"));
      if (args.kind === "image") return label(translate("Finding a picture"), translate("Looked for a picture"));
      // Other kinds of media get no phrase, just like an unknown tool.
      return undefined;
    case "read_url":
      return label(translate("Reading the webpage"), translate("Read the webpage"));
    // While such a call runs, the transcript says "Working…". Afterwards it shows the step only if
    // the tool's own summary, a failure or a fallback gives it words.
    default:
      return undefined;
  }
}

/**
 * A constant, so it has no value until the module has run to here. The function above may use it
 * because it is called later than that.
 */
const label = (running: string, done: string): StatusLabel => ({ running, done });

/**
 * Lets through whole numbers above zero. The arguments are written by a model, so 0, -1, 2.5 and
 * the string "3" all become `undefined`, and callers then choose words without a number.
 */
const countOf = (value: unknown): number | undefined =>
  typeof value === "number" && Number.isInteger(value) && value > 0 ? value : undefined;
