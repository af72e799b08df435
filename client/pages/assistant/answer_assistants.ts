import { listenToHost } from "#client/runtime/window/desktop_host.ts";
import { messageOf } from "#client/window/errors/error_kinds.ts";
import { pageBridge } from "#libs/shared/page_bridge.ts";

/** Assistants on this computer reach the notes through the main process, as far as the user allows it. */
export function answerAssistants(): void {
  listenToHost("ipcListenOnMcpRequest", async ({ request, allowWrites, responseChannel }) => {
    pageBridge()?.send(responseChannel, await answerMcpRequest(request, allowWrites));
  });
}

async function answerMcpRequest(request: unknown, allowWrites: boolean) {
  try {
    const { handleKessaroMcpHttpRequest } = await import("./mcp_requests.ts");
    return await handleKessaroMcpHttpRequest(request, allowWrites);
  } catch (error) {
    return { error: messageOf(error) };
  }
}
