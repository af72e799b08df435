import { LinkType } from "../graph_codes.ts";
import { Graph } from "./graph.ts";
import type { RowCounts } from "./link_table.ts";
import type { NodeCounts } from "./node_ids.ts";
import type { Column, ReplaceColumn } from "./typed_columns.ts";
import type { ZibKind } from "./zib_kinds.ts";

/** The version that this code writes. Version 26 had the same form. */
export const SNAPSHOT_VERSION = 27;

export function versionsMatch(stored: number, latest = SNAPSHOT_VERSION): boolean {
  return stored === latest || (stored === 26 && latest === 27);
}

/** Names the columns, their order and what is worked out for them: it has to change with them, and each graph is built anew. */
const MAGIC = 0x4352504c;
const HEADER_LENGTH = 5 * 4;
const PREFIX_LENGTH = 4;

/** What a reader has to know before the blocks. */
interface Metadata {
  /** All changes before this time, in milliseconds, are in the snapshot. */
  flushTime: number;
  zibs: NodeCounts;
  cards: NodeCounts;
  links: RowCounts;
  texts: string[];
  kinds: ZibKind[];
  /** For each block the size of its column in bytes. The block of one that holds only zeros is empty. */
  blocks: { size: number; checksum: number }[];
}

/** Hands out exactly as many bytes as asked for, in a buffer of their own, or nothing when they have run out. */
export interface ByteReader {
  readExact(length: number): Promise<Uint8Array<ArrayBuffer> | undefined>;
}

/**
 * The graph as bytes: header, metadata, then blocks of Zibs and blocks of cards, each after its length. A block is one column
 * as it stands in memory, chains and room to grow included, so that a start works nothing out again. The blocks share the
 * graph's memory: copy them before it changes.
 */
export function writeSnapshot(graph: Graph, flushTime: number): Uint8Array<ArrayBuffer>[] {
  const texts = new TextsInUse(graph);
  const { orderKey } = graph.forest;
  const linkData = [...graph.links.allData()].flatMap(([row, type, datum]) => [
    row,
    type === LinkType.PORTAL_ITEM ? texts.newNumber(datum) : datum,
  ]);
  const columns: Column[] = [Uint32Array.from(linkData)];
  const collect: ReplaceColumn = (column) => {
    columns.push(column === orderKey ? texts.newNumbers(orderKey) : column);
    return column;
  };
  replaceColumnsOfZibs(graph, collect);
  const zibBlocks = columns.length;
  replaceColumnsOfCards(graph, collect);

  const blocks = columns.map((column) => new Uint8Array(column.buffer, 0, isBlank(column) ? 0 : column.byteLength));
  const metadata: Metadata = {
    flushTime,
    zibs: graph.zibs.getCounts(),
    cards: graph.cards.ids.getCounts(),
    links: graph.links.getCounts(),
    texts: texts.texts,
    kinds: graph.kinds.kinds,
    blocks: blocks.map((block, index) => ({ size: columns[index]!.byteLength, checksum: checksum(block) })),
  };
  const metadataBytes = new TextEncoder().encode(JSON.stringify(metadata));
  const header = littleEndian([MAGIC, SNAPSHOT_VERSION, metadataBytes.length, zibBlocks, blocks.length - zibBlocks]);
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

  const buffers: ArrayBuffer[] = [];
  for (const block of metadata.blocks) {
    const length = fromLittleEndian(await reader.readExact(PREFIX_LENGTH));
    const bytes = length && (await reader.readExact(length[0]!));
    if (!bytes || checksum(bytes) !== block.checksum) return undefined;
    buffers.push(bytes.length > 0 ? bytes.buffer : new ArrayBuffer(block.size));
    onBlock();
  }

  const graph = new Graph();
  const adopt: ReplaceColumn = (column) =>
    new (column.constructor as new (buffer: ArrayBuffer) => typeof column)(buffers.shift()!);
  graph.links.restore(metadata.links, adopt(new Uint32Array()));
  replaceColumnsOfZibs(graph, adopt);
  replaceColumnsOfCards(graph, adopt);
  graph.zibs.restoreCounts(metadata.zibs);
  graph.cards.ids.restoreCounts(metadata.cards);
  for (const text of metadata.texts) graph.texts.numberOf(text);
  for (const kind of metadata.kinds) graph.kinds.numberOf(kind);
  return { graph, flushTime: metadata.flushTime };
}

function replaceColumnsOfZibs(graph: Graph, replace: ReplaceColumn): void {
  graph.zibs.status = replace(graph.zibs.status);
  graph.replaceZibColumns(replace);
  graph.links.replaceRowColumns(replace);
}

function replaceColumnsOfCards({ cards }: Graph, replace: ReplaceColumn): void {
  cards.ids.status = replace(cards.ids.status);
  cards.replaceColumns(replace);
}

/** Texts are never forgotten while the application runs; only those that a node still has are stored, numbered anew. */
class TextsInUse {
  readonly texts: string[] = [];
  private readonly newByOld: Uint32Array;

  constructor(private readonly graph: Graph) {
    this.newByOld = new Uint32Array(graph.texts.count + 1);
  }

  newNumber(old: number): number {
    if (old !== 0) this.newByOld[old] ||= this.texts.push(this.graph.texts.textOf(old));
    return this.newByOld[old]!;
  }

  newNumbers(column: Uint32Array<ArrayBuffer>): Uint32Array<ArrayBuffer> {
    return column.map((old) => this.newNumber(old));
  }
}

function isBlank(column: Column): boolean {
  for (let index = 0; index < column.length; index++) if (column[index] !== 0) return false;
  return true;
}

/** Disks and browsers do lose parts of large files. The second sum, of the first, notices what has changed places. */
function checksum(bytes: Uint8Array<ArrayBuffer>): number {
  // Signed, the sums never leave the processor's registers.
  const numbers = new Int32Array(bytes.buffer, 0, (bytes.length >> 4) << 2);
  let sum = bytes.length | 0;
  let sumOfSums = 0;
  for (let index = 0; index < numbers.length; index += 4) {
    sum = (sum + numbers[index]! + numbers[index + 1]! + numbers[index + 2]! + numbers[index + 3]!) | 0;
    sumOfSums = (sumOfSums + sum) | 0;
  }
  for (let index = numbers.byteLength; index < bytes.length; index++) sum = (sum + bytes[index]!) | 0;
  // As much of both as a number holds.
  return (sum >>> 0) + (sumOfSums & 0x1fffff) * 2 ** 32;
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
