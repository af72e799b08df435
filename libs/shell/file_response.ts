import { createReadStream } from "node:fs";
import { open, readFile } from "node:fs/promises";
import { Readable } from "node:stream";
import { contentType } from "mime-types";
import type { SchemeRequest } from "./shell.ts";

/** Files up to this size are read whole: quicker than a stream for the many small files of a page. */
const STREAM_FROM_BYTES = 1_000_000;

/**
 * A file as the answer to a page: with its type, in parts when the page asks for a part (sound, films, PDFs), and "not
 * modified" when the browser holds it already. Rejects when the file cannot be read.
 */
export async function fileResponse(file: string, request?: Pick<SchemeRequest, "headers">): Promise<Response> {
  const { size, mtimeMs } = await regularFile(file);
  const version = `"${size.toString(36)}-${Math.round(mtimeMs).toString(36)}"`;
  const headers: Record<string, string> = {
    "content-type": contentType(file.slice(file.lastIndexOf("/") + 1)) || "application/octet-stream",
    // Ask each time: an update replaces files under the same name.
    "cache-control": "no-cache",
    "accept-ranges": "bytes",
    etag: version,
  };
  if (request?.headers.get("if-none-match") === version) return new Response(null, { status: 304, headers });

  const range = request?.headers.get("range");
  const ifRange = request?.headers.get("if-range");
  const part = range && (!ifRange || ifRange === version) ? readRange(range, size) : undefined;
  if (part === "unsatisfiable") {
    return new Response(null, { status: 416, headers: { ...headers, "content-range": `bytes */${size}` } });
  }
  const { start, end } = part ?? { start: 0, end: size - 1 };
  headers["content-length"] = String(end - start + 1);
  if (part) headers["content-range"] = `bytes ${start}-${end}/${size}`;
  return new Response(await read(file, size, start, end), { status: part ? 206 : 200, headers });
}

async function read(file: string, size: number, start: number, end: number): Promise<BodyInit> {
  if (size > STREAM_FROM_BYTES) return Readable.toWeb(createReadStream(file, { start, end })) as unknown as BodyInit;
  return new Uint8Array(await readFile(file)).subarray(start, end + 1);
}

async function regularFile(file: string) {
  const handle = await open(file);
  try {
    const stat = await handle.stat();
    if (!stat.isFile()) throw Object.assign(new Error(`Not a file: ${file}`), { code: "EISDIR" });
    return stat;
  } finally {
    await handle.close();
  }
}

/** Only one part at a time: browsers ask for no more, and a server may answer others with the whole file. */
function readRange(range: string, size: number): { start: number; end: number } | "unsatisfiable" | undefined {
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(range.trim()) ?? [];
  if (!from && !to) return undefined;
  const start = from ? Number(from) : Math.max(0, size - Number(to));
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1;
  return start >= size || start > end ? "unsatisfiable" : { start, end };
}
