import { createHash } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import path from "node:path";
import { decodeUri } from "#libs/shared/decode_uri.ts";
import { fileResponse } from "#libs/shell/file_response.ts";
import type { SchemeRequest } from "#libs/shell/shell.ts";
import { logAppProtocolError } from "../logs/request_errors.ts";

/** The builds of the page on this computer. */
export interface ServedBuilds {
  /** The one for new pages, then those on which older pages of this run still stand. */
  folders(): string[];
  /** The first of them was downloaded, so a file missing in it can be had back by doing without it. */
  isUsingDownloadedBundle(): boolean;
  /** A script or style of the downloaded build is missing: no page can run on it. */
  giveUpDownloadedBundle(): void;
}

const BUNDLE_HOSTS = new Set(["js", "static", "css", "offline_assets"]);
/** What the build writes there changes its name with its content, so a start need not ask for each of a hundred files. */
const NAMED_BY_CONTENT = /^js\/assets\/[^/]+-[\w-]{8}\.\w+$/;

/**
 * Serves the application's own files, `app://HOST/PATH`: the host is the first folder inside the build. The page itself is
 * `app://js/index.html`, so what it asks for relative to itself comes with a "js/" that the build may not have, and a reload
 * of one of its routes asks for a file that never existed.
 */
export function serveAppFiles(builds: ServedBuilds) {
  return async (request: SchemeRequest): Promise<Response> => {
    const folders = builds.folders().map((folder) => path.resolve(folder));
    const name = decodeUri(request.url.slice("app://".length).split(/[?#]/, 1)[0]);
    if (name.split(/[\\/]/).includes("..") || name.includes("\0")) return notFound();

    const names = name.startsWith("js/") ? [name, name.slice("js/".length)] : [name];
    const candidates = folders.flatMap((folder) => names.map((candidate) => path.join(folder, candidate)));
    const file = await findFile(candidates);
    if (!file && isPageRoute(name, request)) return pageResponse(path.join(folders[0], "index.html"), request);
    if (file?.endsWith(".html")) return pageResponse(file, request);
    try {
      const response = await fileResponse(file ?? candidates[0], request);
      response.headers.set("access-control-allow-origin", "app://js");
      if (NAMED_BY_CONTENT.test(name)) response.headers.set("cache-control", "max-age=31536000, immutable");
      return response;
    } catch (error) {
      const isCorrupt =
        builds.isUsingDownloadedBundle() && shouldClearBuildOverridesForMissingAppPath(candidates[0], request.url);
      logAppProtocolError(error, isCorrupt);
      if (isCorrupt) builds.giveUpDownloadedBundle();
      throw error;
    }
  };
}

/**
 * Scripts of the build run, and those that stand in the page as the build has written it. What gets into the page otherwise, by a
 * text from the web that was not cleaned well enough, does not: the page can reach the user's files. The same goes for style sheets,
 * which can tell a server what stands in the page.
 */
async function pageResponse(file: string, request: SchemeRequest): Promise<Response> {
  const response = await fileResponse(file, request);
  const page = await readFile(file, "utf8");
  const hashesOf = (inline: RegExp) =>
    Array.from(page.matchAll(inline), ([, text]) => ` 'sha256-${createHash("sha256").update(text!).digest("base64")}'`);
  const scripts = hashesOf(/<script>([\s\S]*?)<\/script>/g).join("");
  const styles = hashesOf(/<style>([\s\S]*?)<\/style>/g).join("");
  response.headers.set(
    "content-security-policy",
    `script-src 'self' 'wasm-unsafe-eval'${scripts}; script-src-attr 'none'; style-src-elem 'self'${styles}`,
  );
  response.headers.set("access-control-allow-origin", "app://js");
  return response;
}

/** Whether a missing file is part of the program. Pictures and the user's content are missing for reasons of their own. */
function shouldClearBuildOverridesForMissingAppPath(resolvedPath: string, requestUrl: string): boolean {
  const [, host, rest] = /^app:\/\/([^/?#]*)\/?([^?#]*)/.exec(requestUrl) ?? [];
  return (
    (BUNDLE_HOSTS.has(host) || rest === "") &&
    /\.(js|mjs|css|html|wasm)$/.test(resolvedPath) &&
    !resolvedPath.includes("%LOCAL_FILE%")
  );
}

function isPageRoute(name: string, request: SchemeRequest): boolean {
  if (!name.startsWith("js/")) return false;
  return Boolean(request.headers.get("accept")?.includes("text/html")) || !path.posix.basename(name).includes(".");
}

async function findFile(candidates: string[]): Promise<string | undefined> {
  for (const file of candidates) {
    const isFile = await stat(file).then(
      (found) => found.isFile(),
      () => false,
    );
    if (isFile) return file;
  }
}

function notFound(): Response {
  return new Response("Not found", { status: 404 });
}
