/*
 * Passes a tiny recording, spelled out in hex, through withRoom and back into RecordedWebm. It is
 * read whole, in pieces or cut short. The parts from completion are then laid over a copy, as
 * writes to a file would be, and the result is compared as hex or read again.
 */
import { expect, test } from "vitest";
import { type FilePart, JoinedWebm, RecordedWebm, withRoom } from "./recorded_webm.ts";

const bytes = (hex: string) => Uint8Array.from(hex.match(/../g) ?? [], (byte) => Number.parseInt(byte, 16));

/** As the browser's recorder writes it: sizes of what goes on are not known. */
const head = [
  "1a45dfa3 84 42868101",
  "18538067 01ffffffffffffff",
  "1549a966 87 2ad7b1830f4240",
  "1654ae6b 84 ae82d700",
].join("");
/**
 * Blocks count from the time of their cluster: 1770 is 6000 and 003c is 60, which gives 6060 ms.
 */
const cluster = (time: string, ...blocks: string[]) =>
  `1f43b675 01ffffffffffffff e7 82 ${time} ${blocks.map((block) => `a3 86 81 ${block} 80 aabb`).join("")}`;
/** Blocks at 0, 60, 6000 and 6060 ms. */
const recorded = (head + cluster("0000", "0000", "003c") + cluster("1770", "0000", "003c")).replaceAll(" ", "");

function written(): Uint8Array {
  const { head, sound } = withRoom(bytes(recorded))!;
  return new Uint8Array([...head, ...sound]);
}

function read(file: Uint8Array, step = file.length): RecordedWebm {
  const content = new RecordedWebm();
  for (let at = 0; at < file.length; at += step) content.push(file.subarray(at, at + step));
  return content;
}

function patched(file: Uint8Array, parts: FilePart[]): Uint8Array {
  // A part may reach past the end: a single cut byte is covered by an empty element, which takes
  // two.
  const length = Math.max(file.length, ...parts.map((part) => part.offset + part.bytes.length));
  const result = new Uint8Array(length);
  result.set(file);
  for (const part of parts) result.set(part.bytes, part.offset);
  return result;
}

const hexOf = (file: Uint8Array) => Buffer.from(file).toString("hex");

test("a recording gets its length and a table of places, wherever its bytes were cut on their way", () => {
  const file = written();
  const whole = read(file, 5);
  // The last block begins at 6060 ms and is taken to last as long as the step before it, 60 ms.
  expect(whole.seconds).toBe(6.12);
  const completed = hexOf(patched(file, whole.completion()));
  const length = Buffer.alloc(8);
  length.writeDoubleBE(6120);
  expect(completed).toContain(`448988${length.toString("hex")}1654ae6b`);
  // The places count from the end of the segment's head, which is 21 bytes long here.
  const places = [...completed.matchAll(/1f43b675/g)].map(({ index }) => index / 2 - 21);
  // The clusters lie 6000 ms apart, more than the usual 5000 between places, so both get one.
  const table = places.map((place, index) => {
    const [time, offset] = [[0, 6000][index]!, place].map((number) => number.toString(16).padStart(8, "0"));
    return `bb91b384${time}b789f78101f184${offset}`;
  });
  expect(completed).toContain(`${table.join("")}1f43b675`);
  // Completing only fills room that was kept, so no sound moves.
  expect(completed.length).toBe(hexOf(file).length);
});

test("a recording that was cut anywhere can be completed, any number of times", () => {
  const file = written();
  // A cluster's head takes 12 bytes and its time 4. Before that no cluster is known and completion
  // answers nothing.
  const firstBlock = withRoom(bytes(recorded))!.head.length + 16;
  for (let length = firstBlock; length < file.length; length++) {
    const cut = file.subarray(0, length);
    const first = read(cut);
    const once = patched(cut, first.completion());
    const again = read(once);
    expect([length, again.seconds]).toEqual([length, first.seconds]);
    expect(hexOf(patched(once, again.completion()))).toBe(hexOf(once));
  }
});

test("zeros at the end of a file, which a power cut leaves, hide nothing of what was recorded", () => {
  const file = new Uint8Array([...written(), ...new Uint8Array(5000)]);
  const content = read(file);
  expect(content.seconds).toBe(6.12);
  // The 5000 zeros become the content of one empty element, of which only the head is written.
  const completed = patched(file, content.completion());
  expect([completed.length, read(completed).wholeUntil]).toEqual([file.length, file.length]);
});

test("the head waits until it is whole", () => {
  // This cut falls inside the head of the first cluster, so the end of the file's head is not
  // recognised yet.
  const cut = bytes(head).length + 3;
  expect(withRoom(bytes(recorded).subarray(0, cut))).toBeUndefined();
});

test("recordings that are joined follow each other in one file", async () => {
  const file = written();
  const both = new JoinedWebm();
  for (const part of [file, patched(file, read(file).completion())]) both.add(part);
  const content = read(new Uint8Array(await both.finish().arrayBuffer()));
  expect(content.seconds).toBe(12.24);
  // The second recording is shifted by the length of the first: 0 + 6120 and 6000 + 6120.
  expect(content.clusters.map(({ time }) => time)).toEqual([0, 6000, 6120, 12_120]);
});
