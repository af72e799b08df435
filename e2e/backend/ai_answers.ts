/*
 * Builds the test backend's answers to AI requests: a table from route to handler, plus fixed
 * replies for prompts, decisions and procedures. A handler takes the name from the path or the
 * body, looks up the default under it and passes that with the call to replyTo, so that a reply
 * set by a test can take its place. A default is either a plain value or a function of the call,
 * for prompts whose text depends on their arguments. When undefined comes back, the handler
 * refuses or, in a bulk run, marks just that entry as failed.
 */
import { type Answers, type Call, textEvents } from "./answers.ts";
import { decisionsForLearning, textsForLearning } from "./learning_answers.ts";
import { quizTexts } from "./quiz_answers.ts";
import { summaryDecisions, summaryTexts } from "./summary_answers.ts";
import type { TestBackend } from "./test_backend.ts";

/** Cards of the kinds that were asked for. */
export function writtenFlashcards({ enableQuestionAnswer, enableCloze }: Record<string, unknown>): string {
  // A kind that was not asked for leaves a falsy entry here, which the flatMap below drops.
  const flashcards = [
    enableQuestionAnswer && { type: "question_answer", question: "What holds the DNA?", answer: "The nucleus" },
    enableCloze && { type: "cloze", sentenceWithOcclusion: "The [[c1::nucleus]] holds the DNA." },
  ];
  // Returning [] for a falsy entry removes it, and a real card gains the fields that both kinds
  // share. With only enableCloze set, one cloze card is left.
  const cards = flashcards.flatMap((card) => (card ? { ...card, priority: "GOOD", citation: 1 } : []));
  // The concept is there even if no kind was asked for; its flashcards are then an empty list.
  return JSON.stringify([{ concept: "Nucleus", flashcards: cards }]);
}

/** What prompts write when a test says nothing else. Each feature adds its own. */
const textsByPrompt: Record<string, unknown> = {
  ...summaryTexts,
  ...textsForLearning,
  ...quizTexts,
  // Gives the input back with one more line, so a test can tell that its own text reached the
  // prompt.
  ai_assistant: ({ body }: Call) => `${body.args.input}\n- Added`,
  answer_descriptor: "DESCRIPTOR Paris",
  audio_transcript_map_bullets_to_pdf_pages: "MATCHING",
  back_of_card_check_card_correctness_bulk: "[]",
  back_of_card_explain_broader_context: "The nucleus holds the DNA.",
  back_of_card_explain_why_true: "The nucleus holds the DNA.",
  back_of_card_near_misses: "<key_concept>Mitochondria</key_concept> have some, too.",
  back_of_card_mnemonic_acronym: "* Many Rats",
  back_of_card_timeline: '[{"when":"1831","text":"The nucleus is described."}]',
  explain_term_origin: "TERM: Nucleus\n_nucle_ **nut**\nA little nut",
  // The arguments themselves carry the enable flags, so the cards follow what the caller switched
  // on.
  generate_flashcards: ({ body }: Call) => writtenFlashcards(body.args),
  // Of lines as "[3] text".
  audio_transcript_to_cleaned_bullets_step_2: ({ body }: Call) =>
    `# Lecture\n${body.args.transcript.replace(/^(\[\d+\]) (.*)$/gm, "- $2 $1")}`,
  complete_flashcard_back: "Paris",
  convert_existing_flashcards_to_kessaro_cards: ({ body }: Call) => writtenFlashcards(body.args),
  convert_handwriting_to_html: "<p>A cell has a membrane.</p>",
  convert_image_to_text: "<CLEAN_TRANSCRIPTION>Cells<br/>Nucleus</CLEAN_TRANSCRIPTION>",
  explain_flashcard_answer: "<MISSING>the membrane</MISSING><NOTE></NOTE>",
  multiple_choice_key_information: '{"quotes":["holds the DNA"]}',
  extract_class_todos: JSON.stringify({
    todos: [
      {
        title: "Midterm exam",
        evidence: "Midterm: October 12, 9:00",
        dueDate: "2027-10-12",
        dueTime: "09:00",
        endTime: "10:30",
        kind: "exam",
        coverage: { startsAfterExam: null, fromDate: null, toDate: null },
      },
    ],
    weeklyClasses: [{ title: "Biology", days: ["mon", "wed"], startTime: "09:00", endTime: "10:15" }],
    weekTopics: [{ week: 1, title: "Cells" }],
    termStartDate: "2027-09-06",
    termEndDate: "2027-12-17",
    termEndDateEvidence: "Last day of classes",
    scheduleKind: "weekly",
    weeklyClassSlides: null,
  }),
  extract_course_identity_from_syllabus: JSON.stringify({
    schoolAsWritten: "Example College",
    school: "Example College",
    schoolConfidence: "high",
    courseName: "Biology",
    courseCode: "BIO 1",
    term: null,
    instructor: null,
    isCourseDocument: true,
    hasLectureSchedule: true,
  }),
  expand_word_to_concept_in_sentence_1: "Cell nucleus",
  // Names both arguments in the answer, so that cells of one table can be told apart: descriptor
  // "Role" and concept "Nucleus" give "Role of Nucleus".
  fill_out_table_cell: ({ body }: Call) => `${body.args.descriptor} of ${body.args.concept}`,
  flashcard_insight_explanation: "It **holds** the DNA.",
  generate_audio_recording_title: "Cells",
  generate_mcq_unified:
    '<quiz><item><question>Where is the DNA?</question><choices><answer correct="true">Nucleus</answer><answer>Wall</answer></choices><explanation>It holds it.</explanation></item></quiz>',
  grade_answer: "<GRADE>RIGHT</GRADE><TEXT>Right.</TEXT>",
  grade_image_occlusion_answer: "<GRADE>RIGHT</GRADE><TEXT>Right.</TEXT>",
  help_me_remember_concept:
    "VISUAL ASSOCIATION: A nut. CATCHY PHRASE: Nucleus needs DNA. ALLITERATION ASSOCIATION: Neat nut. ANALYSIS: – BEST: CATCHY PHRASE",
  latex_completion: "x^2",
  latex_fix_invalid: "x^2",
  // The answer has to have the form of the requested card type. A flashcard_type outside these
  // three gives undefined, which ends as a refusal and not as an empty text.
  quick_cards: ({ body }: Call) =>
    ({
      cloze: "CONCEPT: Nucleus CLOZE: The [[c1::nucleus]] holds the DNA.",
      "concept/definition": "CONCEPT: Nucleus DEFINITION: The core of a cell",
      "question/answer": "CONCEPT: Nucleus QUESTION: What holds the DNA? ANSWER: The nucleus",
    })[body.args.flashcard_type as string],
  quick_classify_is_question_answer_pairs: "NO",
  // Lower case comes first, because the pattern knows only lower-case articles: "The Nucleus"
  // becomes "the nucleus" and then "nucleus". Only one article at the start is taken off.
  standardize_concept_name: ({ body }: Call) => body.args.concept.toLowerCase().replace(/^(an?|the) /, ""),
  tab_replace_flashcard: "QUESTION: Where is the DNA? ANSWER: In the nucleus",
  tab_replace_flashcard_cdf: "CONCEPT: Nucleus KIND: descriptor QUESTION: Role ANSWER: Holds the DNA",
};

/**
 * Default answers by decision name, with one entry for each question of the decision: a choice, or
 * a number under noul. In an object literal the later key wins, so an entry below the two spreads
 * would replace one of the same name from them.
 */
const answersByDecision: Record<string, unknown> = {
  amboss_definition_matches_context: { matchesContext: { noul: 0.9 } },
  ...summaryDecisions,
  ...decisionsForLearning,
  ask_ai_command_route: { route: { choice: "edit" } },
  compare_queue_answer: {
    assessment: { choice: "COMPLETE" },
    core: { choice: "present" },
    details: { choice: "none" },
  },
  note_kind: { kind: { choice: "study_notes", probabilities: { study_notes: 0.8, unclear: 0.2 } } },
  queue_answer_or_question: {
    assessment: { choice: "COMPLETE" },
    core: { choice: "present" },
    details: { choice: "none" },
    asking_question: { noul: 0 },
    gave_up: { noul: 0 },
    wants_hint: { noul: 0 },
  },
  queue_back_of_card_speech: { intent: { choice: "next" } },
};

/**
 * Default results of procedures, sent as the whole response body without a wrapper. A name that is
 * not here needs a reply from the test, or the call is refused.
 */
const resultsByProcedure: Record<string, unknown> = {
  getImageFromText: { url: "", allResults: [], selectionDeclined: true },
  getYoutubeTranscript: { transcript: [{ start: 0, end: 4, text: "A cell has a membrane." }] },
};

/**
 * The backend is kept by the handlers and asked anew at each request, so a reply that a test sets
 * later still counts. The keys are route patterns, and ":name" arrives as call.params.name.
 */
export function aiAnswers(backend: TestBackend): Answers {
  // Single prompts and bulk runs both get their text here, so one reply set by a test serves a
  // prompt whichever way it is sent.
  const textOf = (name: string, call: Call) => backend.replyTo(name, call, textsByPrompt[name]) as string | undefined;
  return {
    "/ai/prompts/:name"(call) {
      const text = textOf(call.params.name, call);
      // Compares with undefined and not for truth, because an empty text is a valid answer. The
      // text goes out as events, the way a streamed answer arrives.
      return text === undefined ? { refuse: "invalid-params" } : { events: textEvents(text) };
    },
    "/ai/decisions/:name"(call) {
      const answers = backend.replyTo(call.params.name, call, answersByDecision[call.params.name]);
      // Decisions come in one piece, not as events, with the answers wrapped under "answers".
      return answers === undefined ? { refuse: "invalid-params" } : { body: { answers } };
    },
    "/ai/bulk_run"(call) {
      // Goes through the calls in order and gives each its own result under the id it came with,
      // so the caller can match results to calls.
      const results = call.body.calls.map(({ id, promptName, args }: Record<string, any>) => {
        // The body is replaced by one that holds just this entry's args. Reply functions read
        // body.args, so they work here as they do for a single prompt.
        const response = textOf(promptName, { ...call, body: { args } });
        if (response !== undefined) return { id, response, usage: { model: "stand-in" }, costInMillicents: 1 };
        // A failed entry is reported inside the results while the request itself succeeds, so its
        // neighbours keep their answers.
        return { id, error: { type: "invalid-params", error: promptName } };
      });
      return { body: { results } };
    },
    "/ai/clear_disabled_ai_features_cache": () => ({ body: {} }),
    "/rpc_call/run"(call) {
      const result = backend.replyTo(call.body.name, call, resultsByProcedure[call.body.name]);
      if (result === undefined) return { refuse: "VALIDATION_ERROR" };
      // A result with a jobId goes out as 202: the work is only accepted, and the caller has to
      // wait for that job. Without one, the status is 200 and the body is the final result.
      return { body: result, status: (result as { jobId?: string }).jobId ? 202 : 200 };
    },
  };
}
