import { type ReactElement, useState } from "react";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { AdminSection, AdminSectionButton } from "../cells/admin_sections.tsx";
import { adminPost } from "../requests.ts";
import { readEmailList } from "./email_list.ts";
import { SettingFields } from "./set_user_data.tsx";
import { adminSettableUserDataKeys } from "./settable_keys.ts";

/** Sets one setting for everybody whose address is in a list. */
export function BulkSettings(): ReactElement {
  const [emails, setEmails] = useState("");
  const [key, setKey] = useState(adminSettableUserDataKeys[0]!);
  const [value, setValue] = useState("");
  const update = async () => {
    const { valid, invalid } = readEmailList(emails);
    if (!(await confirmUser(`Update ${valid.length} emails?`))) return;
    await adminPost("/admin/batch_set_key_value_store", { emailList: valid, key, value });
    toast.success("Updated");
    if (invalid.length > 0) toast.warning(`${invalid.length} invalid emails`);
    setEmails(invalid.join("\n"));
  };
  return (
    <AdminSection>
      <TextArea label="Emails" title="Emails" rows={8} className="w-96" value={emails} onChange={setEmails} />
      <div className="flex flex-col gap-1.5">
        <span className="font-medium">Info</span>
        <div className="flex gap-2">
          <SettingFields settingKey={key} value={value} onChangeKey={setKey} onChangeValue={setValue} />
        </div>
      </div>
      <AdminSectionButton kind="danger" text="Batch Update Emails" action={update} />
    </AdminSection>
  );
}
