/*
 * Turns the body of a request into a status and a reply. A single message or a list goes through
 * answerMessage, which sorts out what wants no reply, and run picks the method. Tool calls end in
 * callTool, which checks the arguments and does the work. Errors take two ways: those of the
 * protocol become error replies, while those inside a tool become ordinary results marked as
 * errors. No state is kept between requests.
 */
import { messageOf } from "#client/window/errors/error_kinds.ts";
import { AppVersion } from "#libs/shared/app_version.ts";
import { type NoteTool, noteTools } from "./note_tools.ts";
import { writeForAssistant } from "./written_notice.ts";

/** The Model Context Protocol, as far as a server needs it that offers tools and remembers nothing of its clients. */

interface Answer {
  statusCode: number;
  body?: unknown;
}

interface Message {
  id?: string | number;
  method?: string;
  params?: Record<string, any>;
}

/** The newest first. */
const PROTOCOL_VERSIONS = ["2025-06-18", "2025-03-26", "2024-11-05"];
const [INVALID_REQUEST, UNKNOWN_METHOD, INVALID_PARAMETERS] = [-32600, -32601, -32602];

/**
 * Marks the errors that may be told as a reply with a code. Other errors pass through
 * answerMessage to the caller.
 */
class ProtocolError extends Error {
  constructor(
    readonly code: number,
    message: string,
  ) {
    super(message);
  }
}

export async function handleKessaroMcpHttpRequest(request: unknown, allowWrites: boolean): Promise<Answer> {
  if (!Array.isArray(request)) return toAnswer(await answerMessage(request, allowWrites));
  const replies = [];
  // One after the other, so that a message sees what those before it have written. Of a request
  // and a notification only one reply is left, still in a list. If no reply is left, or the list
  // was empty, the answer is 202 without a body.
  for (const message of request) replies.push(await answerMessage(message, allowWrites));
  const told = replies.filter((reply) => reply !== undefined);
  return toAnswer(told.length > 0 ? told : undefined);
}

function toAnswer(body: unknown): Answer {
  return body === undefined ? { statusCode: 202 } : { statusCode: 200, body };
}

/** Nothing for a message that wants no reply. */
async function answerMessage(message: unknown, allowWrites: boolean): Promise<object | undefined> {
  const { id = null, method, params = {} } = (message ?? {}) as Message;
  // A message with a method but no id is a notification: it is not run at all. An id of null
  // counts as none. Without a method it goes on, and is refused as an invalid request.
  if (typeof method === "string" && id === null) return undefined;
  try {
    if (typeof method !== "string") throw new ProtocolError(INVALID_REQUEST, "This is no request");
    return { jsonrpc: "2.0", id, result: await run(method, params, allowWrites) };
  } catch (error) {
    if (!(error instanceof ProtocolError)) throw error;
    return { jsonrpc: "2.0", id, error: { code: error.code, message: error.message } };
  }
}

async function run(method: string, params: Record<string, any>, allowWrites: boolean): Promise<object> {
  // Filtered once for both listing and calling, so that a tool which is not listed cannot be
  // called by its name either.
  const offered = noteTools.filter((tool) => allowWrites || !tool.writes);
  switch (method) {
    // A version from the list is answered as asked: "2024-11-05" gets "2024-11-05". For an unknown
    // one the client is offered the newest, "2025-06-18".
    case "initialize":
      return {
        protocolVersion:
          PROTOCOL_VERSIONS.find((version) => version === params.protocolVersion) ?? PROTOCOL_VERSIONS[0],
        capabilities: { tools: {} },
        serverInfo: { name: "kessaro", title: "Kessaro", version: AppVersion },
        instructions:
          "The notes of the user: outlines of lines, each with an id. A line can be a flashcard, its two sides parted by ' >> '.",
      };
    case "ping":
      return {};
    case "tools/list":
      return { tools: offered.map(describe) };
    case "tools/call": {
      const tool = offered.find(({ name }) => name === params.name);
      if (!tool) throw new ProtocolError(INVALID_PARAMETERS, `There is no tool "${params.name}"`);
      return callTool(tool, params.arguments ?? {});
    }
    default:
      throw new ProtocolError(UNKNOWN_METHOD, `There is no method "${method}"`);
  }
}

function describe({ name, description, parameters, writes }: NoteTool) {
  // Each parameter is described as a string, the only type callTool lets through. Those not marked
  // optional end up in required.
  const entries = Object.entries(parameters);
  return {
    name,
    description,
    inputSchema: {
      type: "object",
      properties: Object.fromEntries(entries.map(([key, { about }]) => [key, { type: "string", description: about }])),
      required: entries.flatMap(([key, { isOptional }]) => (isOptional ? [] : key)),
    },
    annotations: { readOnlyHint: !writes, destructiveHint: writes === "changes", openWorldHint: false },
  };
}

/** What goes wrong in a tool is told to the assistant, which may do better then. */
async function callTool({ parameters, run: work, writes }: NoteTool, given: Record<string, unknown>): Promise<object> {
  const textResult = (text: string, isError = false) => ({ content: [{ type: "text", text }], isError });
  // Looks only at the parameters the tool declares; others are passed on unnoticed. A missing one
  // is refused unless optional, and null or a number is refused even then. An empty text passes.
  for (const [key, { isOptional }] of Object.entries(parameters)) {
    const isMissing = given[key] === undefined && !isOptional;
    if (isMissing || (given[key] !== undefined && typeof given[key] !== "string")) {
      return textResult(`"${key}" must be a text`, true);
    }
  }
  try {
    // Being async, it turns an error thrown at once into a rejected promise, so writeForAssistant
    // meets failures in one form only.
    const run = async () => work(given as Record<string, string>);
    const answer = await (writes ? writeForAssistant(run) : run());
    return textResult(typeof answer === "string" ? answer : answer.text);
  } catch (error) {
    return textResult(messageOf(error), true);
  }
}
