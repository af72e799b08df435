import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { agentWindow } from "../needs.ts";

export const FINISHED_TOAST = "ai-agent-response-finished";
const pages = new Set<symbol>();

/** For each view of the chat, while it is on screen. */
export function registerAIAgentPageMount(): () => void {
  const page = Symbol("agentPage");
  pages.add(page);
  return () => void pages.delete(page);
}

export const isAIAgentPageVisible = (): boolean => pages.size > 0;

/** The user has gone on to something else. */
export function notifyFinishedResponseIfHidden(title: string): void {
  if (isAIAgentPageVisible()) return;
  const text = `${title}: ${translate("A response is waiting.")}`;
  toast.info(text, { id: FINISHED_TOAST, autoClose: false, onClick: () => agentWindow().showChat() });
}
