import type { IExecQueriesCommand, QueryReply } from "#libs/shared/sqlite_wire.ts";
import type { SqliteServerAddress } from "./server_state.ts";

interface Waiting {
  resolve(reply: QueryReply): void;
  reject(error: Error): void;
}

/** A connection to the SQLite server that stays open. Of each single request the browser makes more work than the server. */
export class QuerySocket {
  private readonly socket: WebSocket;
  private readonly waiting = new Map<number, Waiting>();
  private lastId = 0;
  /** Settled once it is open, or never will be. */
  readonly isReady: Promise<void>;

  constructor(private readonly address: SqliteServerAddress) {
    this.socket = new WebSocket(`ws://127.0.0.1:${address.port}`, address.authToken);
    this.isReady = new Promise((settle) => {
      for (const event of ["open", "close"]) this.socket.addEventListener(event, () => settle());
    });
    this.socket.onmessage = ({ data }) => {
      const [id, reply] = JSON.parse(data);
      this.waiting.get(id)?.resolve(reply);
      this.waiting.delete(id);
    };
    // Whatever goes wrong ends in its closing.
    this.socket.onerror = () => {};
    this.socket.onclose = () => {
      for (const { reject } of this.waiting.values()) reject(new Error("The socket was closed"));
      this.waiting.clear();
    };
  }

  get isOpen(): boolean {
    return this.socket.readyState === WebSocket.OPEN;
  }

  /** Each restart of the server gives it another address. */
  leadsTo({ port, authToken }: SqliteServerAddress): boolean {
    const isClosed = this.socket.readyState >= WebSocket.CLOSING;
    return !isClosed && port === this.address.port && authToken === this.address.authToken;
  }

  ask(command: IExecQueriesCommand): Promise<QueryReply> {
    const id = ++this.lastId;
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { resolve, reject });
      this.socket.send(JSON.stringify([id, command]));
    });
  }

  close(): void {
    this.socket.close();
  }
}
