/*
 * Draws the head of the AI chat: its title, buttons for the history and a new chat, and a menu of
 * rarer actions. They all work on one controller singleton, so no controller comes in as a prop.
 * What is shown is read through useReactive and redraws when it changes, while the menu actions
 * look up their target at the moment of the click. On a phone with a page action bar, the buttons
 * are drawn into that bar through a portal and the title is left out here.
 */
import { type ReactElement, useEffect } from "react";
import { createPortal } from "react-dom";
import { translate } from "#client/runtime/translate.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { HistoryIcon, OpenInEditorIcon, SidebarMoreIcon } from "#client/ui/icons/icons.ts";
import { Menu, type MenuOption } from "#client/ui/popups/menu.tsx";
import { pageActionPlace } from "#client/ui/registries/page_action.tsx";
import { Env } from "#libs/shared/env.ts";
import { getAIAgentControllerSingleton } from "../controller/agent_controller.ts";
import { titleOfChat } from "../controller/conversation_state.ts";
import { leavePhoneChatSource } from "../phone_source.ts";

/** The name of the open chat. Between other tabs it says what this one is. */
export function ChatTitle({ isTab = false }: { isTab?: boolean }): ReactElement {
  // In a tab the callback returns before it reads the conversation, so the label stays fixed and
  // no chat is tracked. Elsewhere titleOfChat is asked only once the chat has at least one event.
  const title = useReactive(
    () => {
      if (isTab) return translate("AI Tutor");
      const state = getAIAgentControllerSingleton().conversation.get().state.get();
      return state.events.length === 0 ? translate("AI Tutor") : titleOfChat(state);
    },
    [isTab],
    "agentChatTitle",
  );
  return <span className="truncate font-medium text-ui">{title}</span>;
}

export function ChatActions(): ReactElement {
  const controller = getAIAgentControllerSingleton();
  const isHistoryOpen = useReactive(() => controller.history.get().isOpen, [], "agentHistoryIsOpen");
  return (
    <>
      <IconButton
        icon={HistoryIcon}
        label={translate("Earlier chats")}
        isActive={isHistoryOpen}
        onClick={() => void controller.toggleHistoryPanel()}
      />
      <IconButton icon={OpenInEditorIcon} label={translate("New Chat")} onClick={() => controller.startNewChat()} />
      <MoreOptions />
    </>
  );
}

function MoreOptions(): ReactElement {
  // A function and not a value: the conversation is looked up when the option is chosen, so a chat
  // opened after this render is the one reported.
  const conversation = () => getAIAgentControllerSingleton().conversation.getNonReactive();
  const options: MenuOption[] = [
    {
      label: translate("Zibby's voice…"),
      dataTest: "AI Agent Zibby Voice",
      action: async () => (await import("./tutor_voice_controls.tsx")).openTutorVoiceSettings(),
    },
    {
      label: translate("Report a problem…"),
      action: async () => (await import("./support_feedback.tsx")).reportUnhappyUserFeedback(conversation()),
    },
  ];
  // Compared with true, so an unset value counts as off. The options array is built anew on each
  // render, so the push below cannot add the entry twice.
  const isForDevelopers = useReactive(() => UserDataStore.devToolsOpen.get() === true, [], "agentRawInput");
  if (isForDevelopers) {
    options.push({
      label: translate("Next raw model input"),
      action: async () => (await import("./raw_input.tsx")).openRawInput(getAIAgentControllerSingleton()),
    });
  }
  return (
    <Menu options={options} placement="bottom-end">
      <IconButton icon={SidebarMoreIcon} label={translate("More options")} data-prevent-editor-refocus="true" />
    </Menu>
  );
}

/** The chat by itself in the window. A phone has its name and the way back in the bar above. */
export function ChatHead(): ReactElement {
  const bar = pageActionPlace.useHook();
  // The effect does nothing on mount. It returns leavePhoneChatSource as its cleanup, which React
  // calls when the head goes away.
  useEffect(() => leavePhoneChatSource, []);
  // The hooks stand above this return, so they run in the same order in both branches. A phone
  // without a bar gets the header below.
  if (Env.mobile.mode.isPhone && bar) return createPortal(<ChatActions />, bar);
  return (
    <header className="flex h-11 shrink-0 items-center gap-1 border-b px-5">
      <div className="flex min-w-0 flex-1">
        <ChatTitle />
      </div>
      <ChatActions />
    </header>
  );
}
