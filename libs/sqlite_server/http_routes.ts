import { constants } from "node:buffer";
import type { IncomingMessage, RequestListener, ServerResponse } from "node:http";
import { parse as parseForm } from "node:querystring";
import { promisify } from "node:util";
import { brotliDecompress, gunzip, inflate } from "node:zlib";

/** Gets the fields of a posted body, else those of the address. Answers a text, something for JSON, or nothing. */
type Route = (fields: any) => Answer | Promise<Answer>;
type Answer = string | { status: "success" | "error" } | undefined;

interface RouteOptions {
  authToken: string;
  /** Whoever asks then shall wait for the next server. */
  isClosed(): boolean;
  reportFailure(error: unknown): void;
}

/** In bytes. A longer body doesn't fit into one text. */
const LONGEST_BODY = constants.MAX_STRING_LENGTH * 3;

const decompressions: Record<string, (packed: Buffer) => Promise<Buffer>> = {
  gzip: promisify(gunzip),
  deflate: promisify(inflate),
  br: promisify(brotliDecompress),
};

/** The client's fault: no news for anybody else. */
class RefusedRequest extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message);
  }
}

/** Answers requests by a table of methods with their addresses, such as "GET /health". */
export function answerByRoutes(
  routes: Record<string, Route>,
  { authToken, isClosed, reportFailure }: RouteOptions,
): RequestListener {
  return async (request, response) => {
    // A page whose connection breaks waits for the next server. An answer would tell it that its queries have failed.
    if (isClosed()) return void request.socket.destroy();
    allowAllPages(request, response);
    if (request.method === "OPTIONS") return void response.writeHead(204).end();
    // Only the application's own windows know the token. Asking whether the server lives needs none.
    if (request.url !== "/health" && request.headers.authorization !== `Basic ${authToken}`) {
      console.warn("Not authed access to", request.url);
      return void response.writeHead(401, { "Content-Length": 0 }).end();
    }
    try {
      const method = request.method === "HEAD" ? "GET" : request.method;
      const [address, search] = request.url!.split("?", 2);
      const route = routes[`${method} ${address}`];
      if (!route) throw new RefusedRequest(404, `Cannot ${method} ${address}`);
      send(response, await route(method === "POST" ? await readFields(request) : parseForm(search ?? "")));
    } catch (error) {
      if (error instanceof RefusedRequest) response.statusCode = error.status;
      else reportFailure(error);
      send(response, { status: "error", message: (error as Error).message });
    }
  };
}

/**
 * Browsers ask for permission before each request, and without the token, unless they may remember the answer. Pages ask with
 * and without credentials, to have two sets of connections. Only the token counts, never a cookie.
 */
function allowAllPages({ method, headers }: IncomingMessage, response: ServerResponse): void {
  if (headers.origin) response.setHeader("Access-Control-Allow-Origin", headers.origin);
  response.setHeader("Access-Control-Allow-Credentials", "true");
  response.setHeader("Vary", "Origin");
  if (method !== "OPTIONS") return;
  response.setHeader("Access-Control-Allow-Methods", "GET, POST, DELETE");
  response.setHeader("Access-Control-Allow-Headers", headers["access-control-request-headers"] ?? "");
  response.setHeader("Access-Control-Max-Age", 7200);
}

async function readFields(request: IncomingMessage): Promise<object> {
  try {
    const text = (await readBody(request)).toString();
    if (request.headers["content-type"]?.startsWith("application/x-www-form-urlencoded")) return parseForm(text);
    const fields = JSON.parse(text || "{}");
    if (typeof fields === "object" && fields) return fields;
  } catch (error) {
    // A page may also have gone while it was sending.
    throw error instanceof RefusedRequest ? error : new RefusedRequest(400, (error as Error).message);
  }
  throw new RefusedRequest(400, "The request has no fields");
}

async function readBody(request: IncomingMessage): Promise<Buffer> {
  const packing = request.headers["content-encoding"]?.toLowerCase() ?? "identity";
  const decompress = decompressions[packing];
  if (!decompress && packing !== "identity") throw new RefusedRequest(415, `unsupported content encoding "${packing}"`);
  const chunks: Buffer[] = [];
  let length = 0;
  // Leaving a loop over the request itself would end the connection before the answer.
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    length += chunk.length;
    if (length > LONGEST_BODY) throw new RefusedRequest(413, "request entity too large");
    chunks.push(chunk);
  }
  const body = Buffer.concat(chunks);
  return decompress ? decompress(body) : body;
}

function send(response: ServerResponse, answer: Answer | { status: "error"; message: string }): void {
  if (answer === undefined) return void response.end();
  const isText = typeof answer === "string";
  if (!isText && answer.status === "error" && response.statusCode === 200) response.statusCode = 500;
  response.setHeader("Content-Type", `${isText ? "text/plain" : "application/json"}; charset=utf-8`);
  response.end(isText ? answer : JSON.stringify(answer));
}
