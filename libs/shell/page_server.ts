import { randomBytes } from "node:crypto";
import http, { type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { ReadableStream } from "node:stream/web";
import { type WebSocket, WebSocketServer } from "ws";
import { fromServedAddress, toServedAddress } from "#libs/shared/page_bridge.ts";
import { decodeMessage, encodeMessage } from "./message_codec.ts";
import type { PageQuestion } from "./page_script.ts";
import type { SchemeRequest, ServedScheme } from "./shell.ts";

/** Pages ask for values by their names, and name addresses. */
const LONGEST_QUESTION = 2 ** 22;

/** For so long, a request may still arrive that set out without the cookie. */
export const UNDER_WAY_MS = 3000;

/** The side of the server that belongs to one window; its token names it. */
export interface PageDoor {
  /** The only origin whose pages may use the token. */
  origin: string;
  connect(socket: WebSocket): void;
  /** A page waits for the value. */
  answer(question: PageQuestion, address: string): unknown;
}

/**
 * The loopback server behind every window. The browser sends it the requests for the names under which `app:` and `local:`
 * addresses are served (as their proxy), and pages their messages. Any program of this computer can reach its port, so it
 * answers nobody without the run's cookie or a window's token.
 */
export class PageServer {
  port = 0;
  readonly doorsByToken = new Map<string, PageDoor>();
  readonly handlers = new Map<ServedScheme, (request: SchemeRequest) => Promise<Response> | Response>();
  readonly cookie = { name: "kessaro_run", value: newToken() };
  /** The first windows ask for their documents before the browser has it. */
  cookieSetAt = Number.POSITIVE_INFINITY;
  /** Asked when a request comes without the cookie: whether the browser had lost it, and has it again now. */
  restoreLostCookie: () => Promise<boolean> = async () => false;
  /** Finds out whether it has ended, and sets the time below. */
  lookForEndedNetwork: () => Promise<void> = async () => {};
  /** When the browser's network process was last found to be another one. */
  networkEndedAt = Number.NEGATIVE_INFINITY;
  private holds = new Set<Promise<void>>();
  private server = http.createServer((request, response) => void this.respond(request, response));
  private sockets = new WebSocketServer({ noServer: true, maxPayload: 2 ** 30, perMessageDeflate: false });

  /** Pages of a development server are foreign to the application's names, so the browser sends them without the cookie. */
  constructor(private developmentServer: string | undefined) {}

  async listen() {
    this.server.on("upgrade", (request: IncomingMessage, socket, head) => {
      const door = this.doorsByToken.get(request.headers["sec-websocket-protocol"] ?? "");
      if (!door || !this.isDirect(request) || request.headers.origin !== door.origin) return socket.destroy();
      this.sockets.handleUpgrade(request, socket, head, (webSocket) => door.connect(webSocket));
    });
    // A browser keeps connections for long and is surprised by a server that closes them first.
    this.server.keepAliveTimeout = 3_600_000;
    await new Promise<void>((resolve, reject) => {
      this.server.once("error", reject);
      this.server.listen(0, "127.0.0.1", resolve);
    });
    this.port = (this.server.address() as AddressInfo).port;
  }

  close() {
    this.server.close();
    this.server.closeAllConnections();
    for (const socket of this.sockets.clients) socket.terminate();
  }

  /**
   * Keeps documents from the browser until the answered function is called. The browser should stop a new page before its
   * first request, but about every second time it doesn't; without its document the page cannot get ahead of us.
   */
  holdDocuments(): () => void {
    let release = () => {};
    const hold = new Promise<void>((resolve) => {
      release = resolve;
    });
    this.holds.add(hold);
    void hold.then(() => this.holds.delete(hold));
    return release;
  }

  /** Asks the handler of an address as a page would. */
  async fetch(request: SchemeRequest): Promise<Response> {
    const handler = this.handlers.get(request.url.slice(0, request.url.indexOf(":")) as ServedScheme);
    if (!handler) throw new Error(`Nobody serves ${request.url}`);
    return handler(request);
  }

  private async respond(request: IncomingMessage, response: ServerResponse) {
    try {
      if (this.isDirect(request)) await this.answerPage(request, response);
      else await this.serve(request, response);
    } catch {
      // What went wrong is known to the handler that failed. The page gets a network error: by an answer that makes no
      // sense, since the browser would repeat a request that is not answered at all.
      if (response.headersSent) response.destroy();
      else request.socket.end("HTTP/1.1 500 Failed\r\nContent-Length: 1\r\nContent-Length: 2\r\n\r\n");
    }
  }

  private isDirect(request: IncomingMessage) {
    return request.url!.startsWith("/") && request.headers.host === `127.0.0.1:${this.port}`;
  }

  private async answerPage(request: IncomingMessage, response: ServerResponse) {
    const isFromPage = [...this.doorsByToken.values()].some(({ origin }) => origin === request.headers.origin);
    const text = isFromPage && request.method === "POST" ? await readText(request, LONGEST_QUESTION) : undefined;
    const [token, address, question] = text ? decodeMessage(text) : [];
    const door = this.doorsByToken.get(token);
    // The rest of what somebody else sends is read by nobody.
    if (!door || door.origin !== request.headers.origin)
      return void response.writeHead(403, { connection: "close" }).end();
    let answer: { value?: unknown; failure?: string };
    try {
      answer = { value: door.answer(question, address) };
    } catch (error) {
      answer = { failure: messageOf(error) };
    }
    const reply = encodeMessage(answer);
    if (typeof reply !== "string") throw new Error("Bytes cannot be sent while the page waits");
    response.writeHead(200, { "access-control-allow-origin": door.origin, "content-type": "text/plain" }).end(reply);
  }

  private async serve(request: IncomingMessage, response: ServerResponse) {
    const served = request.url!.startsWith("/") ? `http://${request.headers.host}${request.url}` : request.url!;
    const url = fromServedAddress(served);
    if (url === served) return void response.writeHead(403).end();
    if (!this.isOurBrowser(request, url) && !this.isEarlyDocument(request, url)) {
      if (!(await this.restoreLostCookie())) return void response.writeHead(403).end();
      // The user's files need the cookie in any case. The application's own are no secret, and a worker that is sent round
      // for its script at this moment may never start.
      if (!url.startsWith("app:")) return void response.writeHead(307, { location: served }).end();
    }
    const headers = new Headers();
    for (const [name, value] of Object.entries(request.headers)) {
      if (name !== "cookie") headers.set(name, String(value));
    }
    if (headers.get("sec-fetch-dest") === "document") await Promise.all(this.holds);
    const answer = await this.fetch({ method: request.method!, url, headers, initiator: initiatorOf(request) });
    response.writeHead(answer.status, Object.fromEntries(servedHeaders(answer.headers)));
    if (answer.body && request.method !== "HEAD") {
      await pipeline(Readable.fromWeb(answer.body as ReadableStream), response);
    } else response.end();
  }

  /** The application's own files are no secret. */
  private isEarlyDocument({ headers }: IncomingMessage, url: string) {
    const isDocument = url.startsWith("app:") && headers["sec-fetch-dest"] === "document";
    return isDocument && performance.now() - this.cookieSetAt < UNDER_WAY_MS;
  }

  private isOurBrowser(request: IncomingMessage, url: string) {
    const cookies = (request.headers.cookie ?? "").split("; ");
    if (cookies.includes(`${this.cookie.name}=${this.cookie.value}`)) return true;
    const { origin, referer } = request.headers;
    if (this.developmentServer && `${origin ?? referer}/`.startsWith(this.developmentServer)) return true;
    // Styles and fonts are asked for without cookies. Those of the application are no secret.
    return url.startsWith("app:") && /\.(css|woff2?|ttf|otf)([?#]|$)/.test(url);
  }
}

/** Nothing where it is longer. */
async function readText(request: IncomingMessage, longest: number): Promise<string | undefined> {
  const chunks: Buffer[] = [];
  let length = 0;
  // Leaving a loop over the request itself would end the connection before the answer.
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    length += chunk.length;
    if (length > longest) return undefined;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString();
}

export function newToken() {
  return randomBytes(24).toString("base64url");
}

export function messageOf(error: unknown) {
  return error instanceof Error ? error.message : String(error);
}

/** Only some requests carry an Origin header; for images and the like, the browser tells where they come from otherwise. */
function initiatorOf({ headers }: IncomingMessage): string | undefined {
  if (headers.origin) return fromServedAddress(headers.origin);
  const site = headers["sec-fetch-site"];
  if (!site || site === "none") return undefined;
  if (headers.referer) return fromServedAddress(new URL(headers.referer).origin);
  return site === "cross-site" ? "null" : "app://js";
}

/** What the handler says of the application's addresses, in the form in which the page knows them. */
function servedHeaders(headers: Headers): Headers {
  const served = new Headers(headers);
  const allowed = headers.get("access-control-allow-origin");
  if (allowed && allowed !== "*") {
    served.set("access-control-allow-origin", toServedAddress(allowed).replace(/\/$/, ""));
    // A fetch needs the cookie to get anything at all.
    served.set("access-control-allow-credentials", "true");
  }
  // Frames in the application's pages show web pages; they never make the system open another program.
  if (headers.get("content-type")?.startsWith("text/html")) {
    const policy = headers.get("content-security-policy");
    served.set(
      "content-security-policy",
      ["frame-src http: https: data: blob:", ...(policy ? [policy] : [])].join("; "),
    );
  }
  return served;
}
