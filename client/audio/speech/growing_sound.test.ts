/*
 * Feeds made-up samples to a `GrowingSound` and checks where it cuts them, and that no sample is
 * lost between the pieces.
 */
import { expect, test } from "vitest";
import { GrowingSound } from "./growing_sound.ts";

const RATE = 1000;
/** So many loud samples, or silent ones. */
const bytes = (count: number, sample = 9000) => new Uint8Array(new Int16Array(count).fill(sample).buffer);
/**
 * The 44 bytes of the WAV header would count as 22 samples.
 */
const samplesOf = async (file: Blob) => (await file.arrayBuffer()).byteLength / 2 - 22;

test("speech begins with its first half second, and a piece ends where it is quiet", async () => {
  const sound = new GrowingSound();
  const first = sound.next();
  sound.add(bytes(400), RATE);
  sound.add(bytes(40, 0), RATE);
  // Where the bytes were cut on their way doesn't matter.
  const last = bytes(160);
  // Makes 981 bytes, still under the 1000 that `next()` waits for, and splits a sample in two.
  sound.add(last.subarray(0, 101), RATE);
  sound.add(last.subarray(101), RATE);
  const piece = (await first)!;
  const length = await samplesOf(piece.file);
  // The silent windows start at 400 and 420. The later one wins and is cut in its middle, at 430.
  expect(length).toBeGreaterThan(400);
  expect(length).toBeLessThan(440);
  sound.end();
  const rest = (await sound.next())!;
  expect([rest.startSeconds, await samplesOf(rest.file)]).toEqual([length / RATE, 600 - length]);
  expect(await sound.next()).toBeUndefined();
});

test("a word that is shorter than a piece is spoken all the same", async () => {
  const sound = new GrowingSound();
  const only = sound.next();
  // Only 200 bytes, so it is `end()` that lets `next()` go on.
  sound.add(bytes(100), RATE);
  sound.end();
  expect(await samplesOf((await only)!.file)).toBe(100);
});
