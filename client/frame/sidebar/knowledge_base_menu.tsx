/*
 * Builds the entries of a menu from the current settings and launch facts, and carries out what
 * they start: navigation, changed settings, screens loaded on demand and a form that makes a
 * knowledge base. The entries are plain data computed inside a reactive hook, while the form is a
 * component of its own that is shown in a popup. Making a knowledge base runs in a fixed order:
 * create it, close the popup, then switch to the new id.
 */
import { type FormEvent, type ReactElement, useState } from "react";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { sendToHost } from "#client/runtime/desktop_host.ts";
import { translate } from "#client/runtime/translate.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  AaIcon,
  EyeOpenIcon,
  KeyboardV2Icon,
  MoonIcon,
  OpenIcon,
  PlusIcon,
  RefreshIcon,
  SparklesOneIcon,
  SquareCheckIcon,
  TagIcon,
  TrashIcon,
} from "#client/ui/icons/icons.ts";
import { type MenuEntry, MenuPopup } from "#client/ui/popups/menu.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { webAppBaseUrl } from "#libs/shared/env.ts";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import { durationInWords } from "../language/dates.ts";
import { languageMenu } from "../language/language_menu.ts";
import { router } from "../routes/page_router.ts";
import { messageOf } from "../screen/error_kinds.ts";
import { makeKnowledgeBase, switchKnowledgeBase } from "../startup/open_knowledge_base.ts";
import { knowledgeBaseList } from "./knowledge_base_list.ts";

/** The other knowledge bases, and how the application looks. */
export function KnowledgeBaseMenu(popup: { anchor: Element; onClose(): void }): ReactElement {
  return <MenuPopup options={useReactive(knowledgeBaseEntries, [], "knowledgeBaseMenu")} {...popup} />;
}

export function knowledgeBaseEntries(): MenuEntry[] {
  // These three are read without a subscription, so a change to one of them does not by itself
  // compute the entries again. The toggles below write the opposite of what was read here, not of
  // the value at the moment of the click.
  const theme = UserDataStore.darkMode.getNonReactive();
  const showsPreviews = UserDataStore.previewZibOnHover.getNonReactive() !== "never";
  const hasTodoPage = UserDataStore.enableTodoPage.getNonReactive();
  const themes = { system: translate("Like the system"), light: translate("Light"), dark: translate("Dark") } as const;
  return [
    ...knowledgeBaseList(),
    {
      label: translate("New knowledge base"),
      artwork: PlusIcon,
      // The form becomes the content of a popup and so outlives the menu entry that opened it.
      action: () => setPopupContent(<NewKnowledgeBase />, { title: translate("New knowledge base"), size: "sm" }),
    },
    "divider",
    {
      label: translate("New window"),
      artwork: OpenIcon,
      shortcut: "Mod+Shift+N",
      action: () => sendToHost("openNewAppWindow"),
    },
    { label: translate("Tags"), artwork: TagIcon, action: () => router.go("Tags") },
    { label: translate("Trash"), artwork: TrashIcon, action: () => router.go("Trash") },
    {
      label: translate("Theme"),
      artwork: MoonIcon,
      options: Object.entries(themes).map(([value, label]) => ({
        label,
        isSelected: value === theme,
        // Object.entries widens the keys to string. The cast holds because each value here is a
        // key of themes, so a theme added there needs to be one that the setting accepts.
        action: () => void UserDataStore.darkMode.set(value as keyof typeof themes, NOT_FOR_UNDO),
      })),
    },
    {
      label: translate("Preview references on hover"),
      artwork: EyeOpenIcon,
      isSelected: showsPreviews,
      // Any value but "never" counts as on, and turning it on stores "queue-and-editor". A
      // different value that was set before does not come back after switching off and on.
      action: () =>
        void UserDataStore.previewZibOnHover.set(showsPreviews ? "never" : "queue-and-editor", NOT_FOR_UNDO),
    },
    {
      label: translate("To-dos page"),
      artwork: SquareCheckIcon,
      isSelected: hasTodoPage,
      action: () => void UserDataStore.enableTodoPage.set(!hasTodoPage, NOT_FOR_UNDO),
    },
    {
      label: translate("Keyboard shortcuts"),
      artwork: KeyboardV2Icon,
      shortcut: "F1",
      action: () => void showKeyboardShortcuts(),
    },
    {
      label: translate("Spell check"),
      artwork: AaIcon,
      // The import waits for the click, so building the menu does not load this screen. The
      // assistants, the update check and the keyboard shortcuts are loaded in the same way.
      action: async () => (await import("../language/spell_check_languages.tsx")).openSpellCheckLanguages(),
    },
    {
      label: translate("AI assistants"),
      artwork: SparklesOneIcon,
      action: async () => (await import("../assistant/assistant_settings.tsx")).openAssistantSettings(),
    },
    ...(launchFacts.canUpdate ? [updateCheck()] : []),
    // Translations come from the web application.
    ...(webAppBaseUrl ? [languageMenu()] : []),
  ];
}

function lastUpdatedDesktopAppText(): string {
  // Read with get, unlike the settings above, so that the description can follow a new timestamp
  // while the menu is open.
  const timestamp = UserDataStore.lastUpdatedDesktopApp.get()?.timestamp;
  // A missing record and a timestamp of 0 both give "Never". Otherwise the difference in
  // milliseconds is put into words: with the clock at 900000 and a timestamp of 600000,
  // durationInWords receives 300000.
  return timestamp
    ? translate("{{duration}} ago", { duration: durationInWords(currentTimeMs() - timestamp) })
    : translate("Never");
}

function updateCheck(): MenuEntry {
  return {
    label: translate("Check for updates"),
    description: translate("Last updated: {{when}}", { when: lastUpdatedDesktopAppText() }),
    artwork: RefreshIcon,
    action: async () => (await import("../updates/update_check.ts")).checkForDesktopUpdateWithToasts(),
  };
}

async function showKeyboardShortcuts(): Promise<void> {
  (await import("#client/editor/menus/keyboard_shortcuts.tsx")).openKeyboardShortcuts();
}

function NewKnowledgeBase(): ReactElement {
  const [name, setName] = useState("");
  const [isBusy, setBusy] = useState(false);
  const make = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // Repeats the button's own test for a blank name, and turns away another submit while the
    // first is still at work.
    if (!name.trim() || isBusy) return;
    setBusy(true);
    try {
      const { _id } = await makeKnowledgeBase(name.trim());
      // The popup is closed before the switch, so the form does not stay open over the knowledge
      // base that comes next.
      await closePopup();
      await switchKnowledgeBase(_id);
    } catch (error) {
      toast.error(translate("The knowledge base could not be made: {{reason}}", { reason: messageOf(error) }));
      // Only a failure frees the form again, with the typed name still in it for another try. On
      // success it stays busy until it is gone with its popup.
      setBusy(false);
    }
  };
  return (
    <form onSubmit={make} className="flex flex-col gap-4">
      <TextField
        label={translate("Name")}
        hint={translate("Its notes, cards and tabs are kept apart from those of others.")}
        value={name}
        onChange={setName}
        autoFocus
      />
      <Button kind="primary" type="submit" disabled={!name.trim()} isLoading={isBusy} className="self-end">
        {translate("Create")}
      </Button>
    </form>
  );
}
