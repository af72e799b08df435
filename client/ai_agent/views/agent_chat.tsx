/*
 * Shows the running conversation with its composer, or the history in their place, in the sidebar
 * as well as on a full screen. The page reads the conversation and its state from the one shared
 * controller, so both places stay in step. While it is mounted, it takes requests meant for the
 * chat and counts as a visible page. The message list keeps itself scrolled to the end as long as
 * the reader is near it.
 */
import { type ReactElement, useEffect, useLayoutEffect, useRef } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { keepFocus } from "#client/ui/focus/keep_focus.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useResizeObserver } from "#client/ui/hooks/use_resize_observer.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { getAIAgentControllerSingleton } from "../controller/agent_controller.ts";
import type { AgentConversation } from "../controller/agent_conversation.ts";
import type { AgentConversationState } from "../controller/conversation_state.ts";
import { FINISHED_TOAST, registerAIAgentPageMount } from "../controller/finished_notice.ts";
import { isFieldAwaited, takeRequests } from "../open_chat.ts";
import { ChatHead } from "./chat_head.tsx";
import { Composer } from "./composer.tsx";
import { EmptyChat } from "./empty_chat.tsx";
import { HistoryPanel } from "./history_panel.tsx";
import { Transcript } from "./transcript.tsx";

/** So long the chat may take from the sidebar to the full screen. */
const MOVE_MS = 1000;

/** The chat in the sidebar, and by itself in the window. Both show the same conversation. */
export function AIAgentPage(): ReactElement {
  const controller = getAIAgentControllerSingleton();
  // The conversation and its state are read in one go. So a change to another conversation brings
  // its own state along, and the two never come from different ones.
  const { conversation, state, isHistoryOpen } = useReactive(
    () => {
      const conversation = controller.conversation.get();
      return { conversation, state: conversation.state.get(), isHistoryOpen: controller.history.get().isOpen };
    },
    [],
    "agentChat",
  );
  // Whoever sees the chat needs no notice that an answer is finished, so that one goes first.
  // Requests are run with the controller as they come in, until the cleanup stops it.
  useEffect(() => {
    toast.dismiss(FINISHED_TOAST);
    const stopTaking = takeRequests((request) => request(controller));
    const unregister = registerAIAgentPageMount();
    return () => {
      stopTaking();
      unregister();
      // On the way from the sidebar to the full screen one page unmounts and another mounts.
      // Asking at once could find no page and stop the listening in between, so the question waits
      // until the new page has had time to register.
      setTimeout(() => controller.stopListeningIfHidden(), MOVE_MS);
    };
  }, [controller]);
  return (
    <section aria-label={translate("AI Tutor")} className="flex h-full flex-col">
      {isHistoryOpen ? (
        <HistoryPanel controller={controller} />
      ) : (
        <>
          <Messages conversation={conversation} state={state} />
          <Composer controller={controller} isStreaming={state.isStreaming} />
        </>
      )}
    </section>
  );
}

export function AIAgentScreen(): ReactElement {
  // Set in a layout effect, so it holds before the browser paints and before ordinary effects run.
  useLayoutEffect(() => isFieldAwaited.set(true), []);
  return (
    <div className="mx-auto flex h-full w-full max-w-[760px] flex-col">
      <ChatHead />
      <div className="min-h-0 flex-1">
        <AIAgentPage />
      </div>
    </div>
  );
}

/** In pixels. Whoever is this near to the end wants to see what comes. */
const NEAR_END = 60;

function Messages(props: { conversation: AgentConversation; state: AgentConversationState }): ReactElement {
  const { conversation, state } = props;
  const scroller = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  // A ref and not a state: it changes while scrolling, and no new render is needed for that.
  const isFollowing = useRef(true);
  const count = state.events.length;
  // Undefined as long as the user has written nothing. The id changes with a new message of the
  // user but not with the events of an answer, so only the former brings the reader back to the
  // end.
  const lastUserMessage = state.events.findLast(({ type }) => type === "user")?.id;
  const follow = () => {
    const element = scroller.current;
    // The browser limits scrollTop to the largest possible value, so the full height always leads
    // to the end.
    if (element && isFollowing.current) element.scrollTop = element.scrollHeight;
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: another conversation, and each message of the user, begins at the end
  useLayoutEffect(() => {
    // Set before follow is called, which would otherwise do nothing for a reader who had scrolled
    // up.
    isFollowing.current = true;
    follow();
  }, [conversation, lastUserMessage]);
  // It also grows by itself: drafts and names of notes are there only after a while.
  useResizeObserver(content, follow);
  // The visible part can shrink while the content stays the same, for instance when the composer
  // grows. The last lines would then slip out of view.
  useResizeObserver(scroller, follow);
  return (
    <div
      ref={scroller}
      className="min-h-0 flex-1 overflow-y-auto px-5 py-4"
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        // With a height of 2000 and 600 visible, a scrollTop of 1350 leaves 50 pixels, so the list
        // keeps following. At 1340 there are 60 left, and it stops until the reader comes closer
        // again. The scrolling that follow does ends at a distance of 0 and so keeps this true.
        isFollowing.current = scrollHeight - scrollTop - clientHeight < NEAR_END;
      }}
    >
      <div ref={content} className={count === 0 ? "h-full" : ""}>
        {count === 0 && !state.isStreaming && <EmptyChat controller={getAIAgentControllerSingleton()} />}
        <Transcript key={conversation.key} conversation={conversation} state={state} />
        {(state.errorText || state.canRetry) && !state.isStreaming && (
          <div role="alert" className="mt-8 flex items-center gap-3 text-ui">
            <span className="min-w-0 flex-1 text-(--danger)">
              {state.errorText ?? translate("This message has no answer yet.")}
            </span>
            {state.canRetry && (
              <Button
                size="small"
                onMouseDown={keepFocus}
                onClick={() => void conversation.retryLastSubmittedMessage()}
              >
                {translate("Retry")}
              </Button>
            )}
          </div>
        )}
      </div>
    </div>
  );
}
