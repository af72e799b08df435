/*
 * Both functions also run in pages, into which they are put as text: each must stand for itself, without imports and
 * without anything else of this file.
 */

/**
 * A value as JSON, or as bytes when it holds bytes: the length of the JSON, the JSON, then each byte array. Inside the JSON a
 * record with the key "$" stands for what JSON lacks: bytes, `undefined` in a list, and a record that has such a key itself.
 */
export function encodeMessage(value: unknown): string | Uint8Array<ArrayBuffer> {
  const chunks: Uint8Array[] = [];
  const pack = (part: any): unknown => {
    if (part === undefined) return { $: "undefined" };
    if (typeof part !== "object" || part === null) return part;
    if (ArrayBuffer.isView(part) || part instanceof ArrayBuffer) {
      const bytes = ArrayBuffer.isView(part)
        ? new Uint8Array(part.buffer, part.byteOffset, part.byteLength)
        : new Uint8Array(part);
      chunks.push(bytes);
      return { $: "bytes", length: bytes.length };
    }
    if (Array.isArray(part)) return part.map(pack);
    if (typeof part.toJSON === "function") return part.toJSON();
    const entries = Object.entries(part).filter(([, field]) => field !== undefined);
    const record = Object.fromEntries(entries.map(([key, field]) => [key, pack(field)]));
    return Object.hasOwn(record, "$") ? { $: "record", record } : record;
  };
  const json = JSON.stringify(pack(value));
  if (chunks.length === 0) return json;

  const head = new TextEncoder().encode(json);
  const length = chunks.reduce((sum, chunk) => sum + chunk.length, 4 + head.length);
  const message = new Uint8Array(length);
  new DataView(message.buffer).setUint32(0, head.length);
  message.set(head, 4);
  let offset = 4 + head.length;
  for (const chunk of chunks) {
    message.set(chunk, offset);
    offset += chunk.length;
  }
  return message;
}

export function decodeMessage(message: string | Uint8Array): any {
  let json = message as string;
  let offset = 0;
  if (typeof message !== "string") {
    const headLength = new DataView(message.buffer, message.byteOffset).getUint32(0);
    offset = 4 + headLength;
    json = new TextDecoder().decode(message.subarray(4, offset));
  }
  const unpack = (part: any): unknown => {
    if (typeof part !== "object" || part === null) return part;
    if (Array.isArray(part)) return part.map(unpack);
    const entriesOf = (record: object) =>
      Object.fromEntries(Object.entries(record).map(([key, field]) => [key, unpack(field)]));
    if (!Object.hasOwn(part, "$")) return entriesOf(part);
    if (part.$ === "undefined") return undefined;
    if (part.$ === "record") return entriesOf(part.record);
    // A copy, so that a small array doesn't keep the whole message. (`slice` of Node's buffers would not copy.)
    return new Uint8Array((message as Uint8Array).subarray(offset, (offset += part.length)));
  };
  const value = JSON.parse(json);
  return json.includes('"$":') ? unpack(value) : value;
}
