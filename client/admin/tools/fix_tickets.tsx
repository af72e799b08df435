import { type ReactElement, useState } from "react";
import { escapeHTML } from "#client/model/rich_text/html.ts";
import { Select } from "#client/ui/controls/select.tsx";
import { TextArea, TextField } from "#client/ui/controls/text_field.tsx";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { webAppBaseUrl } from "#libs/shared/env.ts";
import { AdminSection, AdminSectionButton } from "../cells/admin_sections.tsx";
import { adminPost } from "../requests.ts";
import { supportScripts } from "./support_scripts.ts";

/** Scripts that mend what went wrong at one user. They run only when that user starts them. */
export function FixTickets(): ReactElement {
  const [js, setJs] = useState("");
  const [ticketId, setTicketId] = useState("");
  const [createdId, setCreatedId] = useState("");

  const create = async () => {
    const isSure = await confirmUser("", {
      title: "Store this script as a ticket?",
      overrideDialogMainSection: (
        <>
          <p className="mb-2 text-ui">It can change everything in the application of whoever runs it.</p>
          <pre className="max-h-96 overflow-auto whitespace-pre-wrap break-words rounded-sm border p-2 font-mono text-xs">
            {js}
          </pre>
        </>
      ),
      acceptButtonLabel: "Store",
    });
    if (!isSure) return;
    const { _id } = await adminPost<{ _id: string }>("/admin/create_fix_ticket", { js });
    setCreatedId(_id);
    const address = fixTicketAddress(_id);
    if (!address) return;
    await copyMessage(address, _id);
    toast.success("Copied URL to clipboard", { id: "admin-page-fix-ticket-copied-url" });
  };

  const load = async () => {
    if (!ticketId.trim()) return void toast.error("Please enter a ticket ID");
    try {
      const ticket = await adminPost<{ js: string }>("/admin/get_fix_ticket", { ticketId: ticketId.trim() });
      setJs(ticket.js);
      toast.success("Ticket loaded successfully");
    } catch (error) {
      const isMissing = error instanceof DomainError && error.transportStatusCode === 404;
      toast.error(isMissing ? "Ticket not found" : "Failed to load ticket");
    }
  };

  return (
    <>
      <AdminSection title="Script">
        <Select
          aria-label="Begin with"
          placeholder="Begin with…"
          options={supportScripts.map(({ label, js: value }) => ({ label, value }))}
          value={js}
          onChange={setJs}
        />
        <TextArea
          aria-label="Script"
          rows={14}
          spellCheck={false}
          className="w-full max-w-[720px] font-mono"
          value={js}
          onChange={setJs}
        />
        <AdminSectionButton kind="primary" text="Create ticket" action={create} disabled={!js.trim()} />
        {createdId && <p>Ticket ID: {createdId}</p>}
      </AdminSection>
      <AdminSection title="Load a ticket">
        <div className="flex items-end gap-2">
          <TextField label="Ticket ID" className="w-80" value={ticketId} onChange={setTicketId} />
          <AdminSectionButton text="Load" action={load} />
        </div>
      </AdminSection>
    </>
  );
}

/** Where a user can run the ticket in a browser. Nothing where there is no web application. */
function fixTicketAddress(ticketId: string): string | undefined {
  return webAppBaseUrl ? `${webAppBaseUrl}/support_ticket/${encodeURIComponent(ticketId)}` : undefined;
}

/** For the conversation with the user. */
async function copyMessage(address: string, ticketId: string): Promise<void> {
  const link = `<a href="${escapeHTML(address)}">${escapeHTML(address)}</a>`;
  const lines = [
    "Can you run this please?",
    "",
    `On Web: ${link}`,
    "On Desktop: Go to Settings > Troubleshooting > Run Support Ticket",
    `Ticket ID: ${escapeHTML(ticketId)}`,
  ];
  const forms = { "text/plain": address, "text/html": lines.join("<br></br>") };
  const blobs = Object.entries(forms).map(([type, text]) => [type, new Blob([text], { type })]);
  await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))]);
}
