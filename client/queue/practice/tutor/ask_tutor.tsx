/*
 * Offers a button that opens the tutor chat once the card's answer is shown, and registers the
 * card as context for that chat. Both depend on whether AI may be used on the card's question. The
 * context doesn't wait for the answer to be revealed, so a chat opened by other means can already
 * ask for it.
 */
import { type ReactElement, useEffect } from "react";
import { mayUseAi } from "#client/ai_calls/calls/may_use_ai.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { SparklesOneIcon } from "#client/ui/icons/icons.ts";
import {
  registerAIAgentContextProvider,
  unregisterAIAgentContextProvider,
} from "#client/ui/registries/agent_contexts.ts";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";
import { tutorChat } from "../needs.ts";
import { contextOfCard } from "./card_context.ts";

/** Below what is asked of the chat by itself. */
const PRIORITY = 90;

/** The way to the tutor chat. As long as the card is on screen, the chat knows it. */
export function AskTutor({ card }: { card: SpacedRepetitionBase }): ReactElement | null {
  const { openChat } = tutorChat();
  const mayAsk = useReactive(() => mayUseAi([card.item.q], AiFeature.AiTutor), [card], "mayAskTutor");
  const isShown = useReactive(() => card.revealedAnswer, [card], "askTutor");
  useEffect(() => {
    if (!mayAsk) return;
    const id = `queue-card-${card.item.cardId}`;
    // The text is built when the provider is called, not when it is registered, so it tells the
    // state of the card at that moment. The caller doesn't become dependent on the card's reactive
    // values.
    registerAIAgentContextProvider(id, () => Tracker.nonreactive(() => contextOfCard(card)), PRIORITY);
    return () => unregisterAIAgentContextProvider(id);
  }, [card, mayAsk]);
  // This has to stay below the hooks, which React needs to run in the same order on each render.
  if (!openChat || !mayAsk || !isShown) return null;
  return (
    <div className="flex justify-center pb-2">
      <Tooltip label={translate("Ask the AI Tutor a follow-up question about the card or this explanation.")}>
        <Button kind="quiet" size="small" startEnhancer={SparklesOneIcon} onClick={openChat}>
          {translate("Ask Follow-up in AI Tutor")}
        </Button>
      </Tooltip>
    </div>
  );
}
