import { once } from "node:events";
import type { Server } from "node:http";
import { setTimeout as sleep } from "node:timers/promises";

const FIRST_PORT = 9320;
const LAST_PORT = 9999;

/** A server that has just ended may still hold its port. Pausing at every one would keep the user waiting for a minute. */
const PORTS_WITH_PAUSE = 10;

/** Listens on the first free port, for this computer only. Answers nothing when none is. */
export async function listenOnFreePort(server: Server): Promise<number | undefined> {
  for (let port = FIRST_PORT; port <= LAST_PORT; port++) {
    try {
      server.listen(port, "127.0.0.1");
      await once(server, "listening");
      return port;
    } catch (error) {
      console.warn("Failed to spawn server", (error as Error).message);
      if (port < FIRST_PORT + PORTS_WITH_PAUSE) await sleep(100);
    }
  }
  return undefined;
}
