/** Reads the messages in which newer packages keep their settings: numbered fields, each with its values in order. */
export class ProtobufMessage {
  /**
   * Keyed by field number without the wire type. A field may occur repeatedly, so each keeps a
   * list in the order of reading.
   */
  private readonly valuesByField = new Map<number, (number | bigint | Uint8Array)[]>();

  constructor(bytes: Uint8Array) {
    // A nested message is a `subarray` of its parent's buffer, so without the offset the view
    // would begin at the parent's start.
    const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
    let at = 0;
    const readVarint = (): bigint => {
      let value = 0n;
      // Seven bits a byte, lowest first, until a byte below 128: 172, 2 gives 44 + (2 << 7) = 300.
      // Past the end `getUint8` throws.
      for (let shift = 0n; ; shift += 7n) {
        const byte = view.getUint8(at++);
        value |= BigInt(byte & 127) << shift;
        if (byte < 128) return value;
      }
    };
    const readBytes = (length: number) => {
      // `subarray` would silently return fewer bytes.
      if (at + length > bytes.length) throw new RangeError("A message ends too early");
      return bytes.subarray(at, (at += length));
    };
    while (at < bytes.length) {
      // The low three bits are the wire type, the rest the field: 18 is field 2 with type 2.
      const tag = Number(readVarint());
      const wireType = tag & 7;
      if (wireType === 0) this.add(tag, readVarint());
      else if (wireType === 1) this.add(tag, readDouble(readBytes(8)));
      else if (wireType === 2) this.add(tag, readBytes(Number(readVarint())));
      else if (wireType === 5) this.add(tag, readFloat(readBytes(4)));
      else throw new RangeError(`Unknown type ${wireType} in a message`);
    }
  }

  /** 0 when it is not set, as everywhere in this format. */
  number(field: number): number {
    // Of repeated values the last one counts.
    const value = this.valuesByField.get(field)?.at(-1) ?? 0;
    return value instanceof Uint8Array ? 0 : Number(value);
  }

  text(field: number): string {
    const value = this.valuesByField.get(field)?.at(-1);
    return value instanceof Uint8Array ? new TextDecoder().decode(value) : "";
  }

  messages(field: number): ProtobufMessage[] {
    const values = this.valuesByField.get(field) ?? [];
    // Text and nested messages share wire type 2, so bytes are parsed only when asked for as
    // messages, and anew on each call.
    return values.filter((value) => value instanceof Uint8Array).map((value) => new ProtobufMessage(value));
  }

  /** Written one by one, or all in one piece. */
  floats(field: number): number[] {
    return (this.valuesByField.get(field) ?? []).flatMap((value) => {
      if (!(value instanceof Uint8Array)) return Number(value);
      // Packed values take four bytes each, so 8 bytes give 2 numbers; an incomplete rest is
      // dropped.
      return Array.from({ length: value.length >> 2 }, (_, i) => readFloat(value.subarray(4 * i, 4 * i + 4)));
    });
  }

  private add(tag: number, value: bigint | number | Uint8Array): void {
    const values = this.valuesByField.get(tag >> 3);
    if (values) values.push(value);
    else this.valuesByField.set(tag >> 3, [value]);
  }
}

/** Without the digits that a number of 32 bits doesn't have: 0.9, not 0.8999999761581421. */
function readFloat(bytes: Uint8Array): number {
  return Number(new DataView(bytes.buffer, bytes.byteOffset, 4).getFloat32(0, true).toPrecision(7));
}

function readDouble(bytes: Uint8Array): number {
  return new DataView(bytes.buffer, bytes.byteOffset, 8).getFloat64(0, true);
}
