import { FastSession } from "#client/settings/fast_session.ts";
import { mayAskAi } from "../line/ai_consent.ts";
import { lineAi } from "../line/needs.ts";

const SENT_CHARACTERS = 300;
let lastPaste = 0;

/** Asks AI whether a pasted text is questions with their answers, of which the user could make cards. */
export async function checkIfPastedTextIsFlashcards(text: string, zibId: string): Promise<void> {
  const paste = ++lastPaste;
  // What was found for an earlier paste says nothing about this one.
  FastSession.showQuestionAnswerPairsTooltip.set(false);
  if (!mayAskAi(lineAi(), zibId)) return;
  const answer = await lineAi().runPrompt({
    promptName: "quick_classify_is_question_answer_pairs",
    promptVersion: 1,
    args: { text: text.slice(0, SENT_CHARACTERS) },
    zibId,
  });
  if (answer && paste === lastPaste) FastSession.showQuestionAnswerPairsTooltip.set(answer.output.includes("YES"));
}
