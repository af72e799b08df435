import { openAIChatWithPrompt } from "#client/ai_agent/opening.ts";
import { translate } from "#client/runtime/translate.ts";

/** The tutor explains a passage in the chat beside it. Nothing happens while the tutor is switched off. */
export function explainInChat(
  thingToExplain: string,
  question = translate("Can you explain this more clearly, including motivation and an example if helpful?"),
): void {
  openAIChatWithPrompt({ prompt: question, quote: thingToExplain, submitImmediately: true });
}
