/*
 * Lists earlier chats and lets the user open or delete one. The controller owns the list, its
 * loading state and its error text; the panel reads them reactively and hands each click back to
 * the controller. One of four things is drawn, tested in this order: the error, a spinner, a
 * notice that there are no chats, or the list.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { HistoryIcon, TrashIcon } from "#client/ui/icons/icons.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import type { AIAgentController } from "../controller/agent_controller.ts";

/** Earlier chats, in place of the one that is open. */
export function HistoryPanel({ controller }: { controller: AIAgentController }): ReactElement {
  // The id of the open chat is read along with the history, so the marked row follows when another
  // chat is opened.
  const { history, openId } = useReactive(
    () => ({ history: controller.history.get(), openId: controller.conversation.get().state.get().sessionId }),
    [],
    "agentHistoryPanel",
  );
  const { sessions, isLoading, errorText } = history;
  // Tested before the list, so an error hides even sessions that are already there.
  if (errorText) {
    return (
      <p role="alert" className="p-5 text-ui text-(--danger)">
        {errorText}
      </p>
    );
  }
  // The spinner shows only while there is nothing to list. Loading again with rows present leaves
  // them in place.
  if (sessions.length === 0) {
    return isLoading ? (
      <CenteredSpinner />
    ) : (
      <EmptyState icon={HistoryIcon} title={translate("No chats yet")}>
        {translate("What you ask the tutor is kept here.")}
      </EmptyState>
    );
  }
  const remove = async (sessionId: string) => {
    const question = translate("Delete this chat? It cannot be brought back.");
    // A refusal ends here without a change. The list is not touched by hand either: the row goes
    // when the history in the controller changes.
    if (await confirmUser(question, { acceptButtonLabel: translate("Delete") })) {
      await controller.deleteSessionFromHistory(sessionId);
    }
  };
  // React writes a false aria-current as the text "false", and the style for the open chat matches
  // as soon as the attribute is present. Passing undefined leaves it out, so the other rows are
  // not drawn in medium weight.
  return (
    <ul aria-label={translate("Earlier chats")} className="flex-1 overflow-y-auto p-2">
      {sessions.map(({ sessionId, title, updatedAtMs }) => (
        <li key={sessionId} className="group flex items-center rounded-sm hover:zq-clr-background-tertiary">
          <button
            type="button"
            aria-current={sessionId === openId || undefined}
            className="min-w-0 flex-1 px-3 py-2 text-start aria-[current]:font-medium"
            onClick={() => void controller.openSessionFromHistory(sessionId)}
          >
            <span className="block truncate text-ui">{title || translate("Untitled")}</span>
            {updatedAtMs !== undefined && (
              <span className="text-sm zq-clr-content-tertiary">{new Date(updatedAtMs).toLocaleDateString()}</span>
            )}
          </button>
          <IconButton
            icon={TrashIcon}
            label={translate("Delete")}
            className="opacity-0 focus-visible:opacity-100 group-hover:opacity-100"
            onClick={() => void remove(sessionId)}
          />
        </li>
      ))}
    </ul>
  );
}
