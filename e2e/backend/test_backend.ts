import { randomUUID } from "node:crypto";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { type WebSocket, WebSocketServer } from "ws";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { IDENTIFIER_HEADER, SERVER_IDENTIFIER } from "#client/storage/backend/server_identifier.ts";
import type { SignedInUser, SignIn } from "#client/storage/backend/sign_in.ts";
import {
  COUNT_NOTES_PATH,
  SYNC_PATH,
  type SyncCallBody,
  type SyncInfoMessage,
  type TriggerSyncMessage,
} from "#client/storage/sync/sync_protocol.ts";
import { parseIfJson } from "#libs/shared/http_request.ts";
import { accountAnswers, accountPathsWithoutSignIn } from "./account_answers.ts";
import { adminAnswers } from "./admin_answers.ts";
import { AgentAnswers, TUTOR_VOICE_PATH } from "./agent_answers.ts";
import { aiAnswers } from "./ai_answers.ts";
import type { Answer, Answers, Call, Disturbance } from "./answers.ts";
import { articleAnswers } from "./article_answers.ts";
import { classAnswers } from "./class_answers.ts";
import { conceptAnswers } from "./concept_answers.ts";
import { fileAnswers } from "./file_answers.ts";
import { jobAnswers } from "./job_answers.ts";
import { KnowledgeBases } from "./knowledge_base_answers.ts";
import { hearSentences, LIVE_WORDS_PATH, liveWordsAnswers } from "./live_words.ts";
import { onboardingAnswers } from "./onboarding_answers.ts";
import { pipelineAnswers } from "./pipeline_answers.ts";
import { pluginAnswers } from "./plugin_answers.ts";
import { sendAnswer } from "./send_answer.ts";
import { speechAnswers } from "./speech_answers.ts";
import { supportAnswers } from "./support_answers.ts";
import { SyncedDocuments } from "./synced_documents.ts";
import { trashAnswers } from "./trash_answers.ts";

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

/** Asked without a sign-in. */
const openPaths =
  /^\/(user_files|data|assets|plugins\/letter-count|stand_in|api\/platform\/public|api\/community_v2)\//;

export class TestBackend {
  /** Asked before each exchange. */
  trouble: (exchange: Exchange) => Trouble | undefined = () => undefined;
  /** What to answer a new device that asks how large its knowledge base is. */
  countNotes = (owner: string): number | "fails" | "throttled" => this.documentsOf(owner, "quanta").storedById.size;
  /** Documents in one answer at most. */
  largestBatch = Number.POSITIVE_INFINITY;
  /** How many milliseconds its clock goes ahead of the devices'. */
  timeAhead = 0;
  /** Everything that was asked, but for the exchange of documents. */
  private readonly asked: Call[] = [];
  private readonly replies = new Map<string, unknown>();
  private readonly disturbances = new Map<string, Disturbance>();
  readonly knowledgeBases = new KnowledgeBases(this);
  readonly agent = new AgentAnswers(this);
  /** Mends that staff have written. Users run them. */
  readonly fixTickets = new Map<string, { _id: string; js: string }>();
  /** What it knows to answer. What it keeps stays as long as it lives, also while an application starts again. */
  private readonly answers: Answers = {
    ...accountAnswers(this),
    ...adminAnswers(this),
    ...aiAnswers(this),
    ...this.agent.answers,
    ...articleAnswers(this),
    ...classAnswers(this),
    ...conceptAnswers(),
    ...fileAnswers(this),
    ...onboardingAnswers(),
    ...pluginAnswers(),
    ...supportAnswers(this),
    ...jobAnswers(this),
    ...this.knowledgeBases.answers,
    ...pipelineAnswers(this),
    ...liveWordsAnswers(this),
    ...speechAnswers(this),
    ...trashAnswers(this),
    // For whoever has started it by hand. Without a kind, all is well again.
    "/stand_in/disturb": ({ body: { name = "*", ...disturbance } }) => {
      if (disturbance.kind) this.disturb(name, disturbance);
      else this.calm();
      return { body: {} };
    },
    "GET /stand_in/calls": () => ({
      body: this.calls().map(({ method, path, body }) => ({ method, path, body })),
    }),
  };
  private readonly usersByToken = new Map<string, SignedInUser>();
  private readonly collections = new Map<string, SyncedDocuments>();
  private readonly listeners = new Map<WebSocket, SyncInfoMessage>();
  private readonly webSockets: WebSocketServer;
  private port = 0;

  private constructor(private readonly server: Server) {
    this.webSockets = new WebSocketServer({ server });
    server.on("request", (request, response) => void this.answer(request, response));
    this.webSockets.on("connection", (socket, { url }) => {
      if (url === LIVE_WORDS_PATH) hearSentences(socket);
      else if (url === TUTOR_VOICE_PATH) this.agent.listen(socket);
      else this.connect(socket);
    });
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
  addAccount(userId: string, user: Omit<SignIn["user"], "_id"> = {}): SignIn {
    // Of an account without a beginning the application thinks that somebody comes back after years.
    const signIn = { user: { _id: userId, createdAt: new Date().toISOString(), ...user }, token: randomUUID() };
    this.usersByToken.set(signIn.token, signIn.user);
    return signIn;
  }

  /** From now on only what is added afterwards counts. */
  endOtherSessions(userId: string): void {
    for (const [token, { _id }] of this.usersByToken) if (_id === userId) this.usersByToken.delete(token);
  }

  /**
   * What a prompt, decision, procedure, job or pipeline answers from now on, or what stands under a path: a value, or a function of
   * the call.
   */
  reply(name: string, reply: unknown): void {
    this.replies.set(name, reply);
  }

  /** For the answers: what a test wants to be said under this name, or else the usual. */
  replyTo(name: string, call: Call, usual?: unknown): unknown {
    const reply = this.replies.has(name) ? this.replies.get(name) : usual;
    return typeof reply === "function" ? reply(call) : reply;
  }

  /** Lets the answers to this path, prompt, job and so on go wrong, or with "*" all. Until `calm`, or so many times. */
  disturb(name: string, disturbance: Disturbance): void {
    this.disturbances.set(name, { ...disturbance });
  }

  calm(): void {
    this.disturbances.clear();
  }

  /** What was asked of this path, prompt, job and so on, in order. */
  calls(name = "*"): Call[] {
    return this.asked.filter((call) => namesOf(call).includes(name));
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
    for (const socket of this.webSockets.clients) socket.terminate();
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
    for (const what of ["Origin", "Headers", "Methods"]) response.setHeader(`Access-Control-Allow-${what}`, "*");
    response.setHeader("Access-Control-Expose-Headers", "*");
    response.setHeader(IDENTIFIER_HEADER, SERVER_IDENTIFIER);
    if (request.method === "OPTIONS") return void response.end();
    const { pathname: path, searchParams: query } = new URL(request.url!, this.url);
    const token = String(request.headers["x-auth-token"]);
    const user = this.usersByToken.get(token);
    if (!user && !openPaths.test(path) && !accountPathsWithoutSignIn.test(path))
      return sendAnswer(response, { refuse: "UNAUTHORIZED", message: "Unknown token" });
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    const bytes = Buffer.concat(chunks);
    const body = parseIfJson(String(bytes) || "{}") as any;
    if (path === SYNC_PATH) return this.sync(token, body, response);
    if (path === COUNT_NOTES_PATH) return this.count(body.knowledgeBaseId, response);

    const method = request.method!;
    const { entry, params } = this.findAnswer(method, path);
    const call: Call = {
      method,
      path,
      params,
      query,
      userId: user?._id,
      user,
      headers: request.headers,
      body,
      bytes,
      cameAt: Date.now(),
    };
    this.asked.push(call);
    response.on("close", () => {
      call.endedAt = Date.now();
      call.wasLeft = !response.writableFinished;
    });
    const disturbance = this.takeDisturbance(call);
    const answer: Answer = await entry(call);
    if ("refuse" in answer) call.refused = answer.refuse;
    if (!response.destroyed) await sendAnswer(response, answer, disturbance);
  }

  private findAnswer(method: string, path: string): { entry: Answers[string]; params: Record<string, string> } {
    for (const [pattern, entry] of Object.entries(this.answers)) {
      const [, ofMethod = "POST", ofPath] = /^(?:(\w+) )?(.*)$/.exec(pattern)!;
      const source = ofPath.replace(/:(\w+)/g, "(?<$1>[^/]+)").replace("*", "(?<rest>.+)");
      const match = method === ofMethod && new RegExp(`^${source}$`).exec(path);
      if (match) return { entry, params: { ...match.groups } };
    }
    return { entry: (call) => this.answerByTest(call), params: {} };
  }

  /** What only a test knows to answer. */
  private answerByTest(call: Call): Answer {
    const body = this.replyTo(call.path, call);
    return body === undefined ? { refuse: "NOT_FOUND" } : { body };
  }

  private takeDisturbance(call: Call): Disturbance | undefined {
    for (const name of namesOf(call)) {
      const disturbance = this.disturbances.get(name);
      if (!disturbance) continue;
      if (disturbance.times !== undefined && --disturbance.times <= 0) this.disturbances.delete(name);
      return disturbance;
    }
  }

  private count(owner: string, response: ServerResponse): void {
    const count = this.countNotes(owner);
    if (typeof count === "number") send(response, 200, { count });
    else send(response, count === "throttled" ? 429 : 500, { message: count });
  }

  private sync(token: string, { collectionName, request }: SyncCallBody, response: ServerResponse): void {
    const userId = this.usersByToken.get(token)!._id;
    const [, owner, , , , , sent] = request.a;
    const trouble = this.trouble({ userId, collectionName, sent: sent.length, bytes: JSON.stringify(sent).length });
    const refusal = this.knowledgeBases.isMember(owner, userId) ? refusals[trouble ?? ""] : 403;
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
      const userId = this.usersByToken.get(token)?._id;
      const mayHear = userId !== undefined && this.knowledgeBases.isMember(owner, userId) && rooms.includes(owner);
      if (mayHear && token !== sender) socket.send(JSON.stringify(message));
    }
  }
}

function send(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { "content-type": "application/json" });
  response.end(JSON.stringify(body));
}

/** Under which names a test can speak of the call, the narrowest first. */
function namesOf({ params, body, path }: Call): string[] {
  return [params.name, body?.name, body?.longPollingJob, params.pipeline, path, "*"].filter(
    (name) => name !== undefined,
  );
}
