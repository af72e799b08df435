import { FocusContext } from "#client/records/focus_id.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { focusedEditor } from "../needs.ts";
import { FocusManager } from "./focus_manager.ts";

const isActive = new ReactiveVar<boolean>(false, Object.is, "isVoiceTypingActive");

/** Somebody is heard right now. The voice cursor moves only then. */
const isUserSpeaking = new ReactiveVar<boolean>(false, Object.is, "isUserSpeaking");

export const isVoiceTypingActive = (): boolean => isActive.get();
export const setUserSpeaking = (isSpeaking: boolean): void => isUserSpeaking.set(isSpeaking);
export const setVoiceTypingActiveWithoutRefresh = (value: boolean): void => isActive.set(value);

/** Begins or ends typing by voice. What was heard so far stands in the text before that. */
export function setVoiceTypingActive(value: boolean): void {
  const line = FocusManager.getFocusedElementId()?.findLast(({ type }) => type === FocusContext.HierarchyEditorTreeZib);
  if (line?.key) focusedEditor().refresh(line.key);
  isActive.set(value);
}

/** When dictation ends without a word, or the caret goes where nothing can be dictated. */
export function hideVoiceTypingCursor(): void {
  voiceTypingCursor()?.style.setProperty("display", "none");
}

function voiceTypingCursor(): HTMLElement | null {
  return globalThis.document?.querySelector(".voice-typing-cursor-container");
}

Tracker.autorun(() => {
  const isSilent = !isUserSpeaking.get();
  voiceTypingCursor()?.classList.toggle("voice-typing-animation-disabled", isSilent);
}, "isUserSpeakingTracker");
