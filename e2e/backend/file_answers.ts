/*
 * Answers the test backend's requests about files and keeps uploads in one map per call of
 * `fileAnswers`. A client asks for an address by file name, puts the bytes there, then looks for
 * them or reads them. The address is also the map's key, so a request path has to arrive still
 * encoded to be found.
 */
import type { Answers } from "./answers.ts";
import type { TestBackend } from "./test_backend.ts";

/** Uploads, and the files that are there. */
export function fileAnswers(backend: TestBackend): Answers {
  const files = new Map<string, { bytes: Buffer; type: string }>();
  return {
    "/files/purge_cache_url": () => ({ body: {} }),
    "/files/download_and_upload_on_server"(call) {
      const { externalUrl } = call.body;
      return { body: backend.replyTo("/files/download_and_upload_on_server", call, { url: externalUrl }) };
    },
    "/files/get_readable_file"(call) {
      const article = { html: "<h1>Cells</h1><p>A cell has a membrane.</p>" };
      return { body: backend.replyTo("/files/get_readable_file", call, article) };
    },
    "/files/:name"({ body, userId }) {
      const { fileName, forceFileName = fileName } = body;
      const url = `${backend.url}/user_files/${userId}/${encodeURIComponent(forceFileName)}`;
      // A name that is taken gets no `signedUrl`. A forced name gets one even then, so its bytes
      // can be replaced.
      return { body: files.has(url) && !body.forceFileName ? { url, alreadyExists: true } : { url, signedUrl: url } };
    },
    "PUT /user_files/*"({ path, bytes, headers }) {
      files.set(backend.url + path, { bytes, type: String(headers["content-type"]) });
      return { body: {} };
    },
    "HEAD /user_files/*": ({ path }) => (files.has(backend.url + path) ? { body: {} } : { refuse: "NOT_FOUND" }),
    "GET /user_files/*"({ path, headers }) {
      const file = files.get(backend.url + path);
      if (!file) return { refuse: "NOT_FOUND" };
      const { bytes, type } = file;
      // Of 10 bytes, `bytes=4-` takes the default end 9 and yields `subarray(4, 10)` with `bytes
      // 4-9/10`. `bytes=-5` does not match, so the whole file is sent.
      const [, from, to = bytes.length - 1] = /bytes=(\d+)-(\d+)?/.exec(headers.range ?? "") ?? [];
      const common = { "content-type": type, "accept-ranges": "bytes" };
      if (from === undefined) return { body: bytes, headers: common };
      const range = { ...common, "content-range": `bytes ${from}-${to}/${bytes.length}` };
      return { body: bytes.subarray(Number(from), Number(to) + 1), status: 206, headers: range };
    },
  };
}
