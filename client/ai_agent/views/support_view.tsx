/*
 * Loads a shared chat by its session id and draws it with the same transcript as the chat itself,
 * set to read-only. Loading has three outcomes that the view tells apart by value: nothing yet, an
 * `Error`, or a conversation. For that reason `load` returns its errors and does not throw them.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { AgentConversation } from "../controller/agent_conversation.ts";
import { titleOfChat } from "../controller/conversation_state.ts";
import { makeSupportAccessError } from "../controller/support.ts";
import { Transcript } from "./transcript.tsx";

/** A chat that a user has shared, for somebody from support. Nothing can be done in it. */
export function SharedChat({ sessionId }: { sessionId: string }): ReactElement {
  // A new session id starts another load.
  const loaded = useAsync(() => load(sessionId), [sessionId]);
  if (!loaded) return <CenteredSpinner />;
  if (loaded instanceof Error) {
    return (
      <p role="alert" className="mx-auto max-w-[720px] p-8 text-ui text-(--danger)">
        {loaded.message}
      </p>
    );
  }
  return <Shared conversation={loaded} />;
}

async function load(sessionId: string): Promise<AgentConversation | Error> {
  try {
    // Spaces around the id are dropped, as they easily come along when an id is pasted.
    return await AgentConversation.loadShared(sessionId.trim());
  } catch (error) {
    console.error("A shared chat could not be opened", error);
    // The cast checks nothing, so both fields are optional and may arrive as `undefined` in the
    // error that is made of them.
    const { transportStatusCode: status, message } = error as { transportStatusCode?: number; message?: string };
    return makeSupportAccessError({ status, serverError: message });
  }
}

function Shared({ conversation }: { conversation: AgentConversation }): ReactElement {
  // A component of its own because this hook needs a loaded conversation, and hooks may not come
  // after the early returns in `SharedChat`.
  const state = useReactive(() => conversation.state.get(), [conversation], "sharedChat");
  return (
    <div className="h-full overflow-y-auto">
      <main className="mx-auto max-w-[720px] px-5 py-6">
        <h1 className="mb-1 font-medium text-lg">{titleOfChat(state)}</h1>
        <p className="mb-6 text-ui zq-clr-content-secondary">{translate("Shared with support. Read-only.")}</p>
        <Transcript conversation={conversation} state={state} isReadOnly />
      </main>
    </div>
  );
}
