import type { Call } from "./answers.ts";

const BULLETS_OF_A_PAGE = 25;

/** An outline with a heading for each page of the text: each becomes a section. */
function outlineOf(text: string): string {
  const pages = [...text.matchAll(/^PAGE (\d+):\s+(.*)$/gm)];
  if (pages.length === 0) return outlineOfNotes(text);
  return pages
    .flatMap(([, page, words]) => [
      `# ${words!.split(/[.!?]/)[0]}`,
      `- PAGES ${page}`,
      ...Array.from({ length: BULLETS_OF_A_PAGE }, (_, index) => `- Fact ${index + 1} of page ${page}`),
    ])
    .join("\n");
}

/** Of typed notes, whose lines end with their numbers. The last one is passed over. */
function outlineOfNotes(text: string): string {
  const lines = text.split("\n").map((line) => line.trim().replace(/^- /, ""));
  return ["# What the notes say", ...lines.slice(0, -1).map((line) => `- ${line}`)].join("\n");
}

/** Of a numbered outline, one card for each of its first bullets. */
function cardsOf(input: string): string {
  const flashcards = [...input.matchAll(/^(\d+) (.*)$/gm)].slice(0, 3).map(([, number, text]) => ({
    type: "question_answer",
    question: `What is number ${number}?`,
    answer: text,
    priority: "GOOD",
    citation: number,
  }));
  return JSON.stringify([{ concept: "Cell", flashcards }]);
}

/** What is asked for to learn from a source. */
export const textsForLearning: Record<string, unknown> = {
  detect_language_of_text: "en",
  detect_chapters: '{"kind":"numbered"}',
  extract_chapters: '{"entries":[]}',
  extract_chapters_from_text: '{"entries":[]}',
  extract_key_topics: "1. Osmosis — Water moves through a membrane.\n2. Nucleus — It holds the DNA.",
  generate_markdown_outline_3_cheap: ({ body }: Call) => outlineOf(body.args.text),
  generate_pdf_title: "Cell Biology",
  learn_pdf_describe_contents: "A lecture on cells.",
  learn_pdf_find_section_pages: '{"pages":[]}',
  learn_pdf_generate_flashcards: ({ body }: Call) => cardsOf(body.args.input),
  learn_pdf_infer_class_name_from_text_sample: "Cell Biology",
  learn_pdf_only_include_important_info_for_exam: '{"high":[],"medium":[],"low":[]}',
};
export const decisionsForLearning = { learn_pdf_source_profile: { document_type: { choice: "lecture_notes" } } };
