/*
 * Lets a signed-in user fetch a support ticket by its id and run the script in it through the
 * desktop host. The id from the address only fills the field; the request starts when the form is
 * submitted. `TicketForm` then shows either success or the reason for the failure, and the user
 * can submit again.
 */
import { type ReactElement, useState } from "react";
import { z } from "zod";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { ipcRunSupportScript } from "#client/runtime/window/desktop_host.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { SignInNotice } from "#client/ui/controls/sign_in_notice.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { PageHeading } from "#client/ui/display/text.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { surroundingWindow } from "#client/ui/needs.ts";

/**
 * An answer without both strings fails the request, so no script is started from it.
 */
const fixTicket = z.object({ _id: z.string(), js: z.string() });

/** Runs a mend that support has written for the signed-in user. Opening the address alone runs nothing. */
export function RunSupportTicket({ ticketId }: { ticketId: string }): ReactElement {
  const isOut = useReactive(() => isSignedOut(), [], "isSignedOut");
  if (!isOut) return <TicketForm ticketId={ticketId} />;
  // Carries the ticket id along, so that signing in can lead back to the same ticket.
  const redirectTo = surroundingWindow().pathForRouteName("RunSupportTicket", { ticketId });
  return <SignInNotice title={translate("Sign in to run a support ticket")} redirectTo={redirectTo} />;
}

function TicketForm({ ticketId }: { ticketId: string }): ReactElement {
  // Only the first value of the field; the user can type another id over it.
  const [id, setId] = useState(ticketId);
  const [outcome, setOutcome] = useState<{ text: string; hasFailed: boolean }>();
  const { isLoading, run } = useAsyncAction(async () => {
    // Takes away the outcome of an earlier run, which would otherwise stand there while the new
    // one is going on.
    setOutcome(undefined);
    try {
      // Spaces copied along with the id are dropped. An id of nothing but spaces doesn't get this
      // far, because the button is disabled then and a disabled submit button also blocks the
      // Enter key.
      const data = { ticketId: id.trim() };
      const { js } = await callServerApi("/support/get_ticket", { method: "POST", data, schema: fixTicket });
      // Awaited, so success is shown only after the host has answered, and a rejection lands in
      // the same place as a failed request.
      await ipcRunSupportScript(js);
      setOutcome({ text: translate("Done. Please tell support that it has run."), hasFailed: false });
    } catch (error) {
      // The flag also picks the role of the paragraph: screen readers announce an alert at once
      // and a status when they are idle.
      setOutcome({ text: translate("It failed: {{reason}}", { reason: messageOf(error) }), hasFailed: true });
    }
  });
  return (
    <form
      className="mx-auto flex max-w-[480px] flex-col gap-4 px-6 pt-16 text-ui"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void run();
      }}
    >
      <PageHeading>{translate("Run Support Ticket")}</PageHeading>
      <p className="zq-clr-content-secondary">
        {translate("Our support has prepared a repair for your notes. Run it only when they have asked you to.")}
      </p>
      <TextField label={translate("Ticket ID")} value={id} onChange={setId} />
      <Button type="submit" kind="primary" className="self-start" isLoading={isLoading} disabled={!id.trim()}>
        {translate("Run")}
      </Button>
      {outcome && (
        <p role={outcome.hasFailed ? "alert" : "status"} className={outcome.hasFailed ? "text-(--danger)" : ""}>
          {outcome.text}
        </p>
      )}
    </form>
  );
}
