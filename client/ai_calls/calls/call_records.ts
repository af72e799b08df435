import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import type { AiUsage } from "./ai_call.ts";
import type { AiCallError } from "./ai_call_error.ts";

/** One call of AI, as developers look into it. */
export interface AiCallDebugRecord {
  /** Counts the calls of this page: several may begin at once. */
  number: number;
  /** When the call was made; while it waits to be made once more, when that will be. */
  timestamp: number;
  promptName: string;
  model: string;
  fromCache: boolean;
  requestType?: string;
  aiCallId?: string;
  aiCallAttempt?: number;
  payload: Record<string, unknown>;
  /** The messages that the model got. Only the backend knows them: they are here once staff have asked for them. */
  promptText?: string;
  usage?: AiUsage;
  /** What the model thought before it answered. */
  thinking?: string;
  response: unknown;
  outcome:
    | { status: "in-flight" | "waiting-to-retry" | "success" | "aborted" }
    | { status: "error"; error: AiCallError; retried: boolean; handledByCaller: boolean };
}

const MOST_RECORDS = 50;

/** The latest of this page, the newest first. There are none before the developer panel is opened. */
export const aiCallRecords = new ReactiveVar<readonly AiCallDebugRecord[]>([], Object.is, "aiCallRecords");

let recorded = 0;

type NewRecord = Pick<AiCallDebugRecord, "aiCallAttempt" | "aiCallId" | "payload" | "promptName" | "requestType">;

const running = new Set<{ promptName: string; since: number }>();

/** By name only, for reports. */
export const runningAiCalls = (): { promptName: string; seconds: number }[] =>
  [...running].map(({ promptName, since }) => ({ promptName, seconds: Math.round((currentTimeMs() - since) / 1000) }));

/** Writes a call down. What is answered adds how it has ended. */
export function recordAiCall(call: NewRecord): (changes: Partial<AiCallDebugRecord>) => void {
  const own = { promptName: call.promptName, since: currentTimeMs() };
  running.add(own);
  const write = recordForPanel(call);
  return (changes) => {
    const isPending = ["in-flight", "waiting-to-retry"].includes(changes.outcome?.status ?? "in-flight");
    if (!isPending) running.delete(own);
    write(changes);
  };
}

function recordForPanel(call: NewRecord): (changes: Partial<AiCallDebugRecord>) => void {
  if (!Tracker.nonreactive(() => UserDataStore.devToolsOpen.get())) return () => {};
  const begun = { model: "", fromCache: false, response: "", outcome: { status: "in-flight" } } as const;
  let record: AiCallDebugRecord = {
    ...begun,
    ...call,
    payload: redactInlineImages(call.payload),
    number: ++recorded,
    timestamp: currentTimeMs(),
  };
  aiCallRecords.set([record, ...aiCallRecords.getNonReactive()].slice(0, MOST_RECORDS));
  return (changes) => {
    const next = { ...record, ...changes };
    aiCallRecords.set(aiCallRecords.getNonReactive().map((each) => (each === record ? next : each)));
    record = next;
  };
}

/** Adds what was found out later. */
export function addToAiCallRecord(number: number, found: Pick<AiCallDebugRecord, "promptText">): void {
  aiCallRecords.set(
    aiCallRecords.getNonReactive().map((each) => (each.number === number ? { ...each, ...found } : each)),
  );
}

/** Pictures within the arguments would fill any log. */
function redactInlineImages(payload: Record<string, unknown>): Record<string, unknown> {
  if (!Array.isArray(payload.imageUrls)) return payload;
  const imageUrls = payload.imageUrls.map((url) =>
    typeof url === "string" && url.startsWith("data:") ? `[inline image: ${url.length} characters]` : url,
  );
  return { ...payload, imageUrls };
}
