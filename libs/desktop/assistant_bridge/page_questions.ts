/*
 * Turns one request to the main window's page into a promise. The page gets the request with the
 * name of a channel made for it alone, and whichever comes first, an answer there or the timeout,
 * ends both the listener and the timer.
 */
import { randomUUID } from "node:crypto";
import type { PageIpc } from "../page_ipc.ts";
import type { AppWindowRegistry } from "../windows/app_windows.ts";
import type { PageAnswer } from "./assistant_bridge.ts";

const TIMEOUT_MS = 60_000;

/** Hands a request to the page of the main window and waits for the answer on a channel of its own. */
export function askMainPage(
  ipc: PageIpc,
  windows: AppWindowRegistry,
  request: unknown,
  allowWrites: boolean,
): Promise<PageAnswer> {
  const window = windows.getMainWindow();
  if (!window) return Promise.reject(new Error("Open the Kessaro desktop app before calling MCP tools."));
  return new Promise((resolve, reject) => {
    const responseChannel = `kessaro_mcp_response_${randomUUID()}`;
    const stopListening = ipc.listen(responseChannel, (_sender, answer) => {
      finish();
      if (isPageAnswer(answer)) resolve(answer);
      else reject(new Error(typeof answer?.error === "string" ? answer.error : "Invalid response from Kessaro."));
    });
    const timer = setTimeout(() => {
      finish();
      reject(new Error("Timed out waiting for the Kessaro desktop app."));
    }, TIMEOUT_MS);
    const finish = () => {
      clearTimeout(timer);
      stopListening();
    };
    // Comes last, when listener and timer are in place, so that even a quick answer finds someone
    // listening.
    windows.notify(window, "ipcListenOnMcpRequest", { allowWrites, request, responseChannel });
  });
}

/**
 * Whole numbers from 200 to 599 pass. With 199, 600 or the text "200" the promise rejects, using
 * the page's `error` text if it sent one.
 */
function isPageAnswer(answer: any): answer is PageAnswer {
  const statusCode = answer?.statusCode;
  return Number.isInteger(statusCode) && statusCode >= 200 && statusCode <= 599;
}
