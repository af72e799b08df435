/*
 * Shows the settings for assistants that reach the notes by way of a local server. The main
 * process holds the settings; this component keeps only a copy of its latest answer. Each switch
 * sends a change and replaces the copy with what comes back. Address and token are shown in
 * read-only fields while the access is on.
 */
import { type ReactElement, useEffect, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import {
  ipcGetKessaroMcpSettings,
  ipcSetKessaroMcpAccessMode,
  ipcSetKessaroMcpEnabled,
} from "#client/runtime/window/desktop_host.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { SettingGroup, SettingRow } from "#client/ui/controls/setting_row.tsx";
import { Switch } from "#client/ui/controls/switch.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { CopyReferenceIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { KessaroMcpSettings } from "#libs/shared/ipc_channels.ts";

/** Whether assistants on this computer may use the notes, and what they need to reach them. */
export function AssistantSettings(): ReactElement | null {
  const [settings, setSettings] = useState<KessaroMcpSettings>();
  // Runs once, when the component appears. The void matters: an effect may return only a cleanup
  // function, not a promise.
  useEffect(() => void ipcGetKessaroMcpSettings().then(setSettings), []);
  // Until the first answer there is nothing true to show, and a switch drawn as off could be
  // wrong.
  if (!settings) return null;
  const { enabled, accessMode, url, accessToken, error } = settings;
  // Takes the promise of a change already under way. The switches draw what is in settings, so
  // they move only when the answer is there. After a failure the settings are fetched anew, and
  // the switch shows what really holds.
  const change = (changed: Promise<KessaroMcpSettings>) =>
    // A port that another program has: the settings then tell.
    changed.catch(ipcGetKessaroMcpSettings).then(setSettings);
  return (
    <div className="flex flex-col gap-4">
      <SettingGroup>
        <SettingRow
          title={translate("Let AI assistants use your notes")}
          hint={translate(
            "Only programs on this computer that have the access token. Your notes go where they send them.",
          )}
          control={(titleId) => (
            <Switch
              checked={enabled}
              onChange={(isOn) => void change(ipcSetKessaroMcpEnabled(isOn))}
              aria-labelledby={titleId}
            />
          )}
        />
        {enabled && (
          <SettingRow
            title={translate("They may also write")}
            hint={translate("Add notes and change lines. You can undo what they do.")}
            control={(titleId) => (
              <Switch
                checked={accessMode === "read-write"}
                onChange={(isOn) => void change(ipcSetKessaroMcpAccessMode(isOn ? "read-write" : "read-only"))}
                aria-labelledby={titleId}
              />
            )}
          />
        )}
      </SettingGroup>
      {error && !settings.running && (
        <p role="alert" className="text-ui zq-clr-content-danger">
          {translate("The server could not start: {{error}}", { error })}
        </p>
      )}
      {enabled && (
        <>
          <CopiedField label={translate("Address of the MCP server")} value={url} />
          <CopiedField
            label={translate("Access token")}
            value={accessToken}
            hint={translate("Enter both in the assistant's settings, the token as a bearer token.")}
            isSecret
          />
        </>
      )}
    </div>
  );
}

interface CopiedFieldProps {
  label: string;
  value: string;
  hint?: string;
  /**
   * Only hides the text on the screen. The copy button still writes the plain value to the
   * clipboard.
   */
  isSecret?: boolean;
}

function CopiedField({ label, value, hint, isSecret }: CopiedFieldProps): ReactElement {
  // The notice waits for the clipboard: if the browser refuses, the await throws and nobody is
  // told that something was copied.
  const copy = async () => {
    await navigator.clipboard.writeText(value);
    toast.success(translate("Copied"));
  };
  // The value comes from the settings alone. The empty onChange goes with readOnly: there is no
  // typed text to keep.
  return (
    <TextField
      label={label}
      hint={hint}
      value={value}
      onChange={() => {}}
      readOnly
      type={isSecret ? "password" : "text"}
      endContent={<IconButton icon={CopyReferenceIcon} label={translate("Copy")} size="small" onClick={copy} />}
    />
  );
}
