/*
 * Shows the form for writing to support and sends the message with its attachments.
 * `openSupportReport` puts it in a popup and resolves when that closes, while `SupportReportForm`
 * can also be placed elsewhere with a way back. The text consists of a prepared part, made anew
 * each time, and the user's own words, which are kept as a draft until a message has been sent.
 * Debug information is uploaded only on sending.
 */
import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { SignInNotice } from "#client/ui/controls/sign_in_notice.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { useAsync, useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useKeptDraft } from "#client/ui/hooks/use_kept_draft.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { supportSources } from "./needs.ts";
import { wordsWrittenInto } from "./support_message.ts";

export interface Attachment {
  label: string;
  /** Without one it is the report on how the application is, which is only made when the message is sent. */
  url?: string;
  /** It stands in the message itself. */
  isInText?: true;
}

export interface SupportReport {
  kind: "question" | "problem";
  /** What it is about: a lesson, a chat. */
  anchor?: string;
  /** Tells it from others of its kind: what is written about one is not begun in the next. */
  topic?: string;
  description?: string;
  /**
   * All labels are shown to the user, also those of entries that aren't sent separately.
   */
  attachments: readonly Attachment[];
  /** The text with which the user begins. */
  prepare(): Promise<string> | string;
}

/** Shows what goes to support, and sends it when the user wants that. */
export function openSupportReport(report: SupportReport): Promise<{ opened: boolean }> {
  return new Promise((resolve) => {
    // Tells the two ways of closing apart: it is set before `closePopup`, so `onClose` resolves
    // with true after sending and with false when the user just closes the popup.
    let isSent = false;
    const onSent = () => {
      isSent = true;
      void closePopup();
    };
    setPopupContent(<SupportReportForm report={report} onSent={onSent} />, {
      title: translate("Contact support"),
      onClose: () => resolve({ opened: isSent }),
    });
  });
}

interface SupportReportFormProps {
  report: SupportReport;
  onSent(): void;
  onBack?(): void;
}

export function SupportReportForm(props: SupportReportFormProps): ReactElement {
  // Followed reactively, so the form takes the place of the notice as soon as somebody signs in.
  const isOut = useReactive(() => isSignedOut(), [], "isSignedOut");
  // The server takes messages only from people whom it can answer.
  return isOut ? <SignInNotice title={translate("Sign in to write to us")} /> : <MessageForm {...props} />;
}

function MessageForm({ report, onSent, onBack }: SupportReportFormProps): ReactElement {
  const prepared = useAsync(async () => report.prepare(), [report]);
  // Missing parts are skipped: a problem with the topic "abc" and no anchor is kept under
  // "support.problem.abc". Only the user's words are stored, not the prepared text.
  const [words, keepWords] = useKeptDraft(
    ["support", report.kind, report.anchor, report.topic].filter(Boolean).join("."),
  );
  // Undefined until the first change, and from then on the whole text, even when the user has
  // emptied it.
  const [typed, setTyped] = useState<string>();
  const { isLoading, run } = useAsyncAction(async () => {
    try {
      // Entries that stand in the text must go first: they have no address, so `withAddress` would
      // upload debug information for each of them.
      const enclosed = report.attachments.filter(({ isInText }) => !isInText);
      // If one upload fails, the message isn't sent either, and the user can try again with the
      // text still in place.
      const attachments = await Promise.all(enclosed.map(withAddress));
      await callServerApi("/support/send_message", {
        method: "POST",
        data: {
          kind: report.kind,
          anchor: report.anchor,
          text,
          attachments: attachments.filter(({ url }) => url),
        },
        omitRequestBodyFromDebugLog: true,
      });
    } catch (error) {
      console.warn("Nothing was sent to support", error);
      toast.error(translate("Your message could not be sent. Please try again."));
      return;
    }
    toast.success(translate("Your message was sent. The answer comes by email."));
    // Only after success; the return above leaves the draft as it was.
    keepWords("");
    onSent();
  });
  if (prepared === undefined) return <CenteredSpinner />;
  // The action above reads this when the button is pressed, which can't happen while the spinner
  // is shown. Before the first change, focusing the field puts the cursor at the very end, behind
  // the kept words.
  const text = typed ?? prepared + words;
  return (
    <div className="flex flex-col gap-4">
      {report.description && <p className="text-ui zq-clr-content-secondary">{report.description}</p>}
      <TextArea
        label={translate("Message")}
        rows={12}
        autoFocus
        value={text}
        onFocus={({ currentTarget }) => typed === undefined && currentTarget.setSelectionRange(1e9, 1e9)}
        onChange={(next) => {
          setTyped(next);
          // The field holds everything, so the prepared part is cut off before the draft is
          // stored; otherwise old facts would come back beneath the new ones.
          keepWords(wordsWrittenInto(prepared, next));
        }}
      />
      {report.attachments.length > 0 && (
        <p className="text-sm zq-clr-content-secondary">
          {translate("Sent along: {{attachments}}.", {
            attachments: report.attachments.map(({ label }) => label).join(", "),
          })}{" "}
          {report.attachments.some(({ isInText, url }) => url || isInText)
            ? translate("Of your notes, only this is part of it.")
            : translate("Your notes are not part of it.")}
        </p>
      )}
      <div className="flex justify-end gap-2">
        {onBack && <Button onClick={onBack}>{translate("Back")}</Button>}
        <Button kind="primary" isLoading={isLoading} onClick={() => void run()}>
          {translate("Send")}
        </Button>
      </div>
    </div>
  );
}

async function withAddress({ label, url }: Attachment): Promise<Attachment> {
  // May stay undefined when no upload is provided or it gives no address; the caller then leaves
  // the attachment out.
  return { label, url: url ?? (await supportSources().uploadDebugInfo?.()) };
}
