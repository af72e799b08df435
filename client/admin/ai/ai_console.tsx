/*
 * Lets staff put a prompt to one or several model configurations and compare the results, with
 * earlier runs in a list beside them. The draft, made of the prompt and the configurations, is the
 * state that the editors change, while `useConsoleRuns` starts, stops and keeps the runs. Other
 * places can bring a prompt here: they store it as the draft and then open the page.
 */
import dayjs from "dayjs";
import { type ReactElement, useState } from "react";
import type { AiCallDebugRecord } from "#client/ai_calls/calls/call_records.ts";
import { pages } from "#client/model/decks/needs.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { CloseIcon, SidebarSearchIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { adminPost } from "../requests.ts";
import type { AdminScreenProps } from "../screens.ts";
import { emptyPrompt, keepDraft, useConsoleDraft } from "./console_draft.ts";
import { ConsoleSectionLabel, ModelConfigEditor, newModelConfig, PromptEditor } from "./console_prompt.tsx";
import { type Baseline, ResultView } from "./console_results.tsx";
import type { AiConsoleRun, ConsolePrompt } from "./console_runs.ts";
import { type AIPlaygroundProps, useConsoleRuns } from "./use_console_runs.ts";

/** The console in the pages for staff: its address names the run that is shown. */
export function AiConsolePage({ runId }: AdminScreenProps): ReactElement {
  return <AIPlayground syncRunWithUrl runId={runId} />;
}

/** Opens the console with this prompt, to be changed and asked again. */
function openInAiConsole(prompt: Partial<ConsolePrompt>): void {
  // The draft is stored before the page opens, so that the console finds it when it mounts. What
  // the caller leaves out comes from `emptyPrompt`, and the draft begins with a single model.
  keepDraft({ prompt: { ...emptyPrompt, ...prompt }, configs: [newModelConfig()] });
  pages().open("Admin", {}, { panel: "aiConsole" });
}

/** The words that a call has sent, as the backend puts them together. */
export async function openCallInAiConsole({ promptName, payload }: Pick<AiCallDebugRecord, "payload" | "promptName">) {
  // Both the request and the opening are inside the `try`: when the backend refuses, the error
  // shows as a toast, and neither the draft nor the page changes.
  try {
    const text = await adminPost("/ai/get_text_prompt", { promptName, payload });
    // An answer without a payload becomes an empty text; `String` alone would turn it into the
    // word "undefined". The whole payload goes in as one message of the user.
    const message = { role: "user", parts: [{ type: "text", text: String(text?.payload ?? "") }] } as const;
    openInAiConsole({ systemPrompt: String(text?.prompt ?? ""), messages: [message] });
  } catch (error) {
    toast.error(messageOf(error));
  }
}

/** A prompt, asked of one model or of several side by side. */
function AIPlayground(props: AIPlaygroundProps): ReactElement {
  const [draft, setDraft] = useConsoleDraft();
  // Kept here, above the single results, so that all of them are compared with the same one. It is
  // not part of the draft or of a run, and is gone when the console unmounts.
  const [baseline, setBaseline] = useState<Baseline>();
  // The hook gets the setter along with the draft, as its actions may replace what is being
  // edited.
  const { run, isRunning, ...runs } = useConsoleRuns(props, draft, setDraft);
  const { prompt, configs } = draft;

  // Changes go through `with` and `toSpliced`, which return new arrays, so React sees a new draft
  // and the old one stays as it was. With one model left, no `onRemove` is passed, and so the list
  // cannot become empty here. A result's id joins the run and the configuration, as in "r1 c2",
  // which tells apart the results that one configuration gave in different runs.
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
          <Button kind="primary" isLoading={isRunning} onClick={() => void runs.start()}>
            Run
          </Button>
          {isRunning && <Button onClick={runs.stop}>Stop</Button>}
          <Button kind="quiet" onClick={runs.beginNewPrompt}>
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
      <SavedRuns runs={runs.savedRuns} shownId={run?.id} onOpen={runs.openSaved} onRemove={runs.remove} />
    </div>
  );
}

interface SavedRunsProps {
  runs: readonly AiConsoleRun[];
  shownId: string | undefined;
  /**
   * Opening takes the whole run, since its prompt and results are needed; removing needs no more
   * than the id.
   */
  onOpen(run: AiConsoleRun): void;
  onRemove(id: string): void;
}

function SavedRuns({ runs, shownId, onOpen, onRemove }: SavedRunsProps): ReactElement {
  const [query, setQuery] = useState("");
  // The query is one phrase, not a set of words: "red cell" does not find "cell red". An empty
  // query is contained in any text and so leaves the full list.
  const words = query.trim().toLowerCase();
  // Title and system prompt are searched, without regard to case; the messages of a prompt are
  // not.
  const found = runs.filter(({ title, prompt }) => `${title} ${prompt.systemPrompt}`.toLowerCase().includes(words));
  // The number beside the heading counts all runs, whatever the search has left. The button that
  // deletes a run is merely transparent until the row is hovered or the button has keyboard focus:
  // it keeps its place, so nothing shifts, and it can be reached with the Tab key.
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
              className="min-w-0 flex-1 px-2 py-1 text-start aria-[current]:font-medium"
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
