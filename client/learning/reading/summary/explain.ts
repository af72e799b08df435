import { withQuote } from "#client/ai_agent/controller/quotes.ts";
import { openAIChatWithExplainMoreWidget } from "#client/ai_agent/open_chat.ts";
import { translate } from "#client/runtime/translate.ts";
import { Env } from "#libs/shared/env.ts";
import { summaryWindow } from "../../needs.ts";
import { tutorBesideSummary } from "./summary_states.ts";

/** The tutor explains a passage, in the chat where none stands beside the summary. Nothing happens while the tutor is switched off. */
export function explainInChat(thingToExplain: string, extraQuestion?: string): void {
  const tutor = Env.mobile.mode.isPhone ? undefined : tutorBesideSummary.getNonReactive();
  if (!tutor) {
    if (!Env.mobile.mode.isPhone) summaryWindow().widenForExplanation();
    openAIChatWithExplainMoreWidget({ thingToExplain, ...(extraQuestion && { extraQuestion }) });
    return;
  }
  const asked = withQuote(thingToExplain, extraQuestion ?? translate("Explain more"));
  void tutor.askHidden(asked, asked);
}
