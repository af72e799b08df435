/*
 * Opens a popup in which a user describes what went wrong in a chat and sends it to support.
 * `reportUnhappyUserFeedback` is the way in: it checks that the chat has a session and then hands
 * the conversation and the known reason to the form. A failed submission leaves the form and its
 * text in place.
 */
import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { AgentConversation } from "../controller/agent_conversation.ts";
import { submitSupportIssueReport } from "../controller/support.ts";

/** A user is not content with a chat. `description`: what is known of it. */
export function reportUnhappyUserFeedback(conversation: AgentConversation, description = ""): void {
  // Checked before the popup opens, so nobody writes a report about a chat that has no session
  // yet.
  if (!conversation.current.sessionId) {
    toast.error(translate("Start a chat before reporting an issue."));
    return;
  }
  setPopupContent(<ReportForm conversation={conversation} description={description} />, {
    title: translate("Report a problem with this chat"),
  });
}

function ReportForm({
  conversation,
  description,
}: {
  conversation: AgentConversation;
  description: string;
}): ReactElement {
  // The description is just the starting value. What the user types changes `text`, and
  // `description` stays as it came.
  const [text, setText] = useState(description);
  const { isLoading, run } = useAsyncAction(async () => {
    try {
      // Both go along: the words as the user left them, and the reason known beforehand. If the
      // user rewrites the whole field, the first reason is still sent.
      await submitSupportIssueReport(conversation, { issueDescription: text, reason: description });
    } catch (error) {
      // Trimmed so that an error with a blank message counts as having none. Such an error, like a
      // thrown value that is no `Error`, gets the general sentence.
      const message = error instanceof Error ? error.message.trim() : "";
      toast.error(message || translate("Failed to prepare support report."));
    }
  });
  return (
    <div className="flex flex-col gap-4">
      <TextArea label={translate("What went wrong?")} rows={5} autoFocus value={text} onChange={setText} />
      <p className="text-sm zq-clr-content-secondary">
        {translate("Support will be able to read this chat. Your notes are not part of it, but for what it quotes.")}
      </p>
      <div className="flex justify-end gap-2">
        <Button onClick={() => void closePopup()}>{translate("Cancel")}</Button>
        <Button kind="primary" disabled={text.trim() === ""} isLoading={isLoading} onClick={() => void run()}>
          {translate("Continue")}
        </Button>
      </div>
    </div>
  );
}
