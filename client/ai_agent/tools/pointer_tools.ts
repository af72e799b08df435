/*
 * Shows the user where a control of the tutor is by drawing a ring around it. The key chosen by
 * the model leads to a translated label, and the label to the element whose aria-label is the
 * same, so the table and the buttons must use the same words.
 */
import { z } from "zod";
import { translate } from "#client/runtime/translate.ts";
import { type AIAgentToolHandler, makeToolErrorResult } from "./tool_handler.ts";

/** What the tutor can point at, by the names that its buttons have. */
const TutorUiControls: Readonly<Record<string, () => string>> = {
  // Functions, so that the words are translated when asked for and not when the module loads.
  new_chat: () => translate("New Chat"),
  earlier_chats: () => translate("Earlier chats"),
  more_options: () => translate("More options"),
  add_something: () => translate("Add something"),
  talk: () => translate("Talk to the tutor"),
  message: () => translate("Message"),
  send: () => translate("Send"),
};

const SHOWN_MS = 4000;

/** "Where is that?" is best answered with a finger. */
export const pointerTools: Readonly<Record<string, AIAgentToolHandler>> = {
  point_at_control: {
    args: z.object({ control: z.enum(Object.keys(TutorUiControls) as [string, ...string[]]) }),
    async execute({ control }) {
      const label = TutorUiControls[control]!();
      const element = elementOf(control);
      if (!element) {
        const visible = Object.keys(TutorUiControls).filter((key) => elementOf(key));
        return makeToolErrorResult(
          `${label} is not on screen right now, so nothing was pointed at. Visible controls: ${visible.join(", ") || "none"}.`,
        );
      }
      pointAt(element);
      return { result: { ok: true, pointed_at: control, label } };
    },
  },
};

function elementOf(control: string): HTMLElement | undefined {
  const label = TutorUiControls[control]!();
  const elements = document.querySelectorAll<HTMLElement>(`[aria-label="${CSS.escape(label)}"]`);
  // Hidden elements with the same label are passed over. One that is merely scrolled out of view
  // still counts as visible.
  return [...elements].find((element) => element.checkVisibility());
}

/** A ring around it, for as long as one needs to find it. */
function pointAt(element: HTMLElement): void {
  const ring = { outline: "2px solid var(--content-accent)", outlineOffset: "3px" };
  // Three keyframes stand at 0, 50 and 100 percent, so the ring holds for 2 seconds and fades over
  // the next 2.
  element.animate([ring, ring, { ...ring, outlineColor: "transparent" }], { duration: SHOWN_MS });
}
