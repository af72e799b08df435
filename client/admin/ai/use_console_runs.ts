/*
 * Keeps the runs of the AI console: the one on screen in React state, all of them in the run
 * store. Starting a run saves it, asks every configuration at the same time, and saves it again
 * once all have ended. Streamed text flows from the model request into that run's results, and on
 * to the screen only while the run is shown. Two refs carry what callbacks from older renders must
 * read fresh: the id of the shown run and the controller that stops the latest requests.
 */
import { useEffect, useRef, useState } from "react";
import { pages } from "#client/model/decks/needs.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { readEventStream } from "#client/storage/backend/event_stream.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { type ConsoleDraft, emptyPrompt } from "./console_draft.ts";
import {
  type AiConsoleRun,
  type ConsolePrompt,
  type ConsoleResult,
  type OlderConsoleRun,
  upgradeAiConsoleRun,
  withAiConsoleRunStore,
} from "./console_runs.ts";

export interface AIPlaygroundProps {
  /** The address leads to the shown run, and the run follows the address. */
  syncRunWithUrl?: boolean;
  runId?: string;
}

/** The run on screen, and the earlier ones. To open one takes its prompt into the draft. */
export function useConsoleRuns(
  { syncRunWithUrl, runId }: AIPlaygroundProps,
  { prompt, configs }: ConsoleDraft,
  setDraft: (draft: ConsoleDraft) => void,
) {
  const [run, setRun] = useState<AiConsoleRun>();
  const [savedRuns, setSavedRuns] = useState<readonly AiConsoleRun[]>([]);
  const asking = useRef<AbortController>(undefined);
  // A ref and not state, since answers still streaming in hold on to the render they were started
  // from and would compare with an old id.
  const shownId = useRef<string>(undefined);
  const isRunning = run?.results.some(({ status }) => status === "running") ?? false;

  const loadRuns = async () => {
    const records = await withAiConsoleRunStore<(AiConsoleRun | OlderConsoleRun)[]>("readonly", (store) =>
      store.getAll(),
    );
    setSavedRuns(records.map(upgradeAiConsoleRun).sort((a, b) => b.createdAt - a.createdAt));
  };
  const tellOf = (error: unknown) => toast.error(messageOf(error));
  /** A full disk keeps nobody from asking. */
  const save = async (changed: AiConsoleRun) => {
    // A failure is told and swallowed here, so a run goes on when it cannot be stored.
    try {
      await withAiConsoleRunStore("readwrite", (store) => store.put(changed));
      await loadRuns();
    } catch (error) {
      tellOf(error);
    }
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: once
  useEffect(() => {
    loadRuns().catch(tellOf);
    return () => asking.current?.abort();
  }, []);

  const show = (shown: AiConsoleRun | undefined) => {
    shownId.current = shown?.id;
    setRun(shown);
    // Clearing the screen leaves the draft as it is; only a run that is shown replaces it.
    if (shown) setDraft({ prompt: shown.prompt, configs: shown.results.map(({ config }) => config) });
  };
  const goTo = (id: string) => pages().open("Admin", {}, { panel: "aiConsole", run: id });
  const open = (saved: AiConsoleRun) => {
    // Of a run that was left in the middle, no more will come.
    const results = saved.results.map((result) => (result.status === "running" ? stopped(result) : result));
    show({ ...saved, results });
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the address changes
  useEffect(() => {
    // A run started or opened here has set the shown id before the address changes. Without this
    // check the stored copy would be loaded over the live run, and its running results would turn
    // into stopped ones.
    if (!runId || runId === shownId.current) return;
    withAiConsoleRunStore<AiConsoleRun | OlderConsoleRun | undefined>("readonly", (store) => store.get(runId)).then(
      (record) => (record ? open(upgradeAiConsoleRun(record)) : toast.error("This run is not kept here.")),
      tellOf,
    );
  }, [runId]);

  const start = async () => {
    // A new run ends the requests of the one before; only one controller is held at a time.
    asking.current?.abort();
    const controller = new AbortController();
    asking.current = controller;
    const createdAt = Date.now();
    const started: AiConsoleRun = {
      id: crypto.randomUUID(),
      title: titleOf(prompt),
      createdAt,
      prompt,
      results: configs.map((config) => ({ config, status: "running", output: "", startedAt: createdAt })),
    };
    // Each request writes to its own place in this list, whether or not the run is on screen, so
    // the last save has every result.
    const results = [...started.results];
    shownId.current = started.id;
    setRun(started);
    // Stored before the address names it and while still running, so a run that is left in the
    // middle can be found again.
    await save(started);
    if (syncRunWithUrl) goTo(started.id);
    await Promise.all(
      results.map(async (begun, i) => {
        const take = (result: ConsoleResult) => {
          results[i] = result;
          // A fresh array each time, since the list itself is changed in place and React compares
          // by identity.
          if (shownId.current === started.id) setRun({ ...started, results: [...results] });
        };
        take(await askModel(prompt, begun, controller.signal, take));
      }),
    );
    await save({ ...started, results });
  };
  const remove = async (id: string) => {
    await withAiConsoleRunStore("readwrite", (store) => store.delete(id));
    if (shownId.current === id) show(undefined);
    await loadRuns();
  };

  return {
    ...{ run, savedRuns, isRunning, start },
    // Stopped requests end normally with the text they have so far, and the run is then saved by
    // the start that began it.
    stop: () => asking.current?.abort(),
    openSaved(saved: AiConsoleRun): void {
      // The address may name it already, from before a new prompt was begun.
      if (saved.id !== shownId.current) open(saved);
      if (syncRunWithUrl) goTo(saved.id);
    },
    remove: (id: string) => void remove(id).catch(tellOf),
    beginNewPrompt(): void {
      // Requests of the former run go on and are still saved at their end; they just no longer
      // reach the screen.
      show(undefined);
      setDraft({ prompt: emptyPrompt, configs });
    },
  };
}

const TITLE_LENGTH = 60;

function titleOf({ messages, systemPrompt }: ConsolePrompt): string {
  const texts = messages.flatMap(({ parts }) => parts.map((part) => (part.type === "text" ? part.text.trim() : "")));
  // The first text that is not blank gives the title, then the system prompt. The fallback stands
  // after the cut, so it also serves when both are empty.
  return (texts.find((text) => text !== "") ?? systemPrompt.trim()).slice(0, TITLE_LENGTH) || "Untitled";
}

const stopped = (result: ConsoleResult): ConsoleResult => ({ ...result, status: "stopped" });

/** Never fails: how it went stands in the result. */
async function askModel(
  prompt: ConsolePrompt,
  begun: ConsoleResult,
  signal: AbortSignal,
  onChange: (result: ConsoleResult) => void,
): Promise<ConsoleResult> {
  let result = begun;
  // Reads the result at the time of the call, so text that came before a stop or an error is kept.
  const end = (fields: Partial<ConsoleResult>) => ({ ...result, ...fields, finishedAt: Date.now() });
  try {
    const done = await readEventStream("/admin/ai_console/run", {
      data: { prompt, config: begun.config },
      signal,
      onEvent({ t, text }) {
        if (typeof text !== "string") return;
        if (t === "text") result = { ...result, output: result.output + text };
        else if (t === "thinking") result = { ...result, reasoning: (result.reasoning ?? "") + text };
        onChange(result);
      },
    });
    return end({ status: "done", usage: done.usage });
  } catch (error) {
    // A stop also arrives here as an exception; only the signal tells it from a real failure.
    return signal.aborted ? end({ status: "stopped" }) : end({ status: "error", error: messageOf(error) });
  }
}
