import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { makeTabCompletionErrorHandlers } from "#client/ai_calls/calls/tab_completion_errors.ts";
import { richTextOfReply } from "#client/ai_calls/replies/reply_rich_text.ts";
import { parseKeyedFields } from "#client/ai_calls/replies/tagged_sections.ts";
import { openLines } from "#client/model/lines/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { textsAbove } from "./complete_back.ts";

const promptName = "tab_replace_flashcard";

/** Makes a question and its answer of what a line says. Whoever has written on meanwhile keeps that. */
export async function makeCardOfLine(zib: ZibObject): Promise<void> {
  const text = zib.getKeyAsString().trim();
  const languageSpec = Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage());
  const reply = await runAIPromptCallAsync({
    promptName,
    promptVersion: 1,
    args: { text, context: (await textsAbove(zib)).join(" > "), languageSpec },
    aiArea: "TabCompletion",
    about: [zib],
    errorHandlers: makeTabCompletionErrorHandlers(promptName, () => true),
  }).catch(() => undefined);
  if (!reply) return;
  const { ANSWER, QUESTION } = parseKeyedFields(reply.output, ["QUESTION", "ANSWER"]);
  if (!ANSWER || !QUESTION) {
    toast.info(translate("AI could not make a flashcard of this line."));
    return;
  }
  const present = zib.refind({ reactive: false });
  if (present?.getKeyAsString().trim() !== text || present.value?.length) return;
  await openLines().rewrite(zib, () => ({ key: richTextOfReply(QUESTION), value: richTextOfReply(ANSWER) }));
}
