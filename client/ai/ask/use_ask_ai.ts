import { useEffect, useRef, useState } from "react";
import { makeCardsOfNotes } from "#client/ai/cards/cards_of_notes.ts";
import { dispatchAiCallError, toAiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import { runAIDecisionCallAsync } from "#client/ai_calls/calls/decisions.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { isWritingOutside } from "#client/ui/focus/writing_outside.ts";
import { useKeptDraft } from "#client/ui/hooks/use_kept_draft.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { tutorQuestions } from "../needs.ts";
import { type AskedNotes, type AssistantReply, runAskAiAssistant } from "./asked_notes.ts";
import type { AskedRows } from "./asked_rows.ts";
import type { ReplyLine } from "./reply_lines.ts";

/** The newest first. */
const lastUsedAIPrompts = createSetting<{ text: string; savedZibId?: string }[]>({
  key: "lastUsedAIPrompts",
  syncType: SettingSyncType.Sync,
  defaultValue: [],
});
const MOST_REQUESTS = 10;

const SHOWN_EVERY_MS = 100;

type State =
  | { step: "query" }
  | { step: "writing"; lines: readonly ReplyLine[] }
  | { step: "written"; reply: AssistantReply; lines: readonly ReplyLine[] }
  | { step: "failed"; lines: readonly ReplyLine[] };

interface AskOptions {
  asked: AskedNotes;
  rows: AskedRows;
  /** `keepsChanges`: the lines show them until they have been made. */
  onClose(keepsChanges?: boolean): void;
}

/** From what somebody wants to have done with their lines to what a model makes of them. */
export function useAskAi({ asked, onClose, rows }: AskOptions) {
  /** Who looks something up in the notes comes back to it. */
  const [typed, setTyped] = useKeptDraft("askAi");
  /** What was asked. */
  const [request, setRequest] = useState("");
  const [state, setState] = useState<State>({ step: "query" });
  const run = useRef<AbortController>(undefined);
  /** What has failed, as it was asked. */
  const again = useRef(async () => {});
  const earlier = lastUsedAIPrompts.useHook();
  useEffect(() => () => run.current?.abort(), []);

  const write = async (prompt: string) => {
    again.current = () => write(prompt);
    const call = new AbortController();
    run.current = call;
    let lines: readonly ReplyLine[] = [];
    let timer: ReturnType<typeof setTimeout> | undefined;
    setState({ step: "writing", lines });
    try {
      const reply = await runAskAiAssistant(asked, prompt, {
        signal: call.signal,
        onMessage(written) {
          lines = written;
          timer ??= setTimeout(() => {
            timer = undefined;
            setState({ step: "writing", lines });
          }, SHOWN_EVERY_MS);
        },
      });
      clearTimeout(timer);
      // Taken over, an empty one would delete the lines.
      setState(hasText(reply.lines) ? { step: "written", reply, lines: reply.lines } : { step: "failed", lines: [] });
    } catch {
      if (!call.signal.aborted) setState({ step: "failed", lines });
    } finally {
      clearTimeout(timer);
    }
  };

  const submit = async (text: string) => {
    const prompt = text.trim();
    if (!prompt) return;
    again.current = () => submit(prompt);
    setRequest(prompt);
    setTyped("");
    setState({ step: "writing", lines: [] });
    const others = earlier.filter((each) => each.text !== prompt);
    void lastUsedAIPrompts.set([{ text: prompt }, ...others].slice(0, MOST_REQUESTS), NOT_FOR_UNDO);
    const call = new AbortController();
    run.current = call;
    const route = await routeOf(prompt, asked, call.signal);
    // Who has discarded it wants nothing of it any more.
    if (call.signal.aborted) return;
    if (route === undefined) setState({ step: "failed", lines: [] });
    else if (route === "flashcards" || route === "quiz") {
      await open(prompt, () => makeCardsOfNotes(asked.outermost, { mode: route }));
    } else if (route === "question" && Tracker.nonreactive(() => tutorQuestions().isOffered())) {
      await open(prompt, async () => tutorQuestions().ask(prompt, await asked.readText(), asked.outermost[0]));
    } else await write(prompt);
  };

  /** In place of the popup. Whoever writes elsewhere by now opens it when they are ready. */
  const open = async (prompt: string, run: () => Promise<unknown>) => {
    const isElsewhere = isWritingOutside(null);
    onClose();
    if (!isElsewhere) await run();
    else toast.info(prompt, { autoClose: false, action: { label: translate("Continue"), run: () => void run() } });
  };

  const accept = async (change: (lines: readonly ReplyLine[]) => Promise<void>) => {
    if (state.step !== "written") return;
    onClose(true);
    try {
      await change(state.reply.lines);
      if (asked.added) await rows.tellWhereAdded(asked.added);
    } catch (error) {
      console.error("What AI wrote could not be taken over", error);
      toast.error(translate("The lines could not be changed. Please try again."));
    } finally {
      rows.clear();
    }
  };

  /** What was written into the lines since the answer came, perhaps in another window, would go with them. */
  const replace = async () =>
    asked.isUnchanged() ? accept((lines) => asked.replaceWith(lines)) : setState({ ...state });
  return {
    ...{ accept, earlier, replace, request, setRequest, setTyped, state, submit, typed, write },
    isWhole: state.step === "written" && !state.reply.wasCut && asked.isUnchanged(),
    tryAgain: () => void again.current(),
  };
}

const hasText = (lines: readonly ReplyLine[]): boolean =>
  lines.some(({ text, children }) => text !== "" || hasText(children));

/** What the person means: a question, cards, or an edit. Nothing when nobody could say, which is told. */
async function routeOf(command: string, asked: AskedNotes, signal: AbortSignal): Promise<string | undefined> {
  const promptName = "ask_ai_command_route";
  try {
    const call = { promptName, feature: AiFeature.AskAi, args: { command }, about: asked.about, signal };
    return (await runAIDecisionCallAsync(call)).answers.route?.choice ?? "edit";
  } catch (error) {
    if (!signal.aborted) dispatchAiCallError(toAiCallError(error), { promptName });
    return undefined;
  }
}
