/*
 * Holds the prompt and model settings being edited in React state and mirrors them to local
 * storage. The state starts from the stored copy, or from a fresh prompt with one model. Changes
 * are written after a pause and once more on unmount.
 */
import { useEffect, useState } from "react";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { newModelConfig } from "./console_prompt.tsx";
import { type ConsolePrompt, type ModelConfig, stripLargeDraftImages } from "./console_runs.ts";

export interface ConsoleDraft {
  prompt: ConsolePrompt;
  configs: readonly ModelConfig[];
}

const DRAFT_KEY = "adminAiConsoleDraft";
const DRAFT_PAUSE_MS = 500;
export const emptyPrompt: ConsolePrompt = {
  systemPrompt: "",
  messages: [{ role: "user", parts: [{ type: "text", text: "" }] }],
  responseSchema: "",
  googleSearchGrounding: false,
};

/** What somebody writes in the console, which is there again the next time. */
export function useConsoleDraft() {
  const [draft, setDraft] = useState(readDraft);
  useEffect(() => {
    // Each change clears the timer before it, so quick typing ends in one write, 500 ms after the
    // last key.
    const timer = setTimeout(() => keepDraft(draft), DRAFT_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [draft]);
  // Whoever leaves within the pause has written it too.
  const latestDraft = useLatestRef(draft);
  useEffect(() => () => keepDraft(latestDraft.current), [latestDraft]);
  return [draft, setDraft] as const;
}

function readDraft(): ConsoleDraft {
  try {
    const draft = JSON.parse(readLocalStorage(DRAFT_KEY) ?? "") as ConsoleDraft;
    // The cast above checks nothing. A stored value without `prompt` throws here and lands in the
    // catch; one without configs falls through to the fresh draft.
    if (Array.isArray(draft.prompt.messages) && draft.configs.length > 0) return draft;
  } catch {
    // There is none yet, or it is of another form.
  }
  return { prompt: emptyPrompt, configs: [newModelConfig()] };
}

export function keepDraft(draft: ConsoleDraft): void {
  try {
    localStorageIfAny()?.setItem(DRAFT_KEY, JSON.stringify(stripLargeDraftImages(draft)));
  } catch (error) {
    console.warn("The draft of the AI console is too large to be kept", error);
  }
}
