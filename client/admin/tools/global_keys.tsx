import { type ReactElement, useState } from "react";
import { isAdmin } from "#client/settings/account/accounts.ts";
import { Switch } from "#client/ui/controls/switch.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { AdminSectionButton, Loaded } from "../cells/admin_sections.tsx";
import { adminPost, useAdminLoadOnOpen } from "../requests.ts";

/** Values that the backend keeps once for everybody. */
const GlobalKey = {
  LiveCallLink: "live_call_link",
  LiveCallActive: "live_call_active",
  LiveCallName: "live_call_name",
} as const;
export type GlobalKey = (typeof GlobalKey)[keyof typeof GlobalKey];

const GlobalKeyDefinitions: Partial<Record<string, "string" | "boolean">> = {
  [GlobalKey.LiveCallLink]: "string",
  [GlobalKey.LiveCallActive]: "boolean",
  [GlobalKey.LiveCallName]: "string",
};

type Value = string | boolean;

interface GlobalKeyRecord {
  value: Value;
  lastUpdatedAt: number;
  lastUpdatedBy: string;
}

export function GlobalKeys(): ReactElement {
  return (
    <>
      {Object.values(GlobalKey).map((key) => (
        <GlobalKeyEditor key={key} name={key} />
      ))}
    </>
  );
}

/** Answers whether the change was sent. */
async function setGlobalKey(key: string, value: Value): Promise<boolean> {
  if (!isAdmin()) {
    toast.error("Unauthorized");
    return false;
  }
  await adminPost("/global_key_value/set", { key, value });
  return true;
}

function GlobalKeyEditor({ name }: { name: string }): ReactElement {
  const stored = useAdminLoadOnOpen(() =>
    adminPost<GlobalKeyRecord | null>("/global_key_value/get_admin", { key: name }),
  );
  return (
    <section aria-label={name} className="flex flex-col items-start gap-2 text-ui">
      <b>{name}</b>
      <Loaded from={stored}>
        {(record) => <ValueEditor key={record?.lastUpdatedAt} name={name} record={record} reload={stored.load} />}
      </Loaded>
    </section>
  );
}

interface ValueEditorProps {
  name: string;
  record: GlobalKeyRecord | null;
  reload(): Promise<void>;
}

function ValueEditor({ name, record, reload }: ValueEditorProps): ReactElement {
  const [value, setValue] = useState(record?.value);
  const type = GlobalKeyDefinitions[name];
  const save = async () => {
    const question = "Heads up! You're updating this value for all users of Kessaro globally. Are you sure?";
    if (value === undefined || !(await confirmUser(question))) return;
    if (!(await setGlobalKey(name, value))) return;
    toast.success("Changed. All clients will re-poll in the next 30 seconds.");
    await reload();
  };
  return (
    <>
      <div className="flex items-center gap-3">
        {type === "string" && (
          <TextField aria-label={name} className="w-96" value={String(value ?? "")} onChange={setValue} />
        )}
        {type === "boolean" && <Switch aria-label={name} checked={value === true} onChange={setValue} />}
        {type === undefined && "Invalid type"}
        <AdminSectionButton text="Save" action={save} disabled={value === record?.value} />
      </div>
      {record && (
        <p className="text-sm zq-clr-content-tertiary">
          Changed: {new Date(record.lastUpdatedAt).toLocaleString()} by {record.lastUpdatedBy}
        </p>
      )}
    </>
  );
}
