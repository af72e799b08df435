import { isRecord } from "#client/runtime/values/records.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { sendRequest } from "#libs/shared/http_request.ts";
import { checkServerIdentifier } from "../backend/server_identifier.ts";
import { addToSyncHistoryGeneral } from "./sync_history.ts";

/** What the backend has answered: the fields of its reply, or why it refuses. */
export type SyncReply<T> =
  ({ withError: false } & T) | { withError: true; status: number; message: string; syncErrorDiagnostics?: object };

/** Stands for an answer that names no status. */
const UNKNOWN_STATUS = 800;

/** One call of the exchange over HTTP. It fails when no answer came or somebody else has answered. */
export async function syncHttpCall<T>(
  url: string,
  token: string,
  body: { syncRequestId: string },
  signal?: AbortSignal,
): Promise<SyncReply<T>> {
  const { syncRequestId } = body;
  addToSyncHistoryGeneral("capAsyncSyncCall-send", { time: currentTimeMs(), url, syncRequestId });
  const headers = { "x-auth-token": token };
  const response = await sendRequest(url, { method: "POST", data: body, headers, signal });
  const { status, data } = response;
  addToSyncHistoryGeneral("capAsyncSyncCall-receive", { time: currentTimeMs(), url, status, syncRequestId });
  checkServerIdentifier(url, response, `Syncing cannot work. Status:${status}`);
  return normalizeSyncReply<T>(data, status);
}

function normalizeSyncReply<T>(value: unknown, status?: number): SyncReply<T> {
  const reply = isRecord(value) && "data" in value ? value.data : value;
  const fields = isRecord(reply) ? reply : {};
  const known = status ?? fields.status;
  if (known === 200) return { withError: false, ...(fields as T) };
  const message = typeof reply === "string" ? reply : fields.message;
  return {
    withError: true,
    status: typeof known === "number" ? known : UNKNOWN_STATUS,
    message: typeof message === "string" ? message : "",
    ...(isRecord(fields.syncErrorDiagnostics) && { syncErrorDiagnostics: fields.syncErrorDiagnostics }),
  };
}
