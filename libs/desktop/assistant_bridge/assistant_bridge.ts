/*
 * Runs a small HTTP server on the loopback address through which assistants send requests to the
 * page of the main window. The page controls it over three channels that switch it, set the access
 * mode and read its state; each of them answers with the full description. The settings keep the
 * switch, the mode and the token between runs, while `server` and `error` tell how the present run
 * stands. A request is checked by `answerAssistant` and then goes to `askPage` with the permission
 * to write or without it.
 */
import { randomBytes } from "node:crypto";
import { createServer, type Server } from "node:http";
import type { KessaroMcpAccessMode, KessaroMcpSettings } from "#libs/shared/ipc_channels.ts";
import type { PageIpc } from "../page_ipc.ts";
import type { SettingsStore } from "../settings_store.ts";
import { answerAssistant } from "./endpoint.ts";

export interface AssistantBridgeOptions {
  ipc: PageIpc;
  settings: SettingsStore;
  /** Has the page of the main window work on a request. */
  askPage(request: unknown, allowWrites: boolean): Promise<PageAnswer>;
  /**
   * Takes the place of `ASSISTANT_PORT`, so that tests can each use a free one.
   */
  port?: number;
}

export interface PageAnswer {
  statusCode: number;
  body?: unknown;
}

const ASSISTANT_PORT = 9312;
const PATH = "/mcp";
/**
 * Typed as `unknown[]` so that `includes` accepts a value not yet checked, while `satisfies` still
 * holds the entries to the known modes.
 */
const ACCESS_MODES: unknown[] = ["read-only", "read-write"] satisfies KessaroMcpAccessMode[];

/** Lets assistants on this computer work with the user's notes, as far as the user allows it. */
export class AssistantBridge {
  private server?: Server;
  private error?: string;

  constructor(private readonly options: AssistantBridgeOptions) {
    const { ipc, settings } = options;
    ipc.handle("GET_KESSARO_MCP_SETTINGS", () => this.describe());
    ipc.handle("SET_KESSARO_MCP_ENABLED", async (_sender, isEnabled) => {
      if (typeof isEnabled !== "boolean") throw new Error("MCP enabled state must be a boolean.");
      // Comes before the settings are written: if the port is taken this throws, and the bridge is
      // not stored as enabled.
      if (isEnabled) await this.start();
      else this.stop();
      settings.set("kessaroMcpEnabled", isEnabled);
      if (isEnabled) settings.set("kessaroMcpHasBeenEnabled", true);
      return this.describe();
    });
    ipc.handle("SET_KESSARO_MCP_ACCESS_MODE", (_sender, mode) => {
      if (!ACCESS_MODES.includes(mode)) throw new Error("Invalid MCP access mode.");
      settings.set("kessaroMcpAccessMode", mode);
      return this.describe();
    });
  }

  /** At the application's start. A failure is left for the settings to show. */
  async startKessaroMcpServer(): Promise<void> {
    if (this.options.settings.get("kessaroMcpEnabled")) await this.start().catch(() => {});
  }

  /**
   * `close` only ends listening and would leave open connections alive, so these are closed as
   * well. Without a server it does nothing.
   */
  stop(): void {
    this.server?.close();
    this.server?.closeAllConnections();
    this.server = undefined;
  }

  private async start(): Promise<void> {
    // Switching on twice keeps the running server.
    if (this.server) return;
    const server = createServer((request, response) => {
      const { askPage } = this.options;
      // Read for each request, so a change of mode holds from the next one on without a restart.
      const allowWrites = this.accessMode() === "read-write";
      const access = { host: this.host(), path: PATH, token: this.token() };
      void answerAssistant(request, response, access, (body) => askPage(body, allowWrites));
    });
    try {
      await new Promise<void>((resolve, reject) => {
        // `listen` reports a taken port by an event and not by an exception; the promise turns
        // that into a rejection.
        server.once("error", reject);
        server.listen(this.port(), "127.0.0.1", resolve);
      });
    } catch (error) {
      this.error = (error as Error).message;
      console.warn("[Kessaro MCP] Failed to start:", error);
      throw error;
    }
    // Set only once the server listens, so `running` is never true after a failed start. A success
    // also clears the earlier error.
    this.server = server;
    this.error = undefined;
    console.log("[Kessaro MCP] Listening at", this.url());
  }

  private describe(): KessaroMcpSettings {
    const { settings } = this.options;
    return {
      accessMode: this.accessMode(),
      accessToken: this.token(),
      enabled: settings.get("kessaroMcpEnabled") ?? false,
      error: this.error,
      hasBeenEnabled: settings.get("kessaroMcpHasBeenEnabled") ?? false,
      running: this.server !== undefined,
      url: this.url(),
    };
  }

  private accessMode(): KessaroMcpAccessMode {
    // Until the user chooses a mode, assistants may only read.
    return this.options.settings.get("kessaroMcpAccessMode") ?? "read-only";
  }

  /** It stays the same, since it stands in the assistants' own settings. */
  private token(): string {
    const { settings } = this.options;
    const stored = settings.get("kessaroMcpAccessToken");
    if (stored) return stored;
    // Made when first needed, even by a mere look at the settings: 32 random bytes, which give 43
    // characters in base64url.
    const token = randomBytes(32).toString("base64url");
    settings.set("kessaroMcpAccessToken", token);
    return token;
  }

  private port(): number {
    return this.options.port ?? ASSISTANT_PORT;
  }

  private host(): string {
    // Also handed to `answerAssistant` with each request, so the address shown and the host it is
    // given cannot differ.
    return `127.0.0.1:${this.port()}`;
  }

  private url(): string {
    return `http://${this.host()}${PATH}`;
  }
}
