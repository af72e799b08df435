/*
 * Carries one thread's traffic with the backend: `send` makes one HTTP call per exchange and
 * translates the answer into a `SyncResponse`, while a websocket only reports events. The first
 * joined room starts a loop that keeps the websocket open from then on, waiting longer after each
 * failure. The set of rooms links the two halves: it is sent whole at each opening and whenever a
 * room is added to an open socket. Refusals by the backend also set session flags that other
 * windows see.
 */
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { joinServerUrl } from "../backend/backend_request.ts";
import { INTERCEPTED } from "../backend/server_identifier.ts";
import { SignInStore } from "../backend/sign_in.ts";
import { shownKnowledgeBaseId } from "../ids/current_knowledge_base.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import { TabSyncedSession } from "../worker/tab_synced_session.ts";
import { onlineFlag } from "./online.ts";
import type { SyncTransport } from "./sync_client.ts";
import { addToSyncHistoryGeneral } from "./sync_history.ts";
import { syncHttpCall } from "./sync_http_call.ts";
import {
  BLOCKED,
  ClientMessageKind,
  NEED_TO_UPGRADE_SYNC_CODE_RESPONSE,
  type ServerBatch,
  ServerMessageKind,
  SYNC_PATH,
  type SyncCallBody,
  type SyncInfoMessage,
  type SyncResponse,
  THROTTLED,
  type TriggerSyncMessage,
  WEBSOCKET_PATH,
} from "./sync_protocol.ts";

/**
 * Bounds the delay before the random factor is applied, so a real pause can last up to 45 seconds.
 */
const LONGEST_RECONNECT_DELAY_MS = 30_000;

/**
 * The way to the backend. Documents travel over HTTP. A websocket beside it tells when another device has sent something,
 * and whether the backend can be reached.
 */
export class BackendConnection implements SyncTransport {
  readonly connectedFlag = new WaitableFlag("isWebsocketConnectedFlag");
  readonly connectedEvent = new EventHub<void>("onConnectToWebsocketRegistry");
  readonly lostEvent = new EventHub<void>("websocketLost");
  /** Another device has changed that knowledge base. */
  readonly triggerEvent = new EventHub<KnowledgeBaseId>("triggerSync");
  /**
   * Only grows, and that is why its size is 1 just once and the connecting loop is started a
   * single time.
   */
  private readonly rooms = new Set<KnowledgeBaseId>();
  private socket?: WebSocket;

  get isConnected(): boolean {
    return this.connectedFlag.triggered;
  }

  /**
   * A room added while the socket is still opening needs no message of its own, since `onopen`
   * introduces the whole set.
   */
  joinRoom(knowledgeBaseId: KnowledgeBaseId): void {
    if (this.rooms.has(knowledgeBaseId)) return;
    this.rooms.add(knowledgeBaseId);
    if (this.isConnected) this.introduce();
    else if (this.rooms.size === 1) void this.stayConnected();
  }

  async send(body: SyncCallBody, signal: AbortSignal): Promise<SyncResponse> {
    const token = SignInStore.get()?.token;
    if (!token) return { status: "error", error: "Nobody is signed in" };
    const reply = await syncHttpCall<ServerBatch | { deleteStolenItem: string }>(
      joinServerUrl(SYNC_PATH),
      token,
      body,
      signal,
    ).catch((error) => {
      // An intercepted call becomes the answer `BLOCKED`; every other failure is thrown on to the
      // caller.
      if (error instanceof DomainError && error.code === INTERCEPTED) return undefined;
      throw error;
    });
    if (!reply) return { status: "error", error: BLOCKED };
    // Looked up after the reply has come, so it concerns the knowledge base shown now, not the one
    // shown at sending.
    const isOnScreen = body.request.a[1] === shownKnowledgeBaseId();
    if (!reply.withError) {
      TabSyncedSession.needToReAuthenticate.set(false);
      if (isOnScreen) TabSyncedSession.cannotAccessKB.set(false);
      if ("deleteStolenItem" in reply) return { status: "deleteStolenItem", itemId: reply.deleteStolenItem };
      return { status: "success", data: reply };
    }
    const { status, message } = reply;
    if (message === NEED_TO_UPGRADE_SYNC_CODE_RESPONSE) TabSyncedSession.needToUpgradeSyncing.set(true);
    // Another token may have taken its place meanwhile, as when the other devices are logged out.
    if (status === 401 && token === SignInStore.get()?.token) TabSyncedSession.needToReAuthenticate.set(true);
    if (status === 403 && isOnScreen) TabSyncedSession.cannotAccessKB.set(true);
    // Has a status of its own because repeating the same upload would not help: `CollectionSync`
    // halves it, for example from 2000 documents to 1000.
    if (status === 413) return { status: "tooLarge" };
    return { status: "error", error: status === 429 ? THROTTLED : message || `Status ${status}` };
  }

  private async stayConnected(): Promise<void> {
    for (let failures = 0; ; failures++) {
      await onlineFlag.waitUntilTrue();
      if (await this.connectOnce()) failures = 0;
      // The first failure waits about 1 second, the next 2, then 4; the sixth would give 32 and is
      // cut to 30. The factor between 0.5 and 1.5 keeps clients that lost the backend together
      // from returning together.
      await sleep(Math.min(LONGEST_RECONNECT_DELAY_MS, 1000 * 2 ** failures) * (0.5 + Math.random()));
    }
  }

  /** Resolves when the connection has ended, or could not be made: whether there was one. */
  private connectOnce(): Promise<boolean> {
    return new Promise((resolve) => {
      // Only the leading `http` is replaced, so `https` turns into `wss`.
      const socket = new WebSocket(joinServerUrl(WEBSOCKET_PATH).replace(/^http/, "ws"));
      this.socket = socket;
      socket.onopen = () => {
        addToSyncHistoryGeneral("socket.open", { time: currentTimeMs() });
        this.introduce();
        this.connectedFlag.set(true);
        this.connectedEvent.dispatchEvent();
      };
      socket.onmessage = ({ data }) => this.receive(JSON.parse(data));
      // `onclose` follows.
      socket.onerror = () => {};
      socket.onclose = ({ code }) => {
        // Has to be read before the flag is cleared: otherwise `lostEvent` would never be sent and
        // the delays would not start again from the shortest.
        const wasConnected = this.isConnected;
        this.connectedFlag.set(false);
        if (wasConnected) {
          addToSyncHistoryGeneral("socket.close", { time: currentTimeMs(), code });
          this.lostEvent.dispatchEvent();
        }
        resolve(wasConnected);
      };
    });
  }

  /** In a message and not in the address, which ends up in logs. */
  private introduce(): void {
    const token = SignInStore.get()?.token ?? "";
    const message: SyncInfoMessage = { kind: ClientMessageKind.SyncInfo, token, rooms: [...this.rooms] };
    this.socket?.send(JSON.stringify(message));
  }

  private receive(message: TriggerSyncMessage): void {
    if (message.kind === ServerMessageKind.TriggerSync) this.triggerEvent.dispatchEvent(message.room);
  }
}
