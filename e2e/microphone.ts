import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import type { Page } from "playwright-core";
import { press } from "./press.ts";
import { writeDocument } from "./written_notes.ts";

const SAMPLES_A_SECOND = 8000;
const LOUD_SAMPLES = 1.5 * SAMPLES_A_SECOND;

/**
 * Start options for an application whose microphone hears a tone of 1.5 seconds, then 1.5 seconds of silence, again and again. The
 * shell starts the browser that `KESSARO_BROWSER` names, and a script can give it more flags.
 */
export function withMicrophone(): { env: Record<string, string> } {
  const folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-microphone-"));
  process.once("exit", () => rmSync(folder, { recursive: true, force: true }));
  const [sound, browser] = [path.join(folder, "sound.wav"), path.join(folder, "browser.sh")];
  writeFileSync(sound, soundFile());
  const flags = [
    "--use-fake-device-for-media-stream",
    "--use-fake-ui-for-media-stream",
    `--use-file-for-fake-audio-capture=${sound}`,
  ];
  const program = process.env.KESSARO_BROWSER ?? "/usr/bin/chromium";
  writeFileSync(browser, `#!/bin/sh\nexec "${program}" ${flags.join(" ")} "$@"\n`, { mode: 0o755 });
  return { env: { KESSARO_BROWSER: browser } };
}

/** In a new document, with the caret in its first line. */
export async function startRecording(page: Page, title: string): Promise<void> {
  await writeDocument(page, title, "/audio");
  await page.getByText("/au", { exact: true }).waitFor();
  await press(page, "Enter");
  await recorderOf(page).getByText("Recording", { exact: true }).waitFor();
}

/** Beside the notes, else the bar. Both are there for a moment while the first one opens. */
export const recorderOf = (page: Page) =>
  page.getByLabel("Recording", { exact: true }).and(page.locator(":not([role=tab])")).first();

/** Nothing is kept of a recording that ends before the first sound has come. */
export const someSound = (page: Page) => page.locator("time", { hasNotText: "00:00" }).first().waitFor();

/** A WAV file with one channel of 16 bits. */
export function soundFile(): Buffer {
  const samples = Buffer.alloc(2 * 2 * LOUD_SAMPLES);
  for (let index = 0; index < LOUD_SAMPLES; index++) {
    samples.writeInt16LE(Math.round(12_000 * Math.sin((2 * Math.PI * 440 * index) / SAMPLES_A_SECOND)), 2 * index);
  }
  const head = Buffer.alloc(44);
  head.write("RIFF", 0);
  head.writeUInt32LE(36 + samples.length, 4);
  head.write("WAVEfmt ", 8);
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(1, 22);
  head.writeUInt32LE(SAMPLES_A_SECOND, 24);
  head.writeUInt32LE(2 * SAMPLES_A_SECOND, 28);
  head.writeUInt16LE(2, 32);
  head.writeUInt16LE(16, 34);
  head.write("data", 36);
  head.writeUInt32LE(samples.length, 40);
  return Buffer.concat([head, samples]);
}
