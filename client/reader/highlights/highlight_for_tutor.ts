import type { ZibObject } from "#client/model/zib/zib_object.ts";
import {
  registerAIAgentContextProvider,
  unregisterAIAgentContextProvider,
} from "#client/ui/registries/agent_contexts.ts";
import type { PdfHighlightContent } from "./pdf_highlight.ts";

/** More than the page on which it stands. */
const PRIORITY = 50;

/** Who asks the tutor while the bar of a highlight is open means that highlight. Answers a function for when it closes. */
export function showHighlightToTutor(source: ZibObject, highlightId: string, content: PdfHighlightContent): () => void {
  const { text, textBefore = "", textAfter = "" } = content;
  if (!text) return () => {};
  const id = `source_highlight.${highlightId}`;
  const sentence = `${textBefore}${text}${textAfter}`;
  const around = sentence === text ? "" : `\nIT STANDS IN:\n${sentence}`;
  const context = { type: "source_highlight", text: `OPEN HIGHLIGHT:\n${text}${around}`, documentId: source._id };
  registerAIAgentContextProvider(id, () => context, PRIORITY);
  return () => unregisterAIAgentContextProvider(id);
}
