import { mayAskAi } from "../line/ai_consent.ts";
import { lineAi, pastedQuestions } from "../line/needs.ts";
import type { CopiedLine } from "./copied_lines.ts";

const SENT_CHARACTERS = 300;
let lastPaste = 0;

interface Paste {
  text: string;
  lines: readonly CopiedLine[];
  /** Below which they come. */
  parentId: string;
}

/** Asks AI whether a pasted text is questions with their answers, and offers to make cards of them. */
export async function checkIfPastedTextIsFlashcards({ text, lines, parentId }: Paste): Promise<void> {
  const paste = ++lastPaste;
  const areCards = lines.some(({ value }) => value?.length);
  if (areCards || !mayAskAi(lineAi(), parentId)) return;
  const answer = await lineAi().runPrompt({
    promptName: "quick_classify_is_question_answer_pairs",
    promptVersion: 1,
    args: { text: text.slice(0, SENT_CHARACTERS) },
    zibId: parentId,
  });
  // What is found for an earlier paste comes too late.
  if (answer?.output.includes("YES") && paste === lastPaste) pastedQuestions().offerCards(lines, parentId);
}
