import { openAIChatWithExplainMoreWidget } from "#client/ai_agent/open_chat.ts";

/** The tutor explains a passage in the chat beside it. Nothing happens while the tutor is switched off. */
export function explainInChat(thingToExplain: string, extraQuestion?: string): void {
  openAIChatWithExplainMoreWidget({ thingToExplain, ...(extraQuestion && { extraQuestion }) });
}
