/*
 * Prepared answers for the prompts and decisions behind a summary, by name. A value is the answer
 * itself or a function that makes it from the call. The entries fit together: headers, concepts
 * and the sentence to highlight must match the text of the summary, or the application finds
 * nothing to attach them to.
 */
import type { Call } from "./answers.ts";

/** What is written about a section of a source while somebody reads its summary. */
export const summaryTexts: Record<string, unknown> = {
  learn_page_create_summary_to_read_from_outline_v2: ({ body }: Call) =>
    [
      "# What the pump does",
      "The **sodium-potassium pump** takes one molecule of ATP for each cycle:",
      "",
      "- three $Na^+$ leave the cell",
      "- two $K^+$ come in",
      "",
      `As more charge leaves than enters, the inside becomes a little more negative. ${body.modelType === "default" ? "This is the long form." : ""}`,
      "<check_understanding/>",
      "# Borrowed energy",
      "The sodium that flows back does work.",
      "Such secondary active transport uses no ATP itself.",
      "<check_understanding/>",
    ].join("\n"),
  ai_chat_summarize_title: "Cells",
  // Takes the rest of the line after the first "[1] " of the text that was sent. "[1] The pump
  // takes one ATP." becomes "- The pump takes one ATP. [1]", which shows that the text of the PDF
  // arrived.
  generate_full_pdf_summary_outline: ({ body }: Call) =>
    `# About this source [1]\n- ${/\[1\] (.*)/.exec(body.args.text)?.[1]} [1]\n# How it ends [2]\n- All is said [2, 3]`,
  learn_page_extract_key_concepts_from_outline: "CONCEPT: Sodium-potassium pump\nCONCEPT: Secondary active transport",
  learn_page_map_outline_concepts_to_notes_concepts: "MAP\tSodium-potassium pump\tPump",
  learn_page_summary_get_pages_for_sections: "HEADER What the pump does PAGES 1\nHEADER Borrowed energy PAGES 2",
  // Gives back the topics it was asked about, so none is left out.
  learn_page_identify_prose_headers_to_focus_on: ({ body }: Call) => body.args.topics,
  learn_page_pick_sentence_to_highlight_after_wrong_answer:
    "<SENTENCE>As more charge leaves than enters, the inside becomes a little more negative.</SENTENCE>",
  pdf_paragraph_to_question_answer: [
    "CONTEXT: Ions QUESTION: How many ions does the pump move in one cycle? ANSWER: 3 sodium out, 2 potassium in",
    "CONTEXT: Charge QUESTION: Why does the pump make the inside more negative? ANSWER: One positive charge more leaves than enters",
    "CONTEXT: Glucose QUESTION: The pump stops. What happens to the uptake of glucose? ANSWER: It stops too, a little later",
  ].join("\n"),
};

/**
 * Covers a part with one page. A test with two pages sets its own reply with useful_1.
 */
export const summaryDecisions: Record<string, unknown> = {
  learn_summary_useful_screenshots: { useful_0: { noul: 0.9 }, same_figure_0: { noul: 0.1 } },
};
