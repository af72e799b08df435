import type { Server } from "node:http";
import { WebSocketServer } from "ws";
import type { IExecQueriesCommand, QueryReply } from "#libs/shared/sqlite_wire.ts";
import type { SQLiteDatabaseDirectory } from "./database_directory.ts";

interface QuerySocketOptions {
  authToken: string;
  databases: Pick<SQLiteDatabaseDirectory, "isClosed">;
  answerQueries(command: IExecQueriesCommand): Promise<QueryReply>;
}

/** Connections that stay open. Each message is a command with a number, and comes back as the reply with this number. */
export function acceptQuerySockets(server: Server, { authToken, databases, answerQueries }: QuerySocketOptions): void {
  const sockets = new WebSocketServer({ noServer: true, maxPayload: 2 ** 30, perMessageDeflate: false });
  server.on("upgrade", (request, connection, head) => {
    // The only header that a page can choose for a socket.
    if (request.headers["sec-websocket-protocol"] !== authToken) return void connection.destroy();
    sockets.handleUpgrade(request, connection, head, (socket) => {
      // What is wrong with a connection also closes it.
      socket.on("error", () => {});
      socket.on("message", async (data) => {
        // As with single requests, the page shall wait for the next server.
        if (databases.isClosed) return socket.terminate();
        const [id, command] = JSON.parse(String(data));
        const reply = await answerQueries(command);
        try {
          socket.send(JSON.stringify([id, reply]));
        } catch {
          // It is too long for one text. The page asks again by a single request, which tells why that fails.
          socket.terminate();
        }
      });
    });
  });
}
