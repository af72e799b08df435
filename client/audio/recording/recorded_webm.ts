import { joinedBytes } from "#client/runtime/values/joined_bytes.ts";

/*
 * A recorder writes its file for listeners who hear it at once: without its length, and without a table of places to jump to.
 * A player then reads half of a long recording for every jump. So the file begins with room for both, and what is known at the
 * end is written there. Only small writes to places of their own: the sound is never moved, and a file that was cut off at any
 * moment can be completed later.
 */

const Id = {
  Ebml: 0x1a45dfa3,
  Segment: 0x18538067,
  Info: 0x1549a966,
  Tracks: 0x1654ae6b,
  Cluster: 0x1f43b675,
  Cues: 0x1c53bb6b,
  /** Nothing: players pass over it. */
  Void: 0xec,
  Duration: 0x4489,
  Timecode: 0xe7,
  BlockGroup: 0xa0,
  Block: 0xa1,
  SimpleBlock: 0xa3,
  CuePoint: 0xbb,
  CueTime: 0xb3,
  CueTrackPositions: 0xb7,
  CueTrack: 0xf7,
  CueClusterPosition: 0xf1,
} as const;

/** What stands in these is read too, not passed over. */
const containers: readonly number[] = [Id.Segment, Id.Cluster, Id.BlockGroup];

/** Enough for a place every five seconds in two hours, and for fewer of them in a day. */
export const TABLE_BYTES = 32 * 1024;
const DURATION_BYTES = 11;
const USUAL_PLACE_DISTANCE_MS = 5000;
const PLACE_BYTES = 19;
/** Id and size, where the size takes all eight bytes. */
const VOID_HEAD_BYTES = 9;
const TABLE_HEAD_BYTES = 8;
/** No block is as long. A longer rest is no cut block but damage, which stays as it is. */
const MOST_CUT_BYTES = 64 * 1024;

const LONGEST_BLOCK_MS = 120;

/** A second or less of sound. */
interface Cluster {
  offset: number;
  /** Where its blocks begin. */
  content: number;
  /** In milliseconds, as those of its blocks count from it. */
  time: number;
}

export interface FilePart {
  offset: number;
  bytes: Uint8Array<ArrayBuffer>;
}

/** What is known of a recording while its bytes pass, from the first on. They may be cut anywhere. */
export class RecordedWebm {
  /** Offset of the first byte that has not been read as part of an element. */
  private position = 0;
  private bytesToPass = 0;
  /** The beginning of an element that has not come whole. */
  private rest = new Uint8Array();
  private segmentStart = 0;
  private tableStart = 0;
  private durationPlace?: number;
  private clusterStart = 0;
  readonly clusters: Cluster[] = [];
  /** Of the block that is being read. It counts when it is there whole. */
  private blockTime = 0;
  private lastBlockTime = 0;
  private blockLength = 0;
  /** End of the last element that is there whole. */
  wholeUntil = 0;

  get seconds(): number {
    return this.clusters.length === 0 ? 0 : (this.lastBlockTime + this.blockLength) / 1000;
  }

  push(added: Uint8Array): void {
    const bytes = this.rest.length === 0 ? added : joinedBytes(this.rest, added);
    let at = 0;
    for (;;) {
      const passed = Math.min(this.bytesToPass, bytes.length - at);
      at += passed;
      this.bytesToPass -= passed;
      if (this.bytesToPass > 0) break;
      if (passed > 0) this.endElement(this.position + at);
      const element = readElementHead(bytes, at);
      if (!element) break;
      const needed = element.id === Id.Timecode ? element.size : isBlock(element.id) ? 4 : 0;
      if (bytes.length - element.content < needed) break;
      this.note(element, bytes, this.position + at);
      at = element.content;
      if (!containers.includes(element.id)) this.bytesToPass = element.size;
      if (this.bytesToPass === 0) this.endElement(this.position + at);
    }
    this.position += at;
    this.rest = bytes.slice(at);
  }

  /** What makes the file whole, in the order in which it has to be written. Any part of it may be written again. */
  completion(): FilePart[] {
    const parts: FilePart[] = [];
    const first = this.clusters[0];
    if (!first) return parts;
    const cutBytes = this.position + this.rest.length - this.wholeUntil;
    if (cutBytes > 0 && cutBytes < MOST_CUT_BYTES) {
      parts.push({ offset: this.wholeUntil, bytes: cutBytes < 128 ? voidOf(cutBytes) : voidHead(cutBytes) });
    }
    const room = first.offset - this.tableStart;
    if (this.tableStart > 0 && room > VOID_HEAD_BYTES) {
      const table = this.table(room - VOID_HEAD_BYTES);
      // The table counts only when the empty element before it ends where it begins.
      parts.push({ offset: first.offset - table.length, bytes: table });
      parts.push({ offset: this.tableStart, bytes: voidHead(room - table.length) });
    }
    if (this.durationPlace !== undefined) {
      parts.push({ offset: this.durationPlace, bytes: durationOf(this.seconds) });
    }
    return parts;
  }

  private note({ id, size, content }: ElementHead, bytes: Uint8Array, offset: number): void {
    if (id === Id.Segment) this.segmentStart = this.position + content;
    else if (id === Id.Info) this.durationPlace = this.position + content + size - DURATION_BYTES;
    else if (id === Id.Tracks) this.tableStart = this.position + content + size;
    else if (id === Id.Cluster) this.clusterStart = offset;
    else if (id === Id.Timecode) {
      const time = readNumber(bytes, content, size);
      this.clusters.push({ offset: this.clusterStart, content: this.position + content + size, time });
    } else if (isBlock(id)) {
      // A byte for the track, then the time since the cluster began.
      const sinceCluster = new DataView(bytes.buffer, bytes.byteOffset + content).getInt16(1);
      this.blockTime = (this.clusters.at(-1)?.time ?? 0) + sinceCluster;
    }
  }

  private endElement(end: number): void {
    this.wholeUntil = end;
    if (this.blockTime === this.lastBlockTime) return;
    this.blockLength = Math.min(this.blockTime - this.lastBlockTime, LONGEST_BLOCK_MS);
    this.lastBlockTime = this.blockTime;
  }

  private table(mostBytes: number): Uint8Array<ArrayBuffer> {
    const mostPlaces = Math.floor((mostBytes - TABLE_HEAD_BYTES) / PLACE_BYTES);
    const distance = Math.max(USUAL_PLACE_DISTANCE_MS, this.lastBlockTime / (mostPlaces - 1));
    const places: Uint8Array[] = [];
    let next = 0;
    for (const { offset, time } of this.clusters) {
      if (time < next || places.length >= mostPlaces) continue;
      next = time + distance;
      places.push(
        element(
          Id.CuePoint,
          element(Id.CueTime, numberBytes(time)),
          element(
            Id.CueTrackPositions,
            element(Id.CueTrack, Uint8Array.of(1)),
            element(Id.CueClusterPosition, numberBytes(offset - this.segmentStart)),
          ),
        ),
      );
    }
    return element(Id.Cues, ...places);
  }
}

/** Several whole recordings as one file, for those who take it elsewhere. */
export class JoinedWebm {
  private readonly joined = new RecordedWebm();
  private readonly parts: Uint8Array<ArrayBuffer>[] = [];

  add(file: Uint8Array): void {
    const added = new RecordedWebm();
    added.push(file);
    const startTime = this.joined.seconds * 1000;
    const [first] = added.clusters;
    if (!first) return;
    if (this.parts.length === 0) this.append(file.slice(0, first.offset));
    for (const [index, { content, time }] of added.clusters.entries()) {
      const end = added.clusters[index + 1]?.offset ?? added.wholeUntil;
      this.append(
        joinedBytes(openCluster, element(Id.Timecode, numberBytes(startTime + time)), file.subarray(content, end)),
      );
    }
  }

  finish(): Blob {
    const [head] = this.parts;
    for (const { offset, bytes } of this.joined.completion()) head?.set(bytes, offset);
    return new Blob(this.parts, { type: "audio/webm" });
  }

  private append(part: Uint8Array<ArrayBuffer>): void {
    this.parts.push(part);
    this.joined.push(part);
  }
}

/**
 * The head of a recorder's file, which is all before the first cluster, with room for length and table. Nothing while the head
 * has not come whole.
 */
export function withRoom(begin: Uint8Array): { head: Uint8Array<ArrayBuffer>; sound: Uint8Array } | undefined {
  const parts: Uint8Array[] = [];
  let at = 0;
  for (;;) {
    const found = readElementHead(begin, at);
    if (!found) return undefined;
    if (found.id === Id.Cluster) break;
    const end = found.id === Id.Segment ? found.content : found.content + found.size;
    if (end > begin.length) return undefined;
    if (found.id !== Id.Info) parts.push(begin.subarray(at, end));
    else parts.push(element(Id.Info, begin.subarray(found.content, end), voidOf(DURATION_BYTES)));
    at = end;
  }
  return { head: joinedBytes(...parts, voidOf(TABLE_BYTES)), sound: begin.subarray(at) };
}

interface ElementHead {
  id: number;
  /** 0 for what goes on until something else begins. */
  size: number;
  /** Where its content begins. */
  content: number;
}

function readElementHead(bytes: Uint8Array, at: number): ElementHead | undefined {
  const idLength = Math.clz32(bytes[at] || 1) - 23;
  const sizeAt = at + idLength;
  // No element begins so, but a file does end in zeros after a power cut.
  if (bytes[at] === 0 || bytes[sizeAt] === 0) return undefined;
  const sizeLength = Math.clz32(bytes[sizeAt] || 1) - 23;
  const content = sizeAt + sizeLength;
  if (sizeAt >= bytes.length || content > bytes.length) return undefined;
  // The first byte also tells the length. All other bits set: the size was not known.
  const first = bytes[sizeAt]! - 2 ** (8 - sizeLength);
  const others = bytes.subarray(sizeAt + 1, content);
  const isOpen = first === 2 ** (8 - sizeLength) - 1 && others.every((byte) => byte === 0xff);
  const size = first * 256 ** others.length + readNumber(others, 0, others.length);
  return { id: readNumber(bytes, at, idLength), size: isOpen ? 0 : size, content };
}

/** One that goes on until the next. */
const openCluster = Uint8Array.of(0x1f, 0x43, 0xb6, 0x75, 0x01, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff);
const isBlock = (id: number) => id === Id.SimpleBlock || id === Id.Block;

function readNumber(bytes: Uint8Array, at: number, length: number): number {
  let value = 0;
  for (let index = at; index < at + length; index++) value = value * 256 + bytes[index]!;
  return value;
}

/** Four bytes reach for any recording. */
function numberBytes(value: number): Uint8Array {
  const bytes = new Uint8Array(4);
  new DataView(bytes.buffer).setUint32(0, value);
  return bytes;
}

function element(id: number, ...content: Uint8Array[]): Uint8Array<ArrayBuffer> {
  const size = content.reduce((sum, part) => sum + part.length, 0);
  const idBytes = numberBytes(id);
  return joinedBytes(
    idBytes.subarray(idBytes.findIndex((byte) => byte > 0)),
    sizeBytes(size, size < 127 ? 1 : 4),
    ...content,
  );
}

function sizeBytes(size: number, length: number): Uint8Array {
  const bytes = new Uint8Array(length);
  for (let index = length - 1, rest = size; index >= 0; index--, rest = Math.floor(rest / 256))
    bytes[index] = rest % 256;
  bytes[0]! |= 2 ** (8 - length);
  return bytes;
}

/** An empty element of so many bytes. The smallest one has two. */
function voidOf(length: number): Uint8Array<ArrayBuffer> {
  if (length < 128) return element(Id.Void, new Uint8Array(Math.max(0, length - 2)));
  return joinedBytes(voidHead(length), new Uint8Array(length - VOID_HEAD_BYTES));
}

const voidHead = (length: number) => joinedBytes(Uint8Array.of(Id.Void), sizeBytes(length - VOID_HEAD_BYTES, 8));

/** As long as the room that is kept for it. */
function durationOf(seconds: number): Uint8Array<ArrayBuffer> {
  const value = new Uint8Array(8);
  new DataView(value.buffer).setFloat64(0, seconds * 1000);
  return element(Id.Duration, value);
}
