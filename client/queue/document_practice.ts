/*
 * Starts practice of one document's cards, either those that are due or all of them, once a gate
 * has let it through. The gate asks the user only when the document's status is `OnlyInPaused`,
 * and the `paused` flag it returns is handed on to whichever practice call follows.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";

export async function practiseDocument(zib: ZibObject, cards: "due" | "all"): Promise<void> {
  const { allow, paused } = await practiceGate(zib);
  if (!allow) return;
  void recordUsage(Trackables.documentSubQueuePractice);
  if (cards === "due") zib.practiceWithSRS(paused);
  else zib.practiceAll(paused);
}

/** Without its paused cards a paused document would have nothing to ask. */
export async function practiceGate(zib: ZibObject): Promise<{ allow: boolean; paused: boolean }> {
  if (zib.getDeckActiveStatusRecursiveSlow() !== DeckActiveStatus.OnlyInPaused) return { allow: true, paused: false };
  const allow = await confirmUser(translate("These cards are paused. Practice them all the same?"), {
    acceptButtonLabel: translate("Practice"),
  });
  // Stays true on a refusal too, so a caller has to look at `allow` first.
  return { allow, paused: true };
}
