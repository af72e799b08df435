/*
 * Lets staff pick the id of an email and copy it to the clipboard. EmailIdPicker loads the ids on
 * opening and keeps its own choice for the select, while it reports each choice to Emails, which
 * holds the id to copy.
 */
import { type ReactElement, useState } from "react";
import { Select } from "#client/ui/controls/select.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { AdminSection, AdminSectionButton, Loaded } from "../cells/admin_sections.tsx";
import { adminPost, textsOf, useAdminLoadOnOpen } from "../requests.ts";

/** The letters that the backend can send, by their ids. */
export function Emails(): ReactElement {
  const [emailId, setEmailId] = useState("");
  const copy = async () => {
    // Awaited first, so that the message appears only after the write has succeeded.
    await navigator.clipboard.writeText(emailId);
    toast.info("Copied to clipboard");
  };
  return (
    <AdminSection title="Email ids">
      <div className="flex gap-2">
        <EmailIdPicker onSelect={setEmailId} />
        <AdminSectionButton text="Copy id" action={copy} disabled={!emailId} />
      </div>
    </AdminSection>
  );
}

function EmailIdPicker({ onSelect }: { onSelect(emailId: string): void }): ReactElement {
  const [chosen, setChosen] = useState("");
  const loading = useAdminLoadOnOpen(async () =>
    textsOf((await adminPost<{ emailIds?: string[] }>("/admin/get_email_ids"))?.emailIds),
  );
  // Loaded is used here just to show the failure; its child draws nothing.
  if (loading.state === "failed") return <Loaded from={loading}>{() => null}</Loaded>;
  const choose = (emailId: string) => {
    // The entry with the empty value is ignored, so both states keep the last id and stay equal.
    if (!emailId) return;
    setChosen(emailId);
    onSelect(emailId);
  };
  const options = loading.data?.length
    ? [{ value: "", label: "No Selection" }, ...loading.data.map((id) => ({ value: id, label: id }))]
    : [{ value: "", label: "Fetching Email IDs..." }];
  return <Select aria-label="Email id" options={options} value={chosen} onChange={choose} />;
}
