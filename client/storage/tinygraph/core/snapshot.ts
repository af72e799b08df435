import { LinkType } from "../graph_codes.ts";
import type { Column } from "./columns.ts";
import { Graph } from "./graph.ts";
import type { ZibKind } from "./zib_kinds.ts";

/** The version that this code writes. Version 26 had the same form. */
export const SNAPSHOT_VERSION = 27;

export function versionsMatch(stored: number, latest = SNAPSHOT_VERSION): boolean {
  return stored === latest || (stored === 26 && latest === 27);
}

const MAGIC = 0x4752504b;
const HEADER_LENGTH = 5 * 4;
const PREFIX_LENGTH = 4;
const IDS_IN_BLOCK = 16_384;

/** What a reader has to know before the blocks. */
interface Metadata {
  /** All changes before this time, in milliseconds, are in the snapshot. */
  flushTime: number;
  lastZib: number;
  lastCard: number;
  links: number;
  texts: string[];
  kinds: ZibKind[];
}

/**
 * Hands out exactly as many bytes as asked for, or nothing when they have run out. They begin at a multiple of four in their
 * buffer and are good until the next call.
 */
export interface ByteReader {
  readExact(length: number): Promise<Uint8Array<ArrayBuffer> | undefined>;
}

/**
 * The graph as bytes: header, metadata, then blocks of Zibs and blocks of cards, each after its length. Within a block the
 * columns follow each other, so that reading is mostly copying. Everything that can be worked out again is left out.
 */
export function writeSnapshot(graph: Graph, flushTime: number): Uint8Array<ArrayBuffer>[] {
  const texts = new TextsInUse(graph);
  const metadata: Metadata = {
    flushTime,
    lastZib: graph.zibs.last,
    lastCard: graph.cards.ids.last,
    links: graph.links.count,
    texts: texts.texts,
    kinds: graph.kinds.kinds,
  };
  const metadataBytes = new TextEncoder().encode(JSON.stringify(metadata));
  const blocks = [
    ...ranges(graph.zibs.last).map(([first, end]) => zibBlock(graph, texts, first, end)),
    ...ranges(graph.cards.ids.last).map(([first, end]) => cardBlock(graph, first, end)),
  ];
  const counts = [blockCount(graph.zibs.last), blockCount(graph.cards.ids.last)];
  const header = littleEndian([MAGIC, SNAPSHOT_VERSION, metadataBytes.length, ...counts]);
  return [header, metadataBytes, ...blocks.flatMap((block) => [littleEndian([block.length]), block])];
}

/** Nothing when the bytes are no whole snapshot that this code can read. */
export async function readSnapshot(
  reader: ByteReader,
  onBlock: () => void = () => {},
): Promise<{ graph: Graph; flushTime: number } | undefined> {
  const header = fromLittleEndian(await reader.readExact(HEADER_LENGTH));
  if (!header || header[0] !== MAGIC || !versionsMatch(header[1]!)) return undefined;
  const metadataBytes = await reader.readExact(header[2]!);
  if (!metadataBytes) return undefined;
  const metadata = JSON.parse(new TextDecoder().decode(metadataBytes)) as Metadata;

  const graph = new Graph();
  if (metadata.lastZib > 0) graph.reserveZib(metadata.lastZib);
  if (metadata.lastCard > 0) graph.reserveCard(metadata.lastCard);
  graph.links.reserveRows(metadata.links);
  for (const text of metadata.texts) graph.texts.numberOf(text);
  for (const kind of metadata.kinds) graph.kinds.numberOf(kind);

  for (let block = 0; block < header[3]! + header[4]!; block++) {
    const length = fromLittleEndian(await reader.readExact(PREFIX_LENGTH));
    const bytes = length && (await reader.readExact(length[0]!));
    const columns = bytes && new Columns(bytes);
    if (!columns?.isIntact()) return undefined;
    if (block < header[3]!) readZibBlock(graph, columns, block * IDS_IN_BLOCK + 1);
    else readCardBlock(graph, columns, (block - header[3]!) * IDS_IN_BLOCK + 1);
    onBlock();
  }
  return { graph, flushTime: metadata.flushTime };
}

function zibBlock(graph: Graph, texts: TextsInUse, first: number, end: number): Uint8Array<ArrayBuffer> {
  const sources: number[] = [];
  const targets: number[] = [];
  const types: number[] = [];
  const data: number[] = [];
  for (let zib = first; zib < end; zib++) {
    graph.links.forEachOut(zib, (target, type, datum) => {
      if (datum !== 0) data.push(types.length, type === LinkType.PORTAL_ITEM ? texts.newNumber(datum) : datum);
      sources.push(zib);
      targets.push(target);
      types.push(type);
    });
  }
  const orderKeys = graph.forest.orderKey.subarray(first, end).map((number) => texts.newNumber(number));
  return joinedColumns([
    graph.kindOf.subarray(first, end),
    graph.createdMinutes.subarray(first, end),
    graph.updatedMinutes.subarray(first, end),
    orderKeys,
    graph.forest.parent.subarray(first, end),
    Uint32Array.from(sources),
    Uint32Array.from(targets),
    Uint32Array.from(data),
    Uint8Array.from(types),
    graph.zibs.status.subarray(first, end),
  ]);
}

function readZibBlock(graph: Graph, columns: Columns, first: number): void {
  graph.kindOf.set(columns.nextNumbers(), first);
  graph.createdMinutes.set(columns.nextNumbers(), first);
  graph.updatedMinutes.set(columns.nextNumbers(), first);
  graph.forest.orderKey.set(columns.nextNumbers(), first);
  graph.forest.parent.set(columns.nextNumbers(), first);
  const sources = columns.nextNumbers();
  const targets = columns.nextNumbers();
  const data = columns.nextNumbers();
  graph.links.load(sources, targets, columns.nextBytes(), pairs(data));
  const statuses = columns.nextBytes();
  graph.zibs.load(first, statuses);
  graph.forest.chain(first, first + statuses.length);
}

function cardBlock(graph: Graph, first: number, end: number): Uint8Array<ArrayBuffer> {
  const { cards } = graph;
  const numbers = [cards.zib, cards.nextTime, cards.staleTime, cards.lastRepetitionTime, cards.createdMinutes];
  const bytes = [cards.flags, cards.mastery, cards.ids.status];
  return joinedColumns([...numbers, ...bytes].map((column) => column.subarray(first, end)));
}

function readCardBlock(graph: Graph, columns: Columns, first: number): void {
  const { cards } = graph;
  for (const column of [cards.zib, cards.nextTime, cards.staleTime, cards.lastRepetitionTime, cards.createdMinutes])
    column.set(columns.nextNumbers(), first);
  for (const column of [cards.flags, cards.mastery]) column.set(columns.nextBytes(), first);
  const statuses = columns.nextBytes();
  cards.ids.load(first, statuses);
  cards.chain(first, first + statuses.length);
}

/** Texts are never forgotten while the application runs; only those that a node still has are stored. */
class TextsInUse {
  readonly texts: string[] = [];
  private readonly newNumbers = new Map<number, number>();

  constructor(graph: Graph) {
    const note = (number: number) => {
      if (number !== 0 && !this.newNumbers.has(number))
        this.newNumbers.set(number, this.texts.push(graph.texts.textOf(number)));
    };
    for (let zib = 1; zib <= graph.zibs.last; zib++) note(graph.forest.orderKey[zib]!);
    for (const [type, datum] of graph.links.allData()) if (type === LinkType.PORTAL_ITEM) note(datum);
  }

  newNumber(number: number): number {
    return this.newNumbers.get(number) ?? 0;
  }
}

/** A checksum, then column after column, each after its length and filled up to whole numbers. */
function joinedColumns(columns: Column[]): Uint8Array<ArrayBuffer> {
  const length = columns.reduce((sum, column) => sum + 4 + column.byteLength + (-column.byteLength & 3), 4);
  const bytes = new Uint8Array(length);
  const numbers = new Uint32Array(bytes.buffer);
  let place = 4;
  for (const column of columns) {
    numbers[place >> 2] = column.byteLength;
    bytes.set(new Uint8Array(column.buffer, column.byteOffset, column.byteLength), place + 4);
    place += 4 + column.byteLength + (-column.byteLength & 3);
  }
  numbers[0] = checksum(numbers.subarray(1));
  return bytes;
}

/** Disks and browsers do lose parts of large files. Four sums at once take a third of the time of one. */
function checksum(numbers: Uint32Array): number {
  let [a, b, c, d] = [numbers.length, 1, 2, 3];
  const whole = numbers.length & ~3;
  for (let index = 0; index < whole; index += 4) {
    a = (Math.imul(a, 31) + numbers[index]!) | 0;
    b = (Math.imul(b, 31) + numbers[index + 1]!) | 0;
    c = (Math.imul(c, 31) + numbers[index + 2]!) | 0;
    d = (Math.imul(d, 31) + numbers[index + 3]!) | 0;
  }
  for (let index = whole; index < numbers.length; index++) a = (Math.imul(a, 31) + numbers[index]!) | 0;
  return (Math.imul(Math.imul(Math.imul(a, 33) + b, 33) + c, 33) + d) >>> 0;
}

class Columns {
  private place = 4;

  constructor(private readonly bytes: Uint8Array<ArrayBuffer>) {}

  isIntact(): boolean {
    const numbers = new Uint32Array(this.bytes.buffer, this.bytes.byteOffset, this.bytes.length >> 2);
    return numbers[0] === checksum(numbers.subarray(1));
  }

  nextNumbers(): Uint32Array<ArrayBuffer> {
    const bytes = this.nextBytes();
    return new Uint32Array(bytes.buffer, bytes.byteOffset, bytes.length >> 2);
  }

  nextBytes(): Uint8Array<ArrayBuffer> {
    const start = this.place + 4;
    const length = new DataView(this.bytes.buffer, this.bytes.byteOffset + this.place).getUint32(0, true);
    this.place = start + length + (-length & 3);
    return this.bytes.subarray(start, start + length);
  }
}

function* pairs(data: Uint32Array): Iterable<[number, number]> {
  for (let index = 0; index < data.length; index += 2) yield [data[index]!, data[index + 1]!];
}

function ranges(last: number): [first: number, end: number][] {
  return Array.from({ length: blockCount(last) }, (_, block) => {
    const first = block * IDS_IN_BLOCK + 1;
    return [first, Math.min(first + IDS_IN_BLOCK, last + 1)];
  });
}

function blockCount(last: number): number {
  return Math.ceil(last / IDS_IN_BLOCK);
}

function littleEndian(numbers: number[]): Uint8Array<ArrayBuffer> {
  const view = new DataView(new ArrayBuffer(4 * numbers.length));
  for (const [index, number] of numbers.entries()) view.setUint32(4 * index, number, true);
  return new Uint8Array(view.buffer);
}

function fromLittleEndian(bytes: Uint8Array<ArrayBuffer> | undefined): number[] | undefined {
  if (!bytes) return undefined;
  const view = new DataView(bytes.buffer, bytes.byteOffset);
  return Array.from({ length: bytes.length >> 2 }, (_, index) => view.getUint32(4 * index, true));
}
