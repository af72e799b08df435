import { isRecord } from "#client/runtime/values/records.ts";
import { parseIfJson } from "#libs/shared/http_request.ts";
import type { AIAgentToolCall } from "./events.ts";

/** Some models put the arguments into one more record, which may name the tool again. */
const wrappers = ["arguments", "args", "input", "parameters"];
const besideWrappers = ["name", "type"];

/** What of an event of the stream is a call at all. */
export const readToolCalls = (calls: readonly unknown[]): AIAgentToolCall[] =>
  normalizeToolCallArguments(calls.filter(isToolCall));

const isToolCall = (call: unknown): call is AIAgentToolCall => {
  const { id, name, arguments: args } = (call ?? {}) as Partial<AIAgentToolCall>;
  return typeof id === "string" && typeof name === "string" && typeof args === "string";
};

/** The arguments as the tool wants them. Those of an invalid call, and what is no JSON, stay as they are. */
export function normalizeToolCallArguments(calls: readonly AIAgentToolCall[]): AIAgentToolCall[] {
  return calls.map((call) => {
    if (call.invalid) return call;
    const given = call.arguments.trim() === "" ? {} : parseIfJson(call.arguments);
    if (typeof given !== "object" || given === null) return call;
    const text = JSON.stringify(withoutResult(cleaned(unwrapped(given))));
    return text === call.arguments ? call : { ...call, arguments: text };
  });
}

function unwrapped(value: unknown): unknown {
  if (!isRecord(value)) return value;
  const wrapper = wrappers.find((name) => name in value);
  const isOnlyWrapped = Object.keys(value).every((key) => key === wrapper || besideWrappers.includes(key));
  if (!wrapper || !isOnlyWrapped) return value;
  const inner = value[wrapper];
  return unwrapped(typeof inner === "string" ? (parseIfJson(inner) ?? inner) : inner);
}

function cleaned(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(cleaned);
  if (!isRecord(value)) return value;
  const kept = Object.entries(value).filter(([key, each]) => key.trim() !== "" && each !== null);
  return Object.fromEntries(kept.map(([key, each]) => [key, cleaned(each)]));
}

/** No tool has an argument of this name. Deeper down it may be a column of a table. */
function withoutResult(value: unknown): unknown {
  if (!isRecord(value)) return value;
  const { result: _, ...others } = value;
  return others;
}
