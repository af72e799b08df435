/*
 * Shows a debug record of AI work as tracks of entries, with totals, a filter by prompt and
 * actions on single calls. The record sits in one module-level variable, which is filled either by
 * showAiDebugInfo from elsewhere or by the ID field on the page, and the page renders again from
 * it. Each render parses the record, narrows it to the chosen prompt and hands the same narrowed
 * tracks to the totals and to the list. Prompt details are not in the record: the calls look them
 * up by name through a context that shares one map for the whole page.
 */
import dayjs from "dayjs";
import { createContext, type ReactElement, type ReactNode, useCallback, useContext, useState } from "react";
import { getAIPromptInfo } from "#client/ai_calls/models/prompt_info.ts";
import { pages } from "#client/model/decks/needs.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { LazyKeyedMap } from "#client/runtime/values/lazy_keyed_map.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { JsonViewer } from "#client/ui/display/json_viewer.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { AlertTriangleIcon, CopyReferenceIcon, TrashIcon } from "#client/ui/icons/icons.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { Menu } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { parseIfJson } from "#libs/shared/http_request.ts";
import { AdminSectionButton } from "../cells/admin_sections.tsx";
import { formatCount } from "../cells/percents.ts";
import { adminPost } from "../requests.ts";
import { openCallInAiConsole } from "./ai_console.tsx";
import { toDollars } from "./ai_usage.ts";
import { copyWithToast } from "./copying.tsx";
import {
  costOf,
  type DebugEntry,
  type DebuggedPromptCall,
  type DebugTrack,
  groupAiDebugInfo,
  promptCallsIn,
  sumDebuggedCalls,
  truncationText,
} from "./debug_info.ts";
import { OutputDiffView } from "./output_diff_view.tsx";
import { PayloadSection } from "./payloads.tsx";

/**
 * Held outside the component, so the record outlives the page being closed and opened again.
 */
const shownRecord = new ReactiveVar<unknown>(undefined, Object.is, "shownAiDebugInfo");

/** Opens the page below with what the backend has kept of a longer work. It stays there until another record is shown. */
export function showAiDebugInfo(record: unknown): void {
  // The record is set before the page opens, so that its first render already has it.
  shownRecord.set(record);
  pages().open("Admin", {}, { panel: "aiDebugInfo" });
}

/** By the id under which the backend keeps it. */
export async function loadAiDebugInfo(id: string): Promise<unknown> {
  const answer = await adminPost("/ai_debug_info/get_info_for_id", { id });
  // A missing answer turns into a plain string here instead of failing, and the check below then
  // deals with it.
  const record = parseIfJson(String(answer?.debugInfo));
  // A record has to be an object or a list; a string or undefined is reported as an ID that
  // nothing is kept under.
  if (typeof record !== "object") throw new Error("There is no such debug record.");
  return record;
}

/**
 * The value of the select that means no filter. It is also what the page falls back to when the
 * chosen prompt does not occur in the record.
 */
const ALL_PROMPTS = "";

/** A record may hold hundreds of calls of the same prompt: the backend is asked once. */
const loadPromptInfo = (promptName: string) => getAIPromptInfo(promptName).catch(() => undefined);
/**
 * The default is the plain loader, which asks anew each time. Calls share answers only below the
 * provider that the page sets up.
 */
const PromptInfos = createContext(loadPromptInfo);

/**
 * The map is made once per mounted page, by the initializer of useState. The returned function
 * keeps its identity between renders, which matters because each call lists it as a dependency of
 * its loading: a new function per render would start the lookup over and over. A failed lookup
 * arrives as undefined, so it does not break the page.
 */
function useKeptPromptInfos(): typeof loadPromptInfo {
  const [infos] = useState(() => new LazyKeyedMap(loadPromptInfo));
  return useCallback((promptName) => infos.get(promptName), [infos]);
}

/** Every call of a longer work with AI: what went in, what came out, what it cost. */
export function AiDebugInfoDisplay(): ReactElement {
  const record = shownRecord.useHook();
  const loadInfo = useKeptPromptInfos();
  const [promptName, setPromptName] = useState(ALL_PROMPTS);
  const all = groupAiDebugInfo(record);
  // Taken from the whole record and not from the narrowed tracks, or choosing one prompt would
  // remove all the others from the select.
  const names = [...new Set(promptCallsIn(all).map((call) => call.promptName))];
  // The choice outlives a change of record but applies only where the name occurs. With "a"
  // chosen, a record that has just "b" is shown in full, and a later one with "a" is filtered
  // again.
  const chosen = names.includes(promptName) ? promptName : ALL_PROMPTS;
  const tracks = chosen === ALL_PROMPTS ? all : onlyPrompt(all, chosen);
  return (
    <div className="flex flex-col gap-4 text-ui">
      <RecordField />
      {record === undefined ? (
        <p className="zq-clr-content-tertiary">A run of the curriculum opens its record here, too.</p>
      ) : (
        <>
          <div className="flex items-center gap-2">
            Filter by Prompt:
            <Select
              aria-label="Filter by Prompt"
              options={[
                { value: ALL_PROMPTS, label: "All Prompts" },
                ...names.map((name) => ({ value: name, label: name })),
              ]}
              value={chosen}
              onChange={setPromptName}
            />
          </div>
          <Totals calls={promptCallsIn(tracks)} />
          {tracks.length === 0 && <p className="zq-clr-content-tertiary">This record is empty.</p>}
          <PromptInfos value={loadInfo}>
            {tracks.map((track, i) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: names may come twice
              <Track key={i} {...track} />
            ))}
          </PromptInfos>
        </>
      )}
    </div>
  );
}

/**
 * Leaves only the calls of one prompt: logs, diffs and other entries go as well, and so does a
 * track that has nothing left. Two tracks with the prompts "a", "b" and "b" become a single track
 * with one call when "a" is chosen.
 */
function onlyPrompt(tracks: readonly DebugTrack[], promptName: string): DebugTrack[] {
  return tracks
    .map(({ name, debugInfos }) => ({
      name,
      debugInfos: debugInfos.filter((each) => each.type === "prompt_call" && each.promptName === promptName),
    }))
    .filter(({ debugInfos }) => debugInfos.length > 0);
}

function RecordField(): ReactElement {
  const [id, setId] = useState("");
  const load = async () => {
    try {
      // The variable is set only after the loading has succeeded, so a wrong ID leaves the record
      // on screen as it was and just shows a toast.
      shownRecord.set(await loadAiDebugInfo(id.trim()));
    } catch (error) {
      toast.error(messageOf(error));
    }
  };
  return (
    <div className="flex items-end gap-2">
      <TextField label="Debug record ID" value={id} onChange={setId} className="w-80" />
      <AdminSectionButton text="Load record" disabled={id.trim() === ""} action={load} />
    </div>
  );
}

/**
 * Single calls can cost a small part of a cent, so four decimals are kept: 0.00123 dollars reads
 * as $0.0012.
 */
const dollars = (millicents: number) => `$${toDollars(millicents).toFixed(4)}`;
/**
 * An unknown cost gets a dash, since $0.0000 would say that the call was free.
 */
const dollarsIfKnown = (millicents: number | undefined) => (millicents === undefined ? "–" : dollars(millicents));

/**
 * Gets the calls that are left after filtering, so the figures follow the chosen prompt. Calls
 * with paused cost tracking are among the total prompts but add nothing to costs and tokens.
 */
function Totals({ calls }: { calls: readonly DebuggedPromptCall[] }): ReactElement {
  const sums = sumDebuggedCalls(calls);
  const figures = [
    ["Total Cost:", dollars(sums.costInMillicents)],
    ["Total Prompts:", formatCount(sums.numPrompts)],
    ["Total System Cost:", dollars(sums.systemCostInMillicents)],
    ["Total Input Cost:", dollars(sums.inputCostInMillicents)],
    ["Total Output Cost:", dollars(sums.outputCostInMillicents)],
    ["Total System Tokens:", formatCount(sums.systemTokens)],
    ["Total Input Tokens:", formatCount(sums.inputTokens)],
    ["Total Output Tokens:", formatCount(sums.outputTokens)],
  ];
  return (
    <dl className="flex flex-wrap gap-x-6 gap-y-1">
      {figures.map(([label, value]) => (
        <div key={label} className="flex gap-1.5">
          <dt className="zq-clr-content-secondary">{label}</dt>
          <dd className="font-medium tabular-nums">{value}</dd>
        </div>
      ))}
    </dl>
  );
}

/**
 * Logs and diffs have no extraInfo in their parsed form, so they never count as errors; prompt
 * calls and json entries can.
 */
const isError = (entry: DebugEntry) => "extraInfo" in entry && entry.extraInfo?.isError === true;

/** Work that nobody counted the costs of is folded, unless something went wrong in it. */
function Track({ name, debugInfos }: DebugTrack): ReactElement {
  // One paused call is enough to make the whole track count as paused.
  const isPaused = debugInfos.some((each) => each.type === "prompt_call" && each.hasPausedCostTracking);
  // This value counts only when the track is mounted; from then on the button decides. A track
  // with a paused call starts folded, but if any of its entries is an error it starts open, so
  // that the failure is seen.
  const [isOpen, setOpen] = useState(!isPaused || debugInfos.some(isError));
  return (
    <section className="flex flex-col gap-2">
      <button
        type="button"
        aria-expanded={isOpen}
        className="self-start font-semibold text-md"
        onClick={() => setOpen(!isOpen)}
      >
        {name || "Calls"}
        {!isOpen && " (Collapsed)"}
      </button>
      {isOpen && (
        <div className="flex items-start gap-3 overflow-x-auto pb-2">
          {debugInfos.map((each, i) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: they have no other name than their place
            <Entry key={i} entry={each} />
          ))}
        </div>
      )}
    </section>
  );
}

function Entry({ entry }: { entry: DebugEntry }): ReactElement {
  // Prompt calls go first because they have no title of their own; after this return the remaining
  // kinds all have one. A diff is compared on trimmed texts, so blank space at the ends does not
  // show up as a change, while the two sections below it show the texts untrimmed. JSON that was
  // stored as a string is parsed for the viewer.
  if (entry.type === "prompt_call") return <PromptCallView call={entry} />;
  return (
    <EntryFrame title={entry.title} isError={isError(entry)}>
      {entry.type === "log" &&
        Object.entries(entry.logs).map(([label, value]) => (
          <PayloadSection key={label} label={label} text={asText(value)} />
        ))}
      {entry.type === "diff" && (
        <>
          <OutputDiffView baseline={entry.beforeAndAfter.before.trim()} text={entry.beforeAndAfter.after.trim()} />
          <PayloadSection label="Before:" initialMode="markdown" text={entry.beforeAndAfter.before} />
          <PayloadSection label="After:" initialMode="markdown" text={entry.beforeAndAfter.after} />
        </>
      )}
      {entry.type === "json" && (
        <JsonViewer src={typeof entry.json === "string" ? parseIfJson(entry.json) : entry.json} collapsed={2} />
      )}
    </EntryFrame>
  );
}

/**
 * Strings stay as they are, because stringifying them would add quotes and turn line breaks into
 * escapes. Other values become indented JSON. It serves both the sections on screen and the copied
 * text.
 */
const asText = (value: unknown) => (typeof value === "string" ? value : JSON.stringify(value, null, 2));

/**
 * The width is fixed and must not shrink: the entries of a track stand side by side in a row that
 * scrolls sideways.
 */
function EntryFrame(props: { title: ReactNode; isError: boolean; children: ReactNode }): ReactElement {
  return (
    <article
      className={`flex w-[460px] shrink-0 flex-col gap-3 rounded-md border p-3 ${props.isError ? "border-2 border-(--danger)" : ""}`}
    >
      <h4 className={`font-semibold ${props.isError ? "zq-clr-content-danger" : ""}`}>{props.title}</h4>
      {props.children}
    </article>
  );
}

function PromptCallView({ call }: { call: DebuggedPromptCall }): ReactElement {
  const { extraInfo, fullAiReasoning, inputTruncation, payload, promptName, response, timestamp } = call;
  const loadInfo = useContext(PromptInfos);
  // Undefined while it loads and also after a failure; both show as dashes below.
  const info = useAsync(() => loadInfo(promptName), [loadInfo, promptName]);
  // Model and system prompt tokens come from the looked-up prompt details, while the other facts
  // come from the recorded call. They can therefore differ from what was in force when the call
  // ran. The total has no dash, since costOf gives 0 for an unknown cost.
  const facts = [
    ["AI Ran At:", timestamp === undefined ? "–" : dayjs(timestamp).format("YYYY-MM-DD HH:mm:ss Z")],
    ["Model:", info?.model ?? "–"],
    ["System Prompt Tokens:", info ? formatCount(info.systemPromptTokens) : "–"],
    ["From cache?:", call.wasReadFromCache ? "Yes" : "No"],
    ["Paused Cost Tracking:", call.hasPausedCostTracking ? "🚨 Yes" : "No"],
    ["Input Tokens:", extraInfo?.inputTokens === undefined ? "–" : formatCount(extraInfo.inputTokens)],
    ["Output Tokens:", extraInfo?.outputTokens === undefined ? "–" : formatCount(extraInfo.outputTokens)],
    ["System Cost:", dollarsIfKnown(extraInfo?.systemCostInMillicents)],
    ["Input Cost:", dollarsIfKnown(extraInfo?.inputCostInMillicents)],
    ["Output Cost:", dollarsIfKnown(extraInfo?.outputCostInMillicents)],
    ["Total Cost:", dollars(costOf(call))],
  ];
  return (
    <EntryFrame title={promptName} isError={isError(call)}>
      <div className="flex items-center gap-1">
        <AiDebugPromptCopyMenu call={call} />
        <IconButton icon={TrashIcon} label="Delete from the AI cache" onClick={() => void deleteFromCache(call)} />
        <Button size="small" onClick={() => void openCallInAiConsole(call)}>
          Open in console
        </Button>
      </div>
      <dl className="grid grid-cols-[auto_1fr] gap-x-3 gap-y-0.5 text-sm">
        {facts.map(([label, value]) => (
          <div key={label} className="contents">
            <dt className="zq-clr-content-secondary">{label}</dt>
            <dd className="tabular-nums">{value}</dd>
          </div>
        ))}
      </dl>
      {inputTruncation && (
        <div
          data-test="AI Input Truncation Notice"
          className="flex gap-2 rounded-sm border border-(--danger) p-2 text-sm"
        >
          <AlertTriangleIcon size={16} className="shrink-0 zq-clr-content-danger" />
          <div>
            <b>Input automatically truncated</b>
            <p>{truncationText(inputTruncation)}</p>
          </div>
        </div>
      )}
      {Object.entries(payload).map(([key, value]) => (
        <PayloadSection key={key} label={key} text={asText(value)} />
      ))}
      {fullAiReasoning && <PayloadSection label="AI Reasoning" text={fullAiReasoning} />}
      <PayloadSection label="Response" initialMode="markdown" text={response} />
    </EntryFrame>
  );
}

async function deleteFromCache({ promptName, payload }: DebuggedPromptCall): Promise<void> {
  // Nothing has been sent up to here, so declining leaves the cache alone.
  if (!(await confirmUser("Are you sure you want to delete this from the AI cache?"))) return;
  try {
    // The name and the arguments together say which answers to delete. This endpoint takes the
    // arguments as params, whereas the one for the text of a prompt takes them as payload.
    const answer = await adminPost("/ai/delete_from_ai_cache", { promptName, params: payload });
    // A count that is missing or not a number is reported as 0 rather than NaN.
    toast.success(`Deleted ${formatCount(Number(answer?.deletedCount) || 0)} items from AI cache`);
  } catch (error) {
    toast.error(messageOf(error));
  }
}

/**
 * Stands between the parts when several are copied at once; a single part is copied without it.
 */
const DIVIDER = "\n\n========\n\n";

/** The exact texts that went to the model are only at the backend. */
function AiDebugPromptCopyMenu({ call }: { call: DebuggedPromptCall }): ReactElement {
  const { promptName, payload, response } = call;
  // The parts are written in the order in which they are listed, and the second argument is what
  // the toast says on success.
  const copy = async (parts: readonly ("prompt" | "payload" | "response")[], copied: string) => {
    try {
      // The response is already in the record, so copying it alone needs no request and works even
      // when the backend does not answer.
      const isAsked = parts.some((part) => part !== "response");
      const texts = isAsked ? await adminPost("/ai/get_text_prompt", { promptName, payload }) : {};
      // The names of the parts double as the keys of the answer. A part that the answer lacks
      // becomes an empty text but keeps its place between the dividers.
      const written = parts.map((part) => (part === "response" ? response : asText(texts?.[part] ?? "")));
      // copyWithToast reports its own failures, so the catch below is there for the request and
      // for putting the text together.
      await copyWithToast(written.join(DIVIDER), copied);
    } catch (error) {
      toast.error(messageOf(error));
    }
  };
  return (
    <Menu
      options={[
        { label: "All", action: () => void copy(["prompt", "payload", "response"], "Copied all") },
        { label: "Prompt & Payload", action: () => void copy(["prompt", "payload"], "Copied prompt & payload") },
        { label: "Prompt", action: () => void copy(["prompt"], "Copied prompt") },
        { label: "Payload", action: () => void copy(["payload"], "Copied payload") },
        { label: "Response", action: () => void copy(["response"], "Copied response") },
      ]}
    >
      <IconButton icon={CopyReferenceIcon} label="Copy" />
    </Menu>
  );
}
