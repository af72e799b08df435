import dayjs from "dayjs";
import { type ReactElement, useEffect, useRef, useState } from "react";
import type { AiCallDebugRecord } from "#client/ai_calls/calls/call_records.ts";
import { pages } from "#client/model/decks/needs.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { readEventStream } from "#client/storage/backend/event_stream.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { CloseIcon, SidebarSearchIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { adminPost } from "../requests.ts";
import type { AdminScreenProps } from "../screens.ts";
import { ConsoleSectionLabel, ModelConfigEditor, newModelConfig, PromptEditor } from "./console_prompt.tsx";
import { type Baseline, ResultView } from "./console_results.tsx";
import {
  type AiConsoleRun,
  type ConsolePrompt,
  type ConsoleResult,
  type ModelConfig,
  type OlderConsoleRun,
  stripLargeDraftImages,
  upgradeAiConsoleRun,
  withAiConsoleRunStore,
} from "./console_runs.ts";

/** The console in the pages for staff: its address names the run that is shown. */
export function AiConsolePage({ runId }: AdminScreenProps): ReactElement {
  return <AIPlayground syncRunWithUrl runId={runId} />;
}

interface Draft {
  prompt: ConsolePrompt;
  configs: readonly ModelConfig[];
}

const DRAFT_KEY = "adminAiConsoleDraft";
const DRAFT_PAUSE_MS = 500;
const emptyPrompt: ConsolePrompt = {
  systemPrompt: "",
  messages: [{ role: "user", parts: [{ type: "text", text: "" }] }],
  responseSchema: "",
  googleSearchGrounding: false,
};

/** Opens the console with this prompt, to be changed and asked again. */
function openInAiConsole(prompt: Partial<ConsolePrompt>): void {
  keepDraft({ prompt: { ...emptyPrompt, ...prompt }, configs: [newModelConfig()] });
  pages().open("Admin", {}, { panel: "aiConsole" });
}

/** The words that a call has sent, as the backend puts them together. */
export async function openCallInAiConsole({ promptName, payload }: Pick<AiCallDebugRecord, "payload" | "promptName">) {
  try {
    const text = await adminPost("/ai/get_text_prompt", { promptName, payload });
    const message = { role: "user", parts: [{ type: "text", text: String(text?.payload ?? "") }] } as const;
    openInAiConsole({ systemPrompt: String(text?.prompt ?? ""), messages: [message] });
  } catch (error) {
    toast.error(messageOf(error));
  }
}

function readDraft(): Draft {
  try {
    const draft = JSON.parse(readLocalStorage(DRAFT_KEY) ?? "") as Draft;
    if (Array.isArray(draft.prompt.messages) && draft.configs.length > 0) return draft;
  } catch {
    // There is none yet, or it is of another form.
  }
  return { prompt: emptyPrompt, configs: [newModelConfig()] };
}

function keepDraft(draft: Draft): void {
  try {
    localStorageIfAny()?.setItem(DRAFT_KEY, JSON.stringify(stripLargeDraftImages(draft)));
  } catch (error) {
    console.warn("The draft of the AI console is too large to be kept", error);
  }
}

interface AIPlaygroundProps {
  /** The address leads to the shown run, and the run follows the address. */
  syncRunWithUrl?: boolean;
  runId?: string;
}

/** A prompt, asked of one model or of several side by side. */
function AIPlayground({ syncRunWithUrl, runId }: AIPlaygroundProps): ReactElement {
  const [draft, setDraft] = useState(readDraft);
  const [run, setRun] = useState<AiConsoleRun>();
  const [savedRuns, setSavedRuns] = useState<readonly AiConsoleRun[]>([]);
  const [baseline, setBaseline] = useState<Baseline>();
  const asking = useRef<AbortController>(undefined);
  const shownId = useRef<string>(undefined);
  const { prompt, configs } = draft;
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
  useEffect(() => {
    const timer = setTimeout(() => keepDraft(draft), DRAFT_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [draft]);
  // Whoever leaves within the pause has written it too.
  const latestDraft = useLatestRef(draft);
  useEffect(() => () => keepDraft(latestDraft.current), [latestDraft]);

  const show = (shown: AiConsoleRun | undefined) => {
    shownId.current = shown?.id;
    setRun(shown);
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
    if (!runId || runId === shownId.current) return;
    withAiConsoleRunStore<AiConsoleRun | OlderConsoleRun | undefined>("readonly", (store) => store.get(runId)).then(
      (record) => (record ? open(upgradeAiConsoleRun(record)) : toast.error("This run is not kept here.")),
      tellOf,
    );
  }, [runId]);

  const start = async () => {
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
    const results = [...started.results];
    shownId.current = started.id;
    setRun(started);
    await save(started);
    if (syncRunWithUrl) goTo(started.id);
    await Promise.all(
      results.map(async (begun, i) => {
        const take = (result: ConsoleResult) => {
          results[i] = result;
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
  return (
    <div className="grid grid-cols-1 gap-6 text-ui lg:grid-cols-[minmax(0,1fr)_220px]">
      <div className="flex min-w-0 flex-col gap-5">
        <PromptEditor prompt={prompt} onChange={(changed) => setDraft({ ...draft, prompt: changed })} />
        <div className="flex flex-col items-start gap-2">
          <ConsoleSectionLabel>Models</ConsoleSectionLabel>
          {configs.map((config, i) => (
            <ModelConfigEditor
              key={config.id}
              config={config}
              onChange={(changed) => setDraft({ ...draft, configs: configs.with(i, changed) })}
              onRemove={configs.length > 1 ? () => setDraft({ ...draft, configs: configs.toSpliced(i, 1) }) : undefined}
            />
          ))}
          <Button
            size="small"
            onClick={() => setDraft({ ...draft, configs: [...configs, newModelConfig(configs.length)] })}
          >
            Add model
          </Button>
        </div>
        <div className="flex gap-2">
          <Button kind="primary" isLoading={isRunning} onClick={() => void start()}>
            Run
          </Button>
          {isRunning && <Button onClick={() => asking.current?.abort()}>Stop</Button>}
          <Button
            kind="quiet"
            onClick={() => {
              show(undefined);
              setDraft({ prompt: emptyPrompt, configs });
            }}
          >
            New prompt
          </Button>
        </div>
        {run && (
          <div className="grid grid-cols-[repeat(auto-fit,minmax(320px,1fr))] items-start gap-4">
            {run.results.map((result) => (
              <ResultView
                key={result.config.id}
                id={`${run.id} ${result.config.id}`}
                result={result}
                baseline={baseline}
                onBaseline={setBaseline}
              />
            ))}
          </div>
        )}
      </div>
      <SavedRuns
        runs={savedRuns}
        shownId={run?.id}
        onOpen={(saved) => {
          // The address may name it already, from before a new prompt was begun.
          if (saved.id !== shownId.current) open(saved);
          if (syncRunWithUrl) goTo(saved.id);
        }}
        onRemove={(id) => void remove(id).catch(tellOf)}
      />
    </div>
  );
}

const TITLE_LENGTH = 60;

function titleOf({ messages, systemPrompt }: ConsolePrompt): string {
  const texts = messages.flatMap(({ parts }) => parts.map((part) => (part.type === "text" ? part.text.trim() : "")));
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
    return signal.aborted ? end({ status: "stopped" }) : end({ status: "error", error: messageOf(error) });
  }
}

interface SavedRunsProps {
  runs: readonly AiConsoleRun[];
  shownId: string | undefined;
  onOpen(run: AiConsoleRun): void;
  onRemove(id: string): void;
}

function SavedRuns({ runs, shownId, onOpen, onRemove }: SavedRunsProps): ReactElement {
  const [query, setQuery] = useState("");
  const words = query.trim().toLowerCase();
  const found = runs.filter(({ title, prompt }) => `${title} ${prompt.systemPrompt}`.toLowerCase().includes(words));
  return (
    <aside aria-label="Earlier runs" className="flex min-w-0 flex-col gap-2">
      <ConsoleSectionLabel detail={runs.length}>Earlier runs</ConsoleSectionLabel>
      <TextField
        icon={SidebarSearchIcon}
        aria-label="Search runs"
        placeholder="Search runs"
        value={query}
        onChange={setQuery}
      />
      <ul className="flex flex-col gap-0.5">
        {found.map((run) => (
          <li key={run.id} className="group flex items-center rounded-sm hover:zq-clr-background-tertiary">
            <button
              type="button"
              aria-current={run.id === shownId || undefined}
              className="min-w-0 flex-1 px-2 py-1 text-left aria-[current]:font-medium"
              onClick={() => onOpen(run)}
            >
              <span className="block truncate">{run.title}</span>
              <span className="block text-xs zq-clr-content-tertiary">
                {dayjs(run.createdAt).format("MMM D, HH:mm")}
              </span>
            </button>
            <IconButton
              icon={CloseIcon}
              label="Delete run"
              size="small"
              className="opacity-0 focus-visible:opacity-100 group-hover:opacity-100"
              onClick={() => onRemove(run.id)}
            />
          </li>
        ))}
      </ul>
      {found.length === 0 && (
        <p className="text-sm zq-clr-content-tertiary">None yet. They are kept in this browser.</p>
      )}
    </aside>
  );
}
