import { createHash, timingSafeEqual } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import type { PageAnswer } from "./assistant_bridge.ts";

interface Access {
  host: string;
  path: string;
  token: string;
}

const MAX_BODY_BYTES = 20_000_000;

/**
 * Answers one request. Pages of any web site can send requests to this computer too: they come with an `Origin`, or under a
 * host name of their own, and are refused before anything else about them is looked at.
 */
export async function answerAssistant(
  request: IncomingMessage,
  response: ServerResponse,
  { host, path, token }: Access,
  forward: (body: unknown) => Promise<PageAnswer>,
): Promise<void> {
  const { headers, method, url } = request;
  const answer = (statusCode: number, body?: unknown, further: Record<string, string> = {}) => {
    const type: Record<string, string> = body === undefined ? {} : { "content-type": "application/json" };
    response.writeHead(statusCode, { ...type, ...further }).end(body === undefined ? undefined : JSON.stringify(body));
  };
  const isLocalHost = headers.host === host || headers.host === host.replace("127.0.0.1", "localhost");
  if (!isLocalHost || headers.origin !== undefined) return answer(403, { error: "Forbidden" });
  if (url !== path) return answer(404, { error: "Not found" });
  if (method !== "POST") return answer(405, undefined, { allow: "POST" });
  if (!isSameText(headers.authorization ?? "", `Bearer ${token}`)) {
    return answer(401, { error: "Unauthorized" }, { "cache-control": "no-store", "www-authenticate": "Bearer" });
  }
  if (!/^application\/json\s*(;|$)/i.test(headers["content-type"] ?? "")) {
    return answer(415, { error: "Content-Type must be application/json." });
  }
  try {
    const { statusCode, body } = await forward(await readJson(request));
    answer(statusCode, body);
  } catch (error) {
    answer(400, { error: (error as Error).message });
  }
}

async function readJson(request: IncomingMessage): Promise<unknown> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    if (size > MAX_BODY_BYTES) throw new Error("The request is too large.");
    chunks.push(chunk);
  }
  return JSON.parse(Buffer.concat(chunks).toString());
}

/** Takes the same time wherever the texts differ. */
function isSameText(one: string, other: string): boolean {
  const digest = (text: string) => createHash("sha256").update(text).digest();
  return timingSafeEqual(digest(one), digest(other));
}
