/*
 * Gathers the payload of the next request and the requests already sent into one JSON text and
 * shows it in a popup with the cost so far. Everything is read once when the popup opens, so it
 * does not follow the chat after that.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { AIAgentController } from "../controller/agent_controller.ts";

/** For developers: what would be sent now, and what was sent last. */
export async function openRawInput(controller: AIAgentController): Promise<void> {
  const conversation = controller.conversation.getNonReactive();
  const next = await conversation.buildNextDebugStreamPayload(controller.input.getNonReactive());
  // A dollar is 100 cents or 100,000 millicents, so 2,500 becomes 0.025 and reads as $0.0250. An
  // unknown cost stays `undefined` and hides the line, while a cost of zero is shown.
  const { totalCostInMillicents: cost } = conversation.current;
  const text = JSON.stringify({ next, sent: conversation.requests }, null, 2);
  setPopupContent(<RawInput text={text} costInDollars={cost === undefined ? undefined : cost / 100_000} />, {
    title: translate("Next raw model input"),
  });
}

function RawInput({ text, costInDollars }: { text: string; costInDollars?: number }): ReactElement {
  // Copies the same string that is drawn, so what is pasted matches what was read.
  const copy = async () => {
    await navigator.clipboard.writeText(text);
    toast.info(translate("Copied!"));
  };
  return (
    <div className="flex flex-col gap-3">
      {costInDollars !== undefined && <p className="text-ui">${costInDollars.toFixed(4)}</p>}
      <pre className="max-h-[70vh] select-text overflow-auto whitespace-pre-wrap break-words text-sm">{text}</pre>
      <div className="flex justify-end gap-2">
        <Button onClick={() => void copy()}>{translate("Copy JSON")}</Button>
        <Button onClick={() => void closePopup()}>{translate("Close")}</Button>
      </div>
    </div>
  );
}
