/*
 * Shows the menu behind the name of the knowledge base, and the form that makes a new one. The
 * entries are built inside useReactive, so the menu follows the list of knowledge bases while it
 * is open. The form has two ways to an id: making a knowledge base, or listing a folder that holds
 * notes already. Both go through goTo, which asks whether the present one may be left, runs the
 * work, closes the popup and switches over.
 */
import { type FormEvent, type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { ipcShowOpenDialog, sendToHost } from "#client/runtime/window/desktop_host.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { getDatabasesFolderPath } from "#client/storage/ids/knowledge_base_folder.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_forms.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { RadioGroup } from "#client/ui/controls/radio.tsx";
import { FieldLabel, TextField } from "#client/ui/controls/text_field.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  HelpDocsOutlineIcon,
  KeyboardV2Icon,
  LoginIcon,
  NotificationsIcon,
  OpenIcon,
  PlusIcon,
  PuzzlePieceIcon,
  RenameIcon,
  SettingsIcon,
  SidebarCalendarIcon,
  TagIcon,
  TrashIcon,
} from "#client/ui/icons/icons.ts";
import { settingsPage } from "#client/ui/needs.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { type MenuEntry, MenuPopup } from "#client/ui/popups/menu.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { Env } from "#libs/shared/env.ts";
import { messageOf } from "../errors/error_kinds.ts";
import { holdsNotes, listFolder, makeKnowledgeBase } from "../knowledge_base_folders.ts";
import { partsOfPages } from "../needs.ts";
import { beginAnewWith, isKnownKnowledgeBase, knownKnowledgeBases, mayLeave } from "../open_knowledge_base.ts";
import { router } from "../routes/page_router.ts";
import { openSignInPopup } from "../routes/ways_in.ts";
import { knowledgeBaseList } from "./knowledge_base_list.ts";

/** The other knowledge bases, and what has no row in the sidebar. */
export function KnowledgeBaseMenu(popup: { anchor: Element; onClose(): void }): ReactElement {
  return <MenuPopup options={useReactive(knowledgeBaseEntries, [], "knowledgeBaseMenu")} {...popup} />;
}

/**
 * Entries that depend on the device or on the sign-in are spread from lists of one or none, so a
 * missing one leaves no gap in the menu.
 */
export function knowledgeBaseEntries(): MenuEntry[] {
  const onComputer = (entry: MenuEntry) => (Env.mobile.mode.isPhone ? [] : [entry]);
  return [
    ...knowledgeBaseList(),
    {
      label: translate("Settings of this knowledge base…"),
      artwork: RenameIcon,
      action: () => void openSettingsOfCurrent(),
    },
    {
      label: translate("New knowledge base"),
      artwork: PlusIcon,
      action: () => setPopupContent(<NewKnowledgeBase />, { title: translate("New knowledge base"), size: "sm" }),
    },
    "divider",
    ...onComputer({
      label: translate("New window"),
      artwork: OpenIcon,
      shortcut: "Mod+Shift+N",
      action: () => sendToHost("openNewAppWindow"),
    }),
    { label: translate("Calendar"), artwork: SidebarCalendarIcon, action: () => router.go("Calendar") },
    { label: translate("Tags"), artwork: TagIcon, action: () => router.go("Tags") },
    { label: translate("Trash"), artwork: TrashIcon, action: () => router.go("Trash") },
    ...(isSignedOut() ? [{ label: translate("Sign in"), artwork: LoginIcon, action: () => openSignInPopup() }] : []),
    ...(SignInStore.get()
      ? [
          {
            label: translate("Notifications"),
            artwork: NotificationsIcon,
            action: () => partsOfPages().openNotifications(),
          },
        ]
      : []),
    {
      label: translate("Plugins"),
      artwork: PuzzlePieceIcon,
      // The marketplace is loaded only when the entry is chosen, so opening the menu does not wait
      // for it.
      action: async () => (await import("#client/plugins/marketplace/plugin_marketplace.tsx")).openPlugins(),
    },
    { label: translate("Settings"), artwork: SettingsIcon, action: () => settingsPage().open() },
    { label: translate("Tutorials"), artwork: HelpDocsOutlineIcon, action: () => router.go("Tutorials") },
    ...onComputer({
      label: translate("Keyboard shortcuts"),
      artwork: KeyboardV2Icon,
      shortcut: "F1",
      action: () => void showKeyboardShortcuts(),
    }),
  ];
}

/**
 * Looks the record up at the click and not when the menu is built. If the current id is not among
 * the known ones, nothing opens.
 */
async function openSettingsOfCurrent(): Promise<void> {
  const current = knownKnowledgeBases().find(({ _id }) => _id === currentKnowledgeBaseId());
  if (current) await partsOfPages().openKnowledgeBaseSettings(current);
}

async function showKeyboardShortcuts(): Promise<void> {
  (await import("#client/editor/menus/keyboard_shortcuts.tsx")).openKeyboardShortcuts();
}

/**
 * The folder row shows only where the result would be kept on the computer: with no account, or
 * with "computer" chosen, and not on a phone. Until a folder is chosen it shows the path of the
 * databases folder.
 */
function NewKnowledgeBase(): ReactElement {
  const [name, setName] = useState("");
  const [isBusy, setBusy] = useState(false);
  // It starts as "account" even for somebody who has none. Whatever reads it must therefore look
  // at hasAccount as well.
  const [place, setPlace] = useState<"account" | "computer">("account");
  /** Of the user's own. */
  const [folder, setFolder] = useState<string>();
  const hasAccount = SignInStore.get() !== undefined;
  // Takes the work as a function, so that nothing is made or listed before the user has agreed to
  // leave. A failure is told in the caller's words and the form can be used again; after a success
  // it stays busy, as its popup is closed.
  const goTo = async (find: () => Promise<KnowledgeBaseId>, tellOfFailure: (reason: string) => void) => {
    // Comes before the busy state, so a refusal leaves the form just as it was.
    if (!(await mayLeave())) return;
    setBusy(true);
    try {
      const _id = await find();
      await closePopup();
      // The id can be there before the list of known ones has it. Then there is nothing to switch
      // to yet, and a message says so.
      if (isKnownKnowledgeBase(_id)) await beginAnewWith(_id, "/", { force: false });
      else toast.info(translate("The knowledge base is made. It will be in your list soon."));
    } catch (error) {
      tellOfFailure(messageOf(error));
      setBusy(false);
    }
  };
  const chooseFolder = async () => {
    const { filePaths } = await ipcShowOpenDialog({ title: translate("Folder"), properties: ["openDirectory"] });
    const [chosen] = filePaths;
    // A dialog that is cancelled gives no path, and the folder chosen before is kept.
    if (!chosen) return;
    // A folder without notes is only remembered until the form is sent. One that holds notes is
    // opened right after the question, without the Create button, so the name may still be empty
    // here.
    if (!(await holdsNotes(chosen))) return setFolder(chosen);
    const options = { title: translate("This folder holds notes already"), acceptButtonLabel: translate("Open them") };
    const isMeant = await confirmUser(translate("They are opened where they lie, and stay as they are."), options);
    if (isMeant) await goTo(() => listFolder(chosen, name.trim()), toast.error);
  };
  const make = async (event: FormEvent) => {
    // Otherwise the browser would send the form itself and load the page anew.
    event.preventDefault();
    // A name of spaces alone counts as none, just as it does for the button.
    if (!name.trim() || isBusy) return;
    // A folder that was chosen before the user went back to "account" plays no part: only the
    // local way is given it.
    const isSynced = hasAccount && place === "account";
    await goTo(
      async () =>
        isSynced
          ? partsOfPages().makeSyncedKnowledgeBase(name.trim())
          : (await makeKnowledgeBase(name.trim(), folder))._id,
      (reason) => toast.error(translate("The knowledge base could not be made: {{reason}}", { reason })),
    );
  };
  return (
    <form onSubmit={make} className="flex flex-col gap-4">
      <TextField
        label={translate("Name")}
        hint={translate("Its notes, cards and tabs are separate from your other ones.")}
        value={name}
        onChange={setName}
        autoFocus
      />
      {hasAccount && (
        <RadioGroup.Group aria-label={translate("Where it is kept")} value={place} onChange={setPlace}>
          <RadioGroup.Button value="account" label={translate("In your account, on all your devices")} />
          <RadioGroup.Button value="computer" label={translate("Only on this computer")} />
        </RadioGroup.Group>
      )}
      {!(hasAccount && place === "account") && !Env.mobile.mode.isPhone && (
        <div className="flex flex-col gap-1.5">
          <FieldLabel>{translate("Folder")}</FieldLabel>
          <div className="flex min-h-8 items-center gap-2 rounded-sm border zq-clr-border-strong pr-0.5 pl-2.5 text-ui">
            <span className="min-w-0 flex-1 break-all py-1.5 zq-clr-content-secondary" data-test="folder">
              {folder ?? getDatabasesFolderPath()}
            </span>
            <Button kind="quiet" size="small" onClick={() => void chooseFolder()}>
              {translate("Change…")}
            </Button>
          </div>
        </div>
      )}
      <Button kind="primary" type="submit" disabled={!name.trim()} isLoading={isBusy} className="self-end">
        {translate("Create")}
      </Button>
    </form>
  );
}
