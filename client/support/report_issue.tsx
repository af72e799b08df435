/*
 * Gathers what a problem report needs and opens the support form with it. `reportIssue` settles
 * the question of the PDF first, because the answer decides both the attachments and the first
 * line of the text. `ReportIssueButton` wraps this for a single error message.
 */
import type { ReactElement } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { Button, type ButtonKind } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import type { IssueReport } from "#client/ui/needs.ts";
import { confirmSharePdfWithSupport, formatSourcePdfLine } from "./pdf_attachment.ts";
import { supportMessageText } from "./support_message.ts";
import { type Attachment, openSupportReport } from "./support_report.tsx";

/** Asks about the PDF first, then shows what will be sent. */
export async function reportIssue(
  { anchor, description, enclosed = [], pdfZib, prepare }: IssueReport,
  topic = pdfZib?._id,
) {
  // Who is signed out is asked to sign in first.
  const pdf = pdfZib && !isSignedOut() ? await confirmSharePdfWithSupport(pdfZib) : undefined;
  // The first entry has neither an address nor `isInText`, which marks it as the debug information
  // that is made on sending. The PDF is listed only when it was shared.
  const attachments: Attachment[] = [
    { label: translate("Debug info") },
    ...enclosed.map((label) => ({ label, isInText: true as const })),
    ...(pdf?.kind === "shared" ? [{ label: translate("Source PDF"), url: pdf.url }] : []),
  ];
  return openSupportReport({
    kind: "problem",
    anchor,
    topic,
    description,
    attachments,
    // Runs when the form asks for its text. Whatever the user decided about the PDF gives a line
    // above the prepared text, whose end stays last because the user writes there; without a
    // decision the line is dropped.
    prepare: async () => [pdf && formatSourcePdfLine(pdf), await prepare()].filter(Boolean).join("\n"),
  });
}

interface ReportIssueButtonProps {
  errorMessage: string;
  /** The file that the failure is about. */
  pdfZib?: ZibObject;
  kind?: ButtonKind;
  label?: string;
}

export function ReportIssueButton({ errorMessage, kind, label, pdfZib }: ReportIssueButtonProps): ReactElement {
  const { isLoading, run } = useAsyncAction(async () => {
    const facts = [{ question: "Error", answer: errorMessage }];
    // The error message serves as the topic, so drafts about different errors are kept apart. The
    // action lasts until the form is closed.
    await reportIssue({ pdfZib, prepare: () => supportMessageText({ responses: [], facts }) }, errorMessage);
  });
  return (
    <Button kind={kind} isLoading={isLoading} onClick={() => void run()}>
      {label ?? translate("Report Issue")}
    </Button>
  );
}
