import { type FormEvent, type PointerEvent, type ReactElement, useState } from "react";
import { followPointer } from "#client/editor/outline/pointer_gesture.ts";
import { sendToHost } from "#client/runtime/desktop_host.ts";
import { translate } from "#client/runtime/translate.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { currentKnowledgeBaseId, currentKnowledgeBaseRecord } from "#client/storage/ids/current_knowledge_base.ts";
import type { KnowledgeBaseRecord } from "#client/storage/ids/knowledge_base_forms.ts";
import { Avatar } from "#client/ui/controls/avatar.tsx";
import { Button } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { KeyboardV2Icon, MoonIcon, OpenIcon, PlusIcon, RefreshIcon, SparklesOneIcon } from "#client/ui/icons/icons.ts";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { webAppBaseUrl } from "#libs/shared/env.ts";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import { knownKnowledgeBases, makeKnowledgeBase, switchKnowledgeBase } from "../startup/open_knowledge_base.ts";

const { knowledgeBasesOrder } = UserDataStore;

// Translations come from the web application.
let languageMenu: (() => MenuEntry) | undefined;
if (webAppBaseUrl) void import("../language/language_menu.ts").then((module) => (languageMenu = module.languageMenu));

/** The name of the knowledge base, and behind it the others and how the application looks. */
export function KnowledgeBaseMenu(): ReactElement {
  const name = useReactive(() => currentKnowledgeBaseRecord()?.name, [], "knowledgeBaseName") ?? "Kessaro";
  // The open menu follows.
  knowledgeBasesOrder.useHook();
  return (
    <Menu options={knowledgeBaseEntries}>
      <button
        type="button"
        data-test="knowledge-base-menu"
        className="-mx-2 flex h-[30px] min-w-0 flex-1 items-center gap-2 rounded-sm px-2 text-left transition-colors hover:zq-clr-background-tertiary"
      >
        <Avatar name={name} />
        <span className="truncate">{name}</span>
      </button>
    </Menu>
  );
}

export function knowledgeBaseEntries(): MenuEntry[] {
  const theme = UserDataStore.darkMode.getNonReactive();
  const themes = { system: translate("Like the system"), light: translate("Light"), dark: translate("Dark") } as const;
  return [
    ...inChosenOrder(knownKnowledgeBases()).map(({ _id, name = _id }) => ({
      label: name,
      isSelected: _id === currentKnowledgeBaseId(),
      action: () => void switchKnowledgeBase(_id),
      onPointerDown: (event: PointerEvent<HTMLElement>) => dragKnowledgeBase(event, _id),
    })),
    {
      label: translate("New knowledge base"),
      artwork: PlusIcon,
      action: () => setPopupContent(<NewKnowledgeBase />, { title: translate("New knowledge base"), size: "sm" }),
    },
    "divider",
    {
      label: translate("New window"),
      artwork: OpenIcon,
      shortcut: "Mod+Shift+N",
      action: () => sendToHost("openNewAppWindow"),
    },
    {
      label: translate("Theme"),
      artwork: MoonIcon,
      options: Object.entries(themes).map(([value, label]) => ({
        label,
        isSelected: value === theme,
        action: () => void UserDataStore.darkMode.set(value as keyof typeof themes),
      })),
    },
    {
      label: translate("Keyboard shortcuts"),
      artwork: KeyboardV2Icon,
      shortcut: "F1",
      action: () => void showKeyboardShortcuts(),
    },
    {
      label: translate("MCP Server"),
      artwork: SparklesOneIcon,
      action: async () => (await import("../assistant/assistant_settings.tsx")).openAssistantSettings(),
    },
    ...(launchFacts.canUpdate ? [updateCheck()] : []),
    ...(languageMenu ? [languageMenu()] : []),
  ];
}

function updateCheck(): MenuEntry {
  return {
    label: translate("Check for updates"),
    artwork: RefreshIcon,
    action: async () => (await import("../updates/update_check.ts")).checkForDesktopUpdateWithToasts(),
  };
}

/** New ones come last. */
function inChosenOrder(records: KnowledgeBaseRecord[]): KnowledgeBaseRecord[] {
  const order = knowledgeBasesOrder.getNonReactive();
  const placeOf = ({ _id }: KnowledgeBaseRecord) => (order.includes(_id) ? order.indexOf(_id) : order.length);
  return records.toSorted((one, other) => placeOf(one) - placeOf(other));
}

function dragKnowledgeBase(press: PointerEvent<HTMLElement>, id: string): void {
  const rows = [...press.currentTarget.parentElement!.children].slice(0, knownKnowledgeBases().length);
  const middles = rows.map((row) => row.getBoundingClientRect()).map(({ top, height }) => top + height / 2);
  followPointer(press.nativeEvent, press.currentTarget.parentElement!, {
    begin: () => true,
    move(_, y) {
      const ids = inChosenOrder(knownKnowledgeBases()).map(({ _id }) => _id);
      const at = ids.indexOf(id);
      const place = middles.filter((middle, i) => i !== at && middle < y).length;
      if (place !== at) void knowledgeBasesOrder.set(ids.toSpliced(at, 1).toSpliced(place, 0, id));
      return false;
    },
    end() {},
  });
}

async function showKeyboardShortcuts(): Promise<void> {
  (await import("#client/editor/menus/keyboard_shortcuts.tsx")).openKeyboardShortcuts();
}

function NewKnowledgeBase(): ReactElement {
  const [name, setName] = useState("");
  const make = async (event: FormEvent) => {
    event.preventDefault();
    if (!name.trim()) return;
    const { _id } = await makeKnowledgeBase(name.trim());
    await closePopup();
    await switchKnowledgeBase(_id);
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
      <Button kind="primary" type="submit" disabled={!name.trim()} className="self-end">
        {translate("Create")}
      </Button>
    </form>
  );
}
