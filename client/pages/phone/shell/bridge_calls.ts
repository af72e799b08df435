import { addInMemoryLog } from "#client/diagnostics/in_memory_log.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";

interface BridgeCallOptions {
  timeoutMs?: number;
  meta?: Record<string, unknown>;
  /** How many entries the answer has. */
  logCount?: boolean;
}

const LOG = "native_bridge";

/** The shell waits for an answer, and must not wait for ever. What comes too late is dropped. */
export async function runNativeBridgeCall<T>(
  name: string,
  call: () => Promise<T>,
  { timeoutMs = 10_000, meta, logCount = false }: BridgeCallOptions = {},
): Promise<T> {
  addInMemoryLog(LOG, `${name}.start`, { timeoutMs, ...meta });
  let isTooLate = false;
  try {
    const result = await orAfter(timeoutMs, call(), () => {
      isTooLate = true;
      throw new Error(`${name} timeout`);
    });
    const count = Array.isArray(result) ? result.length : 0;
    addInMemoryLog(LOG, `${name}.success`, { ...meta, ...(logCount && { count }) });
    return result;
  } catch (error) {
    const message = messageOf(error);
    addInMemoryLog(LOG, `${name}.${isTooLate ? "timeout" : "error"}`, { ...meta, error: message });
    throw error;
  }
}
