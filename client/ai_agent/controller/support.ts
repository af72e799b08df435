/*
 * Lets a user hand a chat to support, and explains to support why a shared chat would not open. A
 * report first gets the server to grant access, then uploads a JSON trace of the conversation, and
 * finally opens a message to support holding both links. Failed sharing ends the report with an
 * error, whereas a failed upload only puts a short text where the link would be. Event contents
 * pass through one filter that takes out what the model was given or read from notes. A separate
 * notice asks trial users for consent and remembers a yes in a synced setting.
 */
import { translate } from "#client/runtime/translate.ts";
import { ExperimentKeys } from "#client/settings/experiments/experiment_keys.ts";
import { isInExperiment } from "#client/settings/experiments/experiments.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { callServerApi, joinServerUrl } from "#client/storage/backend/backend_request.ts";
import { UploadRoute, uploadFile } from "#client/storage/backend/file_uploads.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { AppVersion } from "#libs/shared/app_version.ts";
import { agentWindow } from "../needs.ts";
import { sourceTextsOf } from "../tools/tool_registry.ts";
import type { AgentConversation } from "./agent_conversation.ts";
import { summarizeCompactionTrace } from "./compaction_trace.ts";
import type { AIAgentEvent } from "./events.ts";

const SUPPORT_VIEW_PATH = "/ai_agent_support_access/";

const hasAcceptedReview = createSetting<boolean>({
  key: "hasAcceptedAIAgentSupportReviewNotice",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

/** Answers whether the user goes on. Those who get the chat as a trial are told once who may read it. */
export async function confirmSupportReviewNoticeIfNeeded(): Promise<boolean> {
  const isTrial = isInExperiment(ExperimentKeys.March2026AITutorChatV2ForNewUsers);
  // Users outside the trial, and those who have accepted before, go on without a question.
  if (!isTrial || hasAcceptedReview.getNonReactive()) return true;
  const isAccepted = await confirmUser(translate("All notes, PDFs, etc in Kessaro are completely private."), {
    hint: translate(
      "The AI Tutor feature is in beta and chats might be anonymously reviewed by the Kessaro team for quality assurance.",
    ),
    acceptButtonLabel: translate("Continue"),
  });
  // Only a yes is stored, so somebody who declines is asked again the next time.
  if (isAccepted) await hasAcceptedReview.set(true, NOT_FOR_UNDO);
  return isAccepted;
}

/** From now on support can read the chat. Answers where. */
async function shareCurrentSessionWithSupport(conversation: AgentConversation): Promise<string> {
  const { sessionId } = conversation.current;
  if (!sessionId) throw new Error(translate("Start a chat before reporting an issue."));
  // A failed request is logged and becomes undefined, so the check below handles it together with
  // a refusal.
  const reply = await callServerApi("/ai_agent/share_support_access", { method: "POST", data: { sessionId } }).catch(
    (error) => void console.warn("A chat could not be shared with support", error),
  );
  // The reply must confirm access for this very session. Until then the chat is not marked as
  // shared and no link is given out.
  if (reply?.allowAdminSupportAccess !== true || reply.sessionId !== sessionId) {
    throw new Error(translate("Failed to share this chat with support."));
  }
  conversation.change({ isSharedWithSupport: true });
  return joinServerUrl(SUPPORT_VIEW_PATH + encodeURIComponent(sessionId));
}

/** What the chat holds and how its connections broke off, as a file. A report goes on without it. */
async function uploadSupportTraceFile(conversation: AgentConversation): Promise<string> {
  const { sessionId, events, errorText, errorType, isStreaming } = conversation.current;
  const exportedAtMs = Date.now();
  const trace = {
    ...{ exportedAtMs, sessionId: sessionId ?? null, ...conversation.withRequestState({}) },
    ...{ errorText, errorType, isStreaming, streamTransportFailures: conversation.transportFailures },
    ...{ compaction: summarizeCompactionTrace(events), timelineItems: events.map(withoutNotes) },
  };
  const file = new Blob([JSON.stringify(trace, null, 2)], { type: "application/json" });
  // A missing or blank session id gives "no-session" in the name, and the export time keeps later
  // traces of one chat apart.
  const names = {
    fileName: `ai-agent-trace-${sessionId?.trim() || "no-session"}-${exportedAtMs}.json`,
    knowledgeBaseId: currentKnowledgeBaseId(),
  };
  try {
    return await uploadFile(UploadRoute.Upload, file, names);
  } catch (error) {
    console.warn("The trace of a chat could not be uploaded", error);
    // This text lands in the report in place of the link, so the user can still send it.
    return translate("Unable to upload");
  }
}

/** The model got the open documents with each message, and what it has read since. The user was told that these are no part of a report. */
export function withoutNotes(event: AIAgentEvent): Partial<AIAgentEvent> {
  // JSON.stringify leaves out fields that are undefined, so the uploaded trace has no modelText at
  // all. The copy leaves the conversation's own event unchanged.
  if (event.type === "user") return { ...event, modelText: undefined };
  // A result goes only if source texts are found in it. Others stay, such as a failed open_doc
  // with "Document not found.", and so do the name and arguments of the call.
  const hasRead = event.type === "tool" && sourceTextsOf(event.toolName, event.modelResult).length > 0;
  return hasRead ? { ...event, modelResult: undefined } : event;
}

interface IssueReport {
  issueDescription: string;
  /** What the tutor has said about it. */
  reason?: string;
}

/** Shares the chat, and opens a message that says where it is. The user reads it before it goes. */
export async function submitSupportIssueReport(conversation: AgentConversation, report: IssueReport): Promise<void> {
  // Sharing comes first because it throws when there is no session or access is not confirmed;
  // then nothing is uploaded and no message opens.
  const link = await shareCurrentSessionWithSupport(conversation);
  const trace = await uploadSupportTraceFile(conversation);
  const { sessionId } = conversation.current;
  await agentWindow().messageSupport(issueReportText({ ...report, link, trace, sessionId }), sessionId ?? "");
}

export function issueReportText({
  issueDescription,
  reason = "",
  link,
  trace,
  sessionId = "Not started",
}: IssueReport & { link: string; trace: string; sessionId?: string }): string {
  // The empty string that ends a section becomes a blank line in the join. A reason of only spaces
  // drops its heading too, and "Not started" appears only when sessionId is undefined.
  return [
    ...["--- Shared Chat ---", `Support access link: ${link}`, ""],
    ...(reason.trim() ? ["--- Responses ---", `Escalation reason: ${reason.trim()}`, ""] : []),
    ...["--- Debug Info ---", `Version: ${AppVersion}`, `Session ID: ${sessionId}`, `Agent Trace Export: ${trace}`, ""],
    ...["Description of the issue:", issueDescription.trim()],
  ].join("\n");
}

interface SupportAccessFailure {
  status?: number;
  statusText?: string;
  serverError?: string | null;
  responseText?: string;
}

const LONGEST_RESPONSE = 400;

/** Somebody from support could not open a chat. */
export function makeSupportAccessError({ status, statusText, serverError, responseText }: SupportAccessFailure) {
  // The closing full stop is taken off so that the code can follow the words: 404 gives "This
  // shared chat is unavailable (404)", and the join puts the stop back.
  const base = textOfStatus(status).replace(/[.\s]+$/, "");
  // With 403 and "Forbidden" this is " (403 Forbidden)"; an absent status text leaves the number
  // alone, and an absent status leaves nothing.
  const code = status === undefined ? "" : ` (${[status, statusText].filter(Boolean).join(" ")})`;
  const response = responseText?.trim() ?? "";
  const cut = response.length > LONGEST_RESPONSE ? `${response.slice(0, LONGEST_RESPONSE)}...(truncated)` : response;
  // The server's own error goes before the raw response, and a blank one counts as none. Only the
  // response is cut: 450 letters become 400 and the mark.
  const detail = serverError?.trim() || cut;
  const details = detail ? [`${translate("Server response")}: ${detail}`] : [];
  const message = [base + code, ...details, translate("See browser console for full details.")].join(". ");
  // The error also carries the values as they came, with the response uncut, for a caller that
  // needs more than the message.
  return Object.assign(new Error(message), {
    supportAccessStatus: status,
    supportAccessStatusText: statusText,
    supportAccessServerError: serverError ?? null,
    supportAccessResponseText: responseText,
  });
}

/**
 * The default also serves a failure that has no status.
 */
function textOfStatus(status: number | undefined): string {
  switch (status) {
    case 401:
      return translate("You must be signed in with a support/admin account to view this shared chat.");
    case 403:
      return translate("You do not have access to view this shared chat.");
    case 404:
      return translate("This shared chat is unavailable.");
    default:
      return translate("Failed to open shared support chat.");
  }
}
