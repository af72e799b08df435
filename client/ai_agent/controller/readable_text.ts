/*
 * Turns an answer into text that reads without the chat: references become note names, citations
 * are dropped, and the tags still left are stripped at the very end.
 */
import { stripRememberAndConceptTags } from "#client/ai_calls/replies/tagged_sections.ts";
import { findSharedNote, sharedName } from "#client/model/zib/shared_text.ts";
import type { AgentConversation } from "./agent_conversation.ts";

const reference = /<zib(?:[-_]pin)?>\s*\$?(\d+)\s*<\/zib(?:[-_]pin)?>/gi;

/** An answer outside the chat: with the names of its notes, and without the numbers of its sources. */
export async function readableText(conversation: AgentConversation, text: string): Promise<string> {
  const marked = conversation.markReferences(text).replace(/\s?<citation>[^<]*<\/citation>/g, "");
  const numbers = new Set([...marked.matchAll(reference)].map(([, number]) => number!));
  const names = new Map<string, string>();
  // Names are gathered before the replacement, as its callback cannot await; a number without a
  // note gets an empty name.
  for (const number of numbers) {
    const note = await findSharedNote(conversation.zibIdOf(number) ?? "");
    names.set(number, note ? sharedName(note).trim() : "");
  }
  return stripRememberAndConceptTags(marked.replace(reference, (_, number) => names.get(number) ?? ""));
}
