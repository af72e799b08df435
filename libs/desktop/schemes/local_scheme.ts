import path from "node:path";
import { originOf } from "#libs/shared/origins.ts";
import { fileResponse } from "#libs/shell/file_response.ts";
import type { SchemeRequest } from "#libs/shell/shell.ts";
import type { FileAccessPolicy } from "../files/file_access_policy.ts";

/** Serves the user's own files to the application's page: `local://` and the percent-encoded absolute path. */
export function serveLocalFiles(policy: FileAccessPolicy, pageAddress: string) {
  const pageOrigin = originOf(pageAddress);
  return async (request: SchemeRequest): Promise<Response> => {
    if (request.initiator !== undefined && request.initiator !== pageOrigin) return refused();
    // Cut before decoding: the name of a file may hold both signs.
    const file = decodeURIComponent(request.url.slice("local://".length).split(/[?#]/, 1)[0]);
    let allowed: string;
    try {
      allowed = await policy.getAllowedLocalPath(path.resolve("/", file));
    } catch (error) {
      console.warn("Refused a local file:", (error as Error).message);
      return refused();
    }
    const response = await fileResponse(allowed, request);
    // A picture or page that somebody else has made is only shown: no script in it runs, which could read all other files.
    response.headers.set("content-security-policy", "sandbox");
    response.headers.set("access-control-allow-origin", pageOrigin);
    // Without a look at them, a reader takes the whole of a large file before it shows the first page.
    response.headers.set("access-control-expose-headers", "accept-ranges, content-range, content-length");
    return response;
  };
}

function refused(): Response {
  return new Response(null, { status: 403 });
}
