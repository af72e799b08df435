import type { RequestFailure, ShellSession } from "#libs/shell/shell.ts";

const NETWORK_ERROR = /^net::ERR_[A-Z0-9_]+$/;

/** Logs failed requests to the application's own services. Paths, queries and bodies can hold private content and stay out. */
export function registerRequestErrorLogging(session: ShellSession, remoteUrls: string[]): void {
  const origins = new Set(remoteUrls.map((url) => new URL(url).origin));
  if (origins.size === 0) return;
  session.onRequestError((failure) => {
    const url = new URL(failure.url);
    if (!origins.has(new URL(failure.url.replace(/^ws/, "http")).origin)) return;
    console.warn("request-error", JSON.stringify(toRecord(failure, url)));
  });
}

/** Logs a file of the application that could not be served. */
export function logAppProtocolError(error: unknown, clearsBuildOverrides: boolean): void {
  const record = {
    time: Date.now(),
    kind: clearsBuildOverrides ? "bundleAsset" : "otherAsset",
    error: error instanceof Error && NETWORK_ERROR.test(error.message) ? error.message : "unknown",
    errorName: error instanceof Error ? error.name : typeof error,
    clearsBuildOverrides,
  };
  console.warn("app-protocol-error", JSON.stringify(record));
}

function toRecord({ id, time, method, kind, error }: RequestFailure, url: URL) {
  return {
    requestId: id,
    time,
    origin: `${url.protocol}//${url.host}`,
    kind: url.pathname.startsWith("/sync/") ? "sync" : "remote",
    method,
    resourceType: kind,
    error: NETWORK_ERROR.test(error) ? error : "unknown",
  };
}
