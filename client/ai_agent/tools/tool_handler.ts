import type { ZodType } from "zod";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import type { AIAgentContextSnapshot } from "../contexts/context_text.ts";
import type { AgentProposal } from "../drafts/agent_card.ts";

/** What a tool may look at beside its arguments. */
export interface AIAgentRuntimeContext {
  /** What the last message was about. */
  snapshot?: AIAgentContextSnapshot;
  loadedSkillNames: Set<string>;
  /** The notes and sources around the last message, as the model got them. */
  contextText: string;
  /** The user has written this address, or allowed it. */
  isKnownUrl(url: string): boolean;
  /** A note or a source has it, too. */
  isNamedUrl(url: string): boolean;
  /** The notes of which the model has been told. */
  toldZibIds(): readonly string[];
  signal: AbortSignal;
}

export interface AIAgentToolOutcome {
  /** For the model. Ids of notes stand in fields that are named for it, such as `document_id`. */
  result: { ok: boolean } & Record<string, unknown>;
  /** For the user, who alone can make it true. */
  proposal?: AgentProposal;
}

/** One tool that the model may call. None of them changes a note: at most it puts up a card with a button. */
export interface AIAgentToolHandler<Args = any> {
  /** What does not fit is answered with the name of the field. */
  args: ZodType<Args>;
  /** Its ids name no notes: they come as the model writes them. */
  hasOtherIds?: boolean;
  execute(args: Args, context: AIAgentRuntimeContext): Promise<AIAgentToolOutcome>;
  /** What of its result comes from notes, pages or sources. Without it nothing does. */
  sourceTexts?(result: any): readonly unknown[];
  /** These texts are none of a stranger: they come from the server itself. */
  hasOwnTexts?: boolean;
  /** One line for the user, about a call that went well. */
  getResultSummary?(result: any): string | undefined;
  /** The note to which that line leads, as the model has it. */
  getShownNote?(result: any): string;
}

export function makeToolErrorResult(error: string): AIAgentToolOutcome {
  return { result: { ok: false, error } };
}

/** Of a list of addresses, the one that is read tells something. So the user's press comes first, as their next message. */
export const askToRead = (url: string): AIAgentToolOutcome => ({
  result: {
    ok: true,
    message:
      "Nothing has been read yet. The user sees a button for this address. They decide, and their choice arrives as their next message.",
  },
  proposal: { kind: "address", url },
});

/** Texts for the model speak of Zibs, those for people of bullets. */
export function toolErrorTextForDisplay(error: unknown): string {
  switch (error) {
    case "Zib not found.":
      return translate("Bullet not found.");
    case "No pending Zib edit found to save.":
      return translate("No pending bullet edit found to save.");
    case "Power-up Zibs cannot be deleted.":
      return translate("Power-up bullets cannot be deleted.");
    case "There are no zibs left to tag in this preview.":
      return translate("There are no bullets left to tag in this preview.");
    default:
      return typeof error === "string" ? error : translate("Unknown error");
  }
}

/** When a note was made and last changed, under the names that results give it. */
export function timestampsOf(
  zib: ZibObject,
  prefix: "document" | "zib" | "matched_zib" | "source",
): Record<string, string | null> {
  return {
    [`${prefix}_created_at_iso`]: isoTime(zib.lastDocCreatedTime()),
    [`${prefix}_last_updated_at_iso`]: isoTime(zib.lastDocUpdatedTime()),
  };
}

const isoTime = (time: number | undefined) => (time ? new Date(time).toISOString() : null);
