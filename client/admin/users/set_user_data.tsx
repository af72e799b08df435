/*
 * Lets staff pick one of the permitted settings, type a value and send both for a given user. The
 * form owns key and value and passes them down to the fields, which only report changes back. Its
 * button asks for confirmation, posts the pair and shows the answer in a toast.
 */
import { type ReactElement, useState } from "react";
import { Select } from "#client/ui/controls/select.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { AdminSectionButton } from "../cells/admin_sections.tsx";
import { adminPost } from "../requests.ts";
import { adminSettableUserDataKeys } from "./settable_keys.ts";

const options = adminSettableUserDataKeys.map((key) => ({ value: key, label: key }));

interface SettingFieldsProps {
  settingKey: string;
  value: string;
  onChangeKey(key: string): void;
  onChangeValue(value: string): void;
}

/** Which setting, and what it is to be. The backend gets the value as text. */
export function SettingFields({ settingKey, value, onChangeKey, onChangeValue }: SettingFieldsProps): ReactElement {
  return (
    <>
      <Select aria-label="Setting" options={options} value={settingKey} onChange={onChangeKey} />
      <TextField aria-label="Value" placeholder="Value" value={value} onChange={onChangeValue} className="w-60" />
    </>
  );
}

export function SetSyncedUserDataForm({ targetUserId }: { targetUserId: string }): ReactElement {
  // The `!` relies on the list of keys having at least one entry; the first is chosen at the
  // start.
  const [key, setKey] = useState(adminSettableUserDataKeys[0]!);
  const [value, setValue] = useState("");
  const set = async () => {
    // Declining ends here, before anything is posted.
    if (!(await confirmUser(`Set ${key} to "${value}" for this user?`, { hint: targetUserId }))) return;
    toast.info(String(await adminPost("/admin/set_synced_user_data", { targetUserId, key, value })));
  };
  return (
    <div className="flex flex-wrap items-center gap-2">
      <SettingFields settingKey={key} value={value} onChangeKey={setKey} onChangeValue={setValue} />
      <AdminSectionButton text="Set Key-Value Pair" action={set} />
    </div>
  );
}
