import { writeFile } from "node:fs/promises";
import type { ReadableStream } from "node:stream/web";
import { MAX_REMOTE_FILE_BYTES, type RemoteFile } from "#libs/shared/ipc_channels.ts";
import { browserHeaders } from "../url_title.ts";

const MAX_REDIRECTS = 20;
const HEADERS_TIMEOUT_MS = 1000;
/** Somebody waits. A slow server sends something now and then. */
const LONGEST_SILENCE_MS = 15_000;
const TOO_LARGE = "Remote file exceeds the 300 MB upload limit.";

/** Fetches a web file into memory. It never leaves the web, wherever the server sends it. */
export async function fetchRemoteFile(address: string): Promise<RemoteFile> {
  const request = new AbortController();
  const silence = setTimeout(() => request.abort(new Error("The server does not answer.")), LONGEST_SILENCE_MS);
  try {
    const response = await followRedirects(new URL(address), request.signal);
    if (!response.ok) throw new Error(`Failed to fetch file: ${response.status}`);
    if (Number(response.headers.get("content-length")) > MAX_REMOTE_FILE_BYTES) throw new Error(TOO_LARGE);
    const data = await readBody(response.body as ReadableStream<Uint8Array> | null, () => silence.refresh());
    return { data, contentType: response.headers.get("content-type") ?? "" };
  } catch (error) {
    request.abort();
    throw error;
  } finally {
    clearTimeout(silence);
  }
}

async function followRedirects(address: URL, signal: AbortSignal): Promise<Response> {
  let url = address;
  for (let redirects = 0; ; redirects++) {
    if (!/^https?:$/.test(url.protocol)) throw new Error("Remote files must use HTTP or HTTPS.");
    if (redirects > MAX_REDIRECTS) throw new Error("Too many remote file redirects.");
    const response = await fetch(url, { headers: browserHeaders, redirect: "manual", signal });
    const target = response.headers.get("location");
    if (response.status < 300 || response.status > 399 || !target) return response;
    await response.body?.cancel();
    url = new URL(target, url);
  }
}

async function readBody(body: ReadableStream<Uint8Array> | null, onChunk: () => void): Promise<Uint8Array> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body ?? []) {
    onChunk();
    size += chunk.byteLength;
    if (size > MAX_REMOTE_FILE_BYTES) throw new Error(TOO_LARGE);
    chunks.push(chunk);
  }
  return new Uint8Array(Buffer.concat(chunks, size));
}

/** Saves a web file of any size. The server has a second to answer and all the time it needs to send. */
export async function saveRemoteFile(address: string, file: string): Promise<void> {
  const request = new AbortController();
  const timer = setTimeout(() => request.abort(new Error("The server did not answer in time")), HEADERS_TIMEOUT_MS);
  const response = await fetch(address, { headers: browserHeaders, signal: request.signal }).finally(() =>
    clearTimeout(timer),
  );
  await saveResponse(response, file);
}

interface SaveOptions {
  mode?: number;
  /** Sees all that comes on its way to the file. */
  watch?(chunks: AsyncIterable<Uint8Array>): AsyncIterable<Uint8Array>;
}

export async function saveResponse(
  response: Response,
  file: string,
  { mode, watch = (chunks) => chunks }: SaveOptions = {},
): Promise<void> {
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`Failed to download file: ${response.status}`);
  }
  // Unlike a stream to the file, this never makes it once the answer has failed.
  const body = response.body as ReadableStream<Uint8Array> | null;
  await writeFile(file, body ? watch(body) : "", { mode }).finally(() =>
    // Where no file can be made, nobody has read it.
    body?.cancel().catch(() => {}),
  );
}
