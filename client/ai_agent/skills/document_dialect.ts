/**
 * How the model writes lines: `draft_lines.ts` reads just this. Its examples are those of people who learn, since most drafts are for
 * them.
 */
export const DOCUMENT_DIALECT = `Documents are written in Kessaro-flavored Markdown, which is parsed into a nested outline. Markdown bullets and their indentation give the parent-child structure: each bullet is one line of the outline. Standard headings, emphasis, links, inline code, fenced code blocks and LaTeX are supported.

References: a native reference to an existing Zib is written [[label]](/doc/ZIB_ID), where ZIB_ID is the exact id that a Kessaro tool returned. A standard Markdown link [label](address) stays an inline link and is not a native reference.

Flashcards are lines with a delimiter between their two sides:
- forward: question >> answer
- backward: answer << question
- bidirectional: term <> definition
- concept: term :: definition
- descriptor: attribute ;; value
- cloze: text with {{hidden answer}}, or with {{c1::hidden answer::optional hint}} (cloze number, hidden answer, optional hint)
- multi-line: question ===, with the answer lines as indented child bullets
- numbered multi-line: question >>1., with the answer lines as indented child bullets
- multiple choice: question >>A), with the answer choices as indented child bullets, the correct answer first

Examples:
- What does a cell need to divide? ===
  - energy
  - copied DNA
- Where is ATP made? >>A)
  - in the mitochondria
  - in the nucleus

Use :: only for concept cards. It does not turn child bullets into the answer.`;
