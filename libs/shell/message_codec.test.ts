/*
 * Sends values through the encoder and back, above all those that plain JSON would lose or confuse
 * with the codec's own records, and checks that byte arrays are neither too long nor shared.
 */
import { expect, test } from "vitest";
import { decodeMessage, encodeMessage } from "./message_codec.ts";

test.each([
  ["plain values", [1, "a", null, true, { b: [2, { c: "ü" }] }]],
  ["nothing", undefined],
  ["absent arguments keep their place", ["id", undefined, 3]],
  [
    "bytes among others",
    { name: "a", data: new Uint8Array([1, 2, 3]), more: [new Uint8Array(0), new Uint8Array([9])] },
  ],
  ["records that look like the codec's own", { $: "bytes", length: 2, in: { $: undefined, a: { $: 1 } } }],
  ["the text of a key alone", ['"$":']],
  ["a field with a special name", JSON.parse('{"__proto__": {"a": 1}, "$": 2}')],
])("%s", (_, value) => {
  expect(decodeMessage(encodeMessage(value))).toEqual(value);
});

test("bytes of a larger buffer travel alone, and arrive as bytes of their own", () => {
  // The view covers only "abc"; sending its whole underlying buffer would bring more along.
  const message = encodeMessage([Buffer.from("xabcx").subarray(1, 4)]);
  const received = Buffer.from(message as Uint8Array);
  const [bytes] = decodeMessage(received);
  // Wiping the message would wipe the result too if both shared memory.
  received.fill(0);
  expect(new TextDecoder().decode(bytes)).toBe("abc");
});
