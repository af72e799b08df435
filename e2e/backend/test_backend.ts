import { randomUUID } from "node:crypto";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { type WebSocket, WebSocketServer } from "ws";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { IDENTIFIER_HEADER, SERVER_IDENTIFIER } from "#client/storage/backend/server_identifier.ts";
import type { SignIn } from "#client/storage/backend/sign_in.ts";
import {
  COUNT_NOTES_PATH,
  SYNC_PATH,
  type SyncCallBody,
  type SyncInfoMessage,
  type TriggerSyncMessage,
} from "#client/storage/sync/sync_protocol.ts";
import { SyncedDocuments } from "./synced_documents.ts";

/**
 * What goes wrong with an exchange. "refuse" and "silence" come before the backend has taken the documents, "loseAnswer" and
 * "silenceAfter" when it has them already.
 */
export type Trouble = "throttle" | "refuse" | "silence" | "loseAnswer" | "silenceAfter" | "tooLarge";

const refusals: Record<string, number> = { throttle: 429, refuse: 500, tooLarge: 413 };

export interface Exchange {
  userId: string;
  collectionName: string;
  /** How many documents. */
  sent: number;
  bytes: number;
}

export class TestBackend {
  /** Asked before each exchange. */
  trouble: (exchange: Exchange) => Trouble | undefined = () => undefined;
  /** What to answer a new device that asks how large its knowledge base is. */
  countNotes = (owner: string): number | "fails" | "throttled" => this.documentsOf(owner, "quanta").storedById.size;
  /** Documents in one answer at most. */
  largestBatch = Number.POSITIVE_INFINITY;
  /** How many milliseconds its clock goes ahead of the devices'. */
  timeAhead = 0;
  private readonly userIdsByToken = new Map<string, string>();
  private readonly collections = new Map<string, SyncedDocuments>();
  private readonly listeners = new Map<WebSocket, SyncInfoMessage>();
  private readonly webSockets: WebSocketServer;
  private port = 0;

  private constructor(private readonly server: Server) {
    this.webSockets = new WebSocketServer({ server });
    server.on("request", (request, response) => void this.answer(request, response));
    this.webSockets.on("connection", (socket) => this.connect(socket));
  }

  static async start(): Promise<TestBackend> {
    const backend = new TestBackend(createServer());
    await backend.comeBack();
    return backend;
  }

  get url(): string {
    return `http://127.0.0.1:${this.port}`;
  }

  /** Another device of the account gets another sign-in. */
  addAccount(userId: string): SignIn {
    const token = randomUUID();
    this.userIdsByToken.set(token, userId);
    return { user: { _id: userId }, token };
  }

  documentsOf(owner: string, collectionName: string): SyncedDocuments {
    const key = `${owner} ${collectionName}`;
    let documents = this.collections.get(key);
    if (!documents) this.collections.set(key, (documents = new SyncedDocuments()));
    return documents;
  }

  /** As if a device had sent them that is not part of the test. */
  takeFromOtherDevice(owner: string, collectionName: string, documents: StoredDocument[]): void {
    this.documentsOf(owner, collectionName).takeAll(documents.map((doc) => ({ doc })));
    this.triggerOthers(owner, "");
  }

  /** As when the network breaks: connections end and no new one is accepted. */
  async goAway(): Promise<void> {
    for (const socket of this.listeners.keys()) socket.terminate();
    const closed = new Promise((resolve) => this.server.close(resolve));
    this.server.closeAllConnections();
    await closed;
  }

  async comeBack(): Promise<void> {
    await new Promise<void>((resolve) => this.server.listen(this.port, "127.0.0.1", resolve));
    this.port = (this.server.address() as AddressInfo).port;
  }

  async stop(): Promise<void> {
    if (this.server.listening) await this.goAway();
    this.webSockets.close();
  }

  private connect(socket: WebSocket): void {
    socket.on("message", (text) => this.listeners.set(socket, JSON.parse(String(text))));
    socket.on("close", () => this.listeners.delete(socket));
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // The page has another origin.
    response.setHeader("Access-Control-Allow-Origin", "*");
    response.setHeader("Access-Control-Allow-Headers", "*");
    response.setHeader("Access-Control-Expose-Headers", IDENTIFIER_HEADER);
    response.setHeader(IDENTIFIER_HEADER, SERVER_IDENTIFIER);
    if (request.method === "OPTIONS") return void response.end();
    const token = String(request.headers["x-auth-token"]);
    const userId = this.userIdsByToken.get(token);
    if (!userId) return send(response, 401, { message: "Unknown token" });
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    const body = JSON.parse(String(Buffer.concat(chunks)) || "{}");
    if (request.url === SYNC_PATH) this.sync(token, body, response);
    else if (request.url === COUNT_NOTES_PATH) this.count(body.knowledgeBaseId, response);
    else send(response, 404, { message: "Not found" });
  }

  private count(owner: string, response: ServerResponse): void {
    const count = this.countNotes(owner);
    if (typeof count === "number") send(response, 200, { count });
    else send(response, count === "throttled" ? 429 : 500, { message: count });
  }

  private sync(token: string, { collectionName, request }: SyncCallBody, response: ServerResponse): void {
    const userId = this.userIdsByToken.get(token)!;
    const [, owner, , , , , sent] = request.a;
    const trouble = this.trouble({ userId, collectionName, sent: sent.length, bytes: JSON.stringify(sent).length });
    const refusal = owner === userId ? refusals[trouble ?? ""] : 403;
    if (refusal) send(response, refusal, { message: trouble });
    if (refusal || trouble === "silence") return;
    const data = this.documentsOf(owner, collectionName).exchange(request, this.largestBatch);
    data.lastServerTime += this.timeAhead;
    if (sent.length > 0) this.triggerOthers(owner, token);
    if (trouble === "loseAnswer") response.destroy();
    else if (trouble !== "silenceAfter") send(response, 200, data);
  }

  /** Each device has a token of its own. */
  private triggerOthers(owner: string, sender: string): void {
    const message: TriggerSyncMessage = { kind: "t", room: owner };
    for (const [socket, { token, rooms }] of this.listeners) {
      const mayHear = this.userIdsByToken.get(token) === owner && rooms.includes(owner);
      if (mayHear && token !== sender) socket.send(JSON.stringify(message));
    }
  }
}

function send(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { "content-type": "application/json" });
  response.end(JSON.stringify(body));
}
