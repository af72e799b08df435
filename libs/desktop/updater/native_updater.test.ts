import { createHash } from "node:crypto";
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { NativeUpdater } from "./native_updater.ts";

let folder: string;
let programFile: string;
let updater: NativeUpdater;
const sha512 = createHash("sha512").update("new program").digest("base64");

beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-native-"));
  programFile = path.join(folder, "Kessaro");
  writeFileSync(programFile, "old program");
  updater = new NativeUpdater({ feedUrl: "https://feed.example/", currentVersion: "1.0.0", programFile });
});
afterEach(() => {
  rmSync(folder, { recursive: true });
  vi.unstubAllGlobals();
});

function offer(releasesByChannel: Record<string, object>, program = "new program"): void {
  vi.stubGlobal("fetch", async (url: string) => {
    const [, channel] = /\/(\w+)-\w+\.json$/.exec(url) ?? [];
    return channel ? Response.json(releasesByChannel[channel]) : new Response(program);
  });
}

test("a new program takes the old one's place when the user asks for it", async () => {
  offer({ latest: { version: "1.0.0" }, beta: { version: "0.9.0", file: "Kessaro-0.9.0", sha512 } });
  const first = updater.download();
  updater.channel = "beta";
  expect(await Promise.all([first, updater.download()])).toEqual([false, true]);
  expect(readFileSync(programFile, "utf8")).toBe("old program");
  await updater.install();
  expect(readFileSync(programFile, "utf8")).toBe("new program");
  expect(readdirSync(folder)).toEqual(["Kessaro"]);
});

test("a damaged download is never installed", async () => {
  offer({ latest: { version: "2.0.0", file: "x", sha512 } }, "new prog");
  await expect(updater.download()).rejects.toThrow("damaged");
  await expect(updater.install()).rejects.toThrow("No update");
  expect(readFileSync(programFile, "utf8")).toBe("old program");
});
