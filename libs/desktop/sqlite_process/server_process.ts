import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { connect } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import { PORT_PREFIX, PORT_RECEIVED } from "#libs/shared/sqlite_wire.ts";

export interface ServerOptions {
  /** The server's script. */
  program: string;
  homeFolder: string;
  desktopSessionId: string;
  appVersion: string;
  /** For development: failures of diagnostics are shown to the user too. */
  allowDiagnosticErrorToasts: boolean;
  /** Gets the texts that the user has to see. */
  onError?: (message: string) => void;
}

const START_TIMEOUT = 20_000;
const FORK_RETRIES = 5;

/** Starts a server and answers once it takes requests. Leaves no process behind when it fails. */
export async function startServerProcess(
  options: ServerOptions,
  authToken: string,
): Promise<{ child: ChildProcess; port: number }> {
  const child = await spawnProcess(options, authToken).catch((error: Error) => {
    throw new Error(`Failed to spawn process: ${error.message}`);
  });
  try {
    const port = await getPortOfProcess(child, options.onError);
    await waitForPort(port).catch((error: Error) => {
      const message = `Failed to await port after start: ${error.message}`;
      options.onError?.(message);
      throw new Error(message);
    });
    return { child, port };
  } catch (error) {
    child.kill("SIGKILL");
    throw error;
  }
}

async function spawnProcess(options: ServerOptions, authToken: string): Promise<ChildProcess> {
  const { program, homeFolder, desktopSessionId, appVersion, allowDiagnosticErrorToasts } = options;
  for (let retry = 1; ; retry++) {
    try {
      const child = fork(program, [homeFolder, desktopSessionId, appVersion, String(allowDiagnosticErrorToasts)], {
        // Everybody can read the arguments of a process, but not its environment.
        env: { ...process.env, AUTH_TOKEN: authToken },
        stdio: ["inherit", "inherit", "inherit", "ipc"],
        detached: true,
      });
      await once(child, "spawn");
      child.on("error", (error) => console.warn("SQLite server process", error.message));
      return child;
    } catch (error) {
      if (retry > FORK_RETRIES) throw error;
      await sleep(backoff(retry));
    }
  }
}

/** Listens to the server for the rest of its life: it repeats its port until it is answered, and reports failures. */
function getPortOfProcess(child: ChildProcess, onError: ServerOptions["onError"]): Promise<number> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error("Timeout of getting port number")), START_TIMEOUT);
    child.once("exit", (code, signal) => {
      clearTimeout(timer);
      reject(new Error(`The server ended before it told its port (${code ?? signal})`));
    });
    child.on("message", (message) => {
      if (typeof message !== "string") return;
      if (message.startsWith(PORT_PREFIX)) {
        clearTimeout(timer);
        child.send(PORT_RECEIVED, () => {});
        resolve(Number.parseInt(message.slice(PORT_PREFIX.length), 10));
      } else {
        const text = parseErrorToast(message);
        if (text !== undefined) onError?.(text);
      }
    });
  });
}

function parseErrorToast(message: string): string | undefined {
  try {
    const parsed = JSON.parse(message);
    return parsed?.type === "error-toast" ? String(parsed.message) : undefined;
  } catch {
    return undefined;
  }
}

async function waitForPort(port: number): Promise<void> {
  const deadline = Date.now() + START_TIMEOUT;
  for (;;) {
    const socket = connect(port, "127.0.0.1");
    try {
      await once(socket, "connect");
      return;
    } catch {
      if (Date.now() > deadline) throw new Error("Timeout waiting");
      await sleep(100);
    } finally {
      socket.destroy();
    }
  }
}

/** Milliseconds to wait before the n-th retry: 1, 2, 4 … seconds, and up to twice that. */
export function backoff(retry: number): number {
  return 1000 * 2 ** (retry - 1) * (1 + Math.random());
}
