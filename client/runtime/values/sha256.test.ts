/*
 * Compares the digest with Node's own, for ASCII, for letters of several bytes and for raw bytes.
 */
import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { sha256Hex } from "./sha256.ts";

test.each(["abc", "Größe 細胞", new Uint8Array([0, 255])])("the digest of %s is that of Node", async (input) => {
  expect(await sha256Hex(input)).toBe(createHash("sha256").update(input).digest("hex"));
});
