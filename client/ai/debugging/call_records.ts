/*
 * Turns records of AI calls into text that developers can read, shortens inline pictures and
 * derives a key for each record. Formatting goes from the list to one call at a time, where header
 * lines and titled sections are collected and the empty ones dropped. Redaction is a separate step
 * that the formatting does not take itself, so pictures have to be out of a payload before it is
 * formatted. Nothing is kept between calls.
 */
import dayjs from "dayjs";
import type { AiCallError } from "#client/ai_calls/calls/ai_call_error.ts";

/** One call of AI, as developers look into it. */
export interface AiCallDebugRecord {
  id?: string;
  /** While it waits for another attempt, when that begins. */
  timestamp: number;
  promptName: string;
  model: string;
  fromCache: boolean;
  requestType?: string;
  aiCallId?: string;
  aiCallAttempt?: number;
  payload: Record<string, unknown>;
  /** What the model got, as JSON. */
  promptText?: string;
  thinking?: string;
  response: unknown;
  outcome?:
    | { status: "in-flight" | "waiting-to-retry" | "success" | "aborted" }
    | { status: "error"; error: AiCallError; retried: boolean; handledByCaller: boolean };
}

export const isAiCallDebugRecordPending = ({ outcome }: AiCallDebugRecord): boolean =>
  outcome?.status === "in-flight" || outcome?.status === "waiting-to-retry";

const jsonOf = (value: unknown) => JSON.stringify(value, null, 2);

export function formatAiCallsAsText(records: readonly AiCallDebugRecord[]): string {
  return records.map((record, i) => formatCall(record, `${i + 1} of ${records.length}`)).join("\n\n");
}

function formatCall(record: AiCallDebugRecord, place: string): string {
  const { aiCallAttempt, aiCallId, fromCache, model, outcome, payload, promptName, requestType, response } = record;
  // A record without an outcome counts as whole. With a status other than success, a status line
  // is added and the response is titled as partial.
  const isWhole = !outcome || outcome.status === "success";
  const lines = [
    `===== AI Call ${place} =====`,
    `Timestamp: ${dayjs(record.timestamp).format("YYYY-MM-DD HH:mm:ss")}`,
    `Prompt:    ${promptName}`,
    `Model:     ${model}`,
    fromCache && "From cache: true",
    requestType && `Request type: ${requestType}`,
    aiCallId && `AI call ID: ${aiCallId} (attempt ${aiCallAttempt})`,
    !isWhole && `Status:    ${outcome.status}`,
  ];
  const sections: [title: string, text: string | undefined][] = [
    ["Parameters", jsonOf(payload)],
    ["Input Messages", record.promptText && indented(record.promptText)],
    ["Thinking", record.thinking],
    ["Error", outcome?.status === "error" ? errorText(outcome) : undefined],
    [isWhole ? "Response" : "Partial Response", typeof response === "string" ? response : jsonOf(response)],
  ];
  // Leaves out a section whose text is missing or empty. An undefined response has no JSON and
  // goes too, while null is written as "null".
  const written = sections.flatMap(([title, text]) =>
    text === undefined || text === "" ? [] : ["", `--- ${title} ---`, text],
  );
  return [...lines.filter((line) => typeof line === "string" && line !== ""), ...written].join("\n");
}

function errorText(outcome: Extract<AiCallDebugRecord["outcome"], { status: "error" }>): string {
  // The retry comes first: where both flags are set, only the retry is told.
  const note = outcome.retried
    ? "This attempt was retried.\n"
    : outcome.handledByCaller
      ? "The caller handled this error type itself.\n"
      : "";
  return note + jsonOf({ ...outcome.error });
}

function indented(text: string): string {
  try {
    // Parsed and written again only for the line breaks. Text that does not parse is shown as it
    // came.
    return jsonOf(JSON.parse(text));
  } catch {
    return text;
  }
}

/** Pictures within the arguments would fill any log. */
export function redactInlineImages(payload: Record<string, unknown>): Record<string, unknown> {
  // Without an array of pictures the same object comes back, else a shallow copy, so the caller's
  // payload keeps its full URLs.
  if (!Array.isArray(payload.imageUrls)) return payload;
  const imageUrls = payload.imageUrls.map((url) =>
    typeof url === "string" && url.startsWith("data:") ? `[inline image: ${url.length} characters]` : url,
  );
  return { ...payload, imageUrls };
}

/** The same for equal calls, whatever the order of their arguments. */
export function getAiCallRecordKey({ id, timestamp, promptName, model, payload }: AiCallDebugRecord): string {
  if (id) return id;
  let hash = 0;
  // The timestamp counts too, so the same request at another time gets another key.
  for (const unit of [timestamp, promptName, model, stableJson(payload)].join("|").split("")) {
    // Kept to 32 bits at each step: "a" then "b" gives 97, then 31 * 97 + 98 = 3105.
    hash = (Math.imul(31, hash) + unit.charCodeAt(0)) | 0;
  }
  return `call-${Math.abs(hash).toString(36)}`;
}

/**
 * Sorts keys at every depth but leaves arrays in their order: { b: 1, a: [2] } becomes
 * {"a":[2],"b":1}.
 */
function stableJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stableJson).join(",")}]`;
  // JSON.stringify answers undefined for undefined itself, which then goes in as that word.
  if (typeof value !== "object" || value === null) return JSON.stringify(value) ?? String(value);
  const entries = Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1));
  return `{${entries.map(([key, each]) => `${JSON.stringify(key)}:${stableJson(each)}`).join(",")}}`;
}
