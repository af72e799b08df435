/*
 * Reduces a snapshot of contexts to a single kind by asking for context types in a fixed order.
 * The first match wins, wherever it stands in the snapshot, so moving a check changes the result
 * for mixed contexts.
 */
import type { AIAgentContextSnapshot } from "./context_text.ts";

export type AIAgentContextKind =
  | "flashcard"
  | "practice_exam_question"
  | "learn_summary"
  | "folder"
  | "handwritten_document"
  | "pdf"
  | "text_document";

/** What the user is at, from the most particular to the most general. */
export function classifyAIAgentContextKind(snapshot: AIAgentContextSnapshot | undefined): AIAgentContextKind | null {
  // The primary context may be null, hence the optional access below. Without a snapshot the list
  // is empty and the result is null.
  const contexts = snapshot ? [snapshot.primary_context, ...snapshot.additional_contexts] : [];
  const has = (type: string, isOfKind = (_: { isFolder?: boolean; isHandwritten?: boolean }) => true) =>
    contexts.some((context) => context?.type === type && isOfKind(context));
  if (has("card")) return "flashcard";
  if (has("practice_exam_question")) return "practice_exam_question";
  if (has("learn_summary")) return "learn_summary";
  if (has("visible_zibs", ({ isFolder }) => isFolder === true)) return "folder";
  if (has("visible_pages", ({ isHandwritten }) => isHandwritten === true)) return "handwritten_document";
  // Visible pages get here only if none of them is handwritten, so this check has to stay behind
  // that one.
  if (has("visible_pages") || has("learning_source_file") || has("source_highlight")) return "pdf";
  return has("visible_zibs") || has("zib") || has("selected_zibs") ? "text_document" : null;
}
