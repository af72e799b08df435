import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { addToSyncHistoryGeneral } from "../sync/sync_history.ts";

/** The backend sends this header with every answer, and names it to readers of other origins. */
export const IDENTIFIER_HEADER = "kessaroidentifier";
export const SERVER_IDENTIFIER = "kessaro-backend";

/** The code of the failure when somebody else has answered. */
export const INTERCEPTED = "Request was intercepted by MITM proxy";

/** Whoever sends these stands before the backend and cannot know the header. */
const STATUSES_OF_OTHERS = [408, 502, 503, 520, 522, 524];
const TIMEOUT_TEXT_OF_THE_NETWORK =
  "The initial connection between Cloudflare's network and the origin web server timed out";

export interface CheckedAnswer {
  status: number;
  headers: Record<string, string>;
  data: unknown;
}

/** Refuses an answer that pretends to come from the backend, as that of a proxy that reads along. */
export function checkServerIdentifier(url: string, answer: CheckedAnswer, extraMessage: string): void {
  const isOfBackend = backendBaseUrl !== "" && url.startsWith(backendBaseUrl);
  if (!isOfBackend || answer.headers[IDENTIFIER_HEADER] === SERVER_IDENTIFIER) return;
  if (STATUSES_OF_OTHERS.includes(answer.status)) return;
  const text = typeof answer.data === "string" ? answer.data : (JSON.stringify(answer.data) ?? "");
  if (text.includes(TIMEOUT_TEXT_OF_THE_NETWORK)) return;
  const time = currentTimeMs();
  addToSyncHistoryGeneral("Intercepted by MITM proxy or server down", {
    url,
    time,
    status: answer.status,
    extraMessage,
  });
  throw new DomainError(500, INTERCEPTED, `Kessaro is being blocked by a firewall on your network. ${extraMessage}`);
}
