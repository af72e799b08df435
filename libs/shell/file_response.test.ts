/*
 * Checks `fileResponse` against real files in a temporary folder, which is removed at the end. A
 * ten-byte file and one of 1,500,000 bytes cover both ways of reading, whole and as a stream. The
 * second test rewrites the small file, so the table of ranges relies on running before it.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterAll, expect, test } from "vitest";
import { fileResponse } from "./file_response.ts";

const folder = mkdtempSync(path.join(os.tmpdir(), "file-response-"));
afterAll(() => rmSync(folder, { recursive: true }));
const small = path.join(folder, "a.txt");
writeFileSync(small, "0123456789");
const large = path.join(folder, "b.bin");
writeFileSync(large, Buffer.alloc(1_500_000, "x"));

const ask = (file: string, headers: Record<string, string> = {}) =>
  fileResponse(file, { headers: new Headers(headers) });

// Ends are inclusive: of ten bytes, `bytes=-3` means 7 to 9, and an end of 99 is cut to 9. A start
// of 10 is past the last byte and gives 416. Two ranges at once are answered with the whole file.
test.each([
  [small, "bytes=2-4", 206, "234", "bytes 2-4/10"],
  [small, "bytes=7-", 206, "789", "bytes 7-9/10"],
  [small, "bytes=-3", 206, "789", "bytes 7-9/10"],
  [small, "bytes=8-99", 206, "89", "bytes 8-9/10"],
  [small, "bytes=10-", 416, "", "bytes */10"],
  [small, "bytes=0-1,4-5", 200, "0123456789", null],
  [large, "bytes=1499998-", 206, "xx", "bytes 1499998-1499999/1500000"],
])("a part of a file: %s %s", async (file, range, status, body, contentRange) => {
  const response = await ask(file, { range });
  expect([response.status, await response.text(), response.headers.get("content-range")]).toEqual([
    status,
    body,
    contentRange,
  ]);
});

test("a file that the browser holds is not sent again until it changes", async () => {
  const etag = (await ask(small)).headers.get("etag")!;
  expect((await ask(small, { "if-none-match": etag })).status).toBe(304);
  // The size goes from 10 to 15 bytes, so the etag differs even if both writes fall in the same
  // millisecond.
  writeFileSync(small, "0123456789 more");
  expect(await (await ask(small, { "if-none-match": etag })).text()).toBe("0123456789 more");
});

test("a folder and a missing file are failures, an empty file is not", async () => {
  await expect(ask(folder)).rejects.toMatchObject({ code: "EISDIR" });
  await expect(ask(path.join(folder, "none"))).rejects.toMatchObject({ code: "ENOENT" });
  const empty = path.join(folder, "empty.css");
  writeFileSync(empty, "");
  const response = await ask(empty);
  expect([response.status, await response.text(), response.headers.get("content-type")]).toEqual([
    200,
    "",
    "text/css; charset=utf-8",
  ]);
});
