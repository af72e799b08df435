import type { CopiedLine } from "#client/editor/clipboard/copied_lines.ts";
import { rowsInCode } from "#client/editor/clipboard/markdown/code_fences.ts";
import { lineOf } from "#client/editor/clipboard/markdown/line_syntax.ts";
import { textToLineTree } from "#client/editor/clipboard/markdown/text_lines.ts";
import { withoutWraps } from "#client/editor/clipboard/markdown/wrapped_rows.ts";
import { keepWebImages } from "#client/editor/images/web_images.ts";
import { linkToNote } from "#client/editor/references/note_links.ts";
import { typeOfExtension } from "#client/model/files/file_types.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import {
  type ImageElement,
  type RichText,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
} from "#client/records/rich_text.ts";
import { decodeText } from "#client/runtime/values/decode_text.ts";
import { sha256Hex } from "#client/runtime/values/sha256.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { decodeUri } from "#libs/shared/decode_uri.ts";
import { importDocuments, notesBySource, placesDuringImport } from "../writing/import_documents.ts";
import type { ImportBatch } from "../writing/import_writer.ts";
import { type KeptFile, keepFile, removeFilesOfFailedImport } from "../writing/kept_files.ts";
import type { FileLine, FileLines, MadeDocument } from "./file_documents.ts";
import { FolderPaths, headingNames, readFrontMatter, rewriteLinks, withoutTitle } from "./markdown_file.ts";

const SOURCE = "file:";
/** An address that the reading of a text takes for a picture's. */
const PICTURE = "https://picture.invalid/";
const READING = { MarkdownDialect: "OBSIDIAN", hasTables: true } as const;
/** Each call of the worker, and each turn of its database, costs as much for one file as for some. */
const FILES_AT_ONCE = 20;
/** The share of making the documents, which links between them need first. */
const OPENING = 0.2;
const isMarkdown = (path: string) => /\.(md|markdown)$/i.test(path);
const isText = (path: string) => isMarkdown(path) || /\.txt$/i.test(path);

export interface MarkdownImportResult {
  addedFiles: number;
  knownFiles: number;
  /** Files of the folder that are no texts, and that no text shows or links to. */
  leftOut: number;
  firstDocumentId?: string;
}

interface ReadFile {
  path: string;
  /** What stood above the text, and has no other place here. */
  fields: string;
  body: string;
  documentId: string;
  title: string;
  /** Those that the document has already. */
  lines: MadeDocument["lines"];
}

/** A folder of text files with their pictures, or single files: each becomes a document, in folders like its own. */
export async function importMarkdownFiles(
  files: readonly File[],
  knowledgeBaseId: string,
  { signal, onProgress }: { signal?: AbortSignal; onProgress?(done: number): void } = {},
): Promise<MarkdownImportResult> {
  const filesByPath = new Map(files.map((file) => [file.webkitRelativePath || file.name, file]));
  // What a program keeps for itself in a folder is nobody's note. A file that somebody chose is.
  const isHidden = (path: string) => /(^|\/)\./.test(path) && !!filesByPath.get(path)!.webkitRelativePath;
  const visible = [...filesByPath.keys()].filter((path) => !isHidden(path));
  const paths = new FolderPaths(visible);
  const known = new Map(await notesBySource(knowledgeBaseId, SOURCE));
  // Browsers give the files of a folder in no order.
  const texts = visible.filter(isText).sort(new Intl.Collator(undefined, { numeric: true }).compare);
  const sources = new Map<string, string>();
  for (const path of texts) sources.set(path, await sourceOf(path, filesByPath.get(path)!));
  const documentIds = new Map(
    texts.flatMap((path) => {
      const documentId = known.get(sources.get(path)!);
      return documentId ? [[path, documentId]] : [];
    }),
  );
  const added = texts.filter((path) => !documentIds.has(path));
  const saved = new Map<string, KeptFile>();

  /** Files beside the texts are kept once they are named. */
  const savePicture = async (path: string) => {
    if (!saved.has(path)) {
      const file = filesByPath.get(path)!;
      saved.set(path, await keepFile(file, path.split(".").at(-1)!, knowledgeBaseId));
    }
  };

  async function* read(): AsyncGenerator<ImportBatch> {
    const slices = new TimeSlices();
    const opened: ReadFile[] = [];
    /** Some programs name a line at its end, "^name", once a link leads there. */
    const lineNames = new Set<string>();
    for (const paths of inGroups(added)) {
      signal?.throwIfAborted();
      const read = await Promise.all(
        paths.map(async (path) => {
          const content = decodeText(new Uint8Array(await filesByPath.get(path)!.arrayBuffer()));
          const { frontMatter, fields, body: given } = readFrontMatter(content);
          const body = isMarkdown(path) ? withoutWraps(given) : given;
          return {
            path,
            fields,
            body,
            document: { path: withoutPageIds(path), source: sources.get(path)!, ...frontMatter },
          };
        }),
      );
      const documents = read.map(({ document }) => document);
      const made = await placesDuringImport.makeFileDocuments(knowledgeBaseId, documents);
      for (const [i, { path, fields, body, document }] of read.entries()) {
        const { id: documentId, lines } = made[i]!;
        documentIds.set(path, documentId);
        const title = document.title ?? nameOf(document.path);
        opened.push({ path, fields, body, documentId, title, lines });
        for (const [, name] of body.matchAll(/#(\^[\w-]+)/g)) lineNames.add(name!.toLowerCase());
      }
      onProgress?.((OPENING * opened.length) / added.length);
      await slices.pause();
    }
    const titles = new Map(opened.map(({ documentId, title }) => [documentId, title]));
    const placesByPath = new Map(opened.map((file) => [file.path, placesIn(file, lineNames, titles)]));
    const linesOf = async ({ path, fields, body, title }: ReadFile) => {
      const pictures = new Set<string>();
      const addressOf = (target: string) => {
        const found = target.startsWith("#") ? path : paths.find(target, path);
        const place = nameOfPlace(decodeUri(target.split("#").slice(1).at(-1) ?? ""));
        const linked = found && (placesByPath.get(found)?.get(place) ?? documentIds.get(found));
        if (linked) return linkToNote(linked);
        if (!found || isText(found)) return undefined;
        pictures.add(found);
        return PICTURE + encodeURIComponent(found) + (/#blocks=.*/.exec(target)?.[0] ?? "");
      };
      const text = rewriteLinks(body, addressOf);
      for (const picture of pictures) await savePicture(picture);
      const above = await textToLineTree(fields, READING);
      const read = await textToLineTree(text, READING);
      nameLines(read, placesByPath.get(path)!);
      return [...above, ...withoutTitle(read, title)].map((line) => settled(line, saved, titles));
    };
    let done = 0;
    for (const group of inGroups(opened)) {
      const files: FileLines[] = [];
      for (const file of group) {
        files.push({ documentId: file.documentId, lines: await linesOf(file) });
        await slices.pause();
      }
      yield { notes: [], files };
      done += group.length;
      onProgress?.(OPENING + ((1 - OPENING) * done) / opened.length);
    }
  }

  try {
    const { webImages = [] } = await importDocuments(read(), { knowledgeBaseId, signal });
    for (const { zibId, urls } of webImages) void keepWebImages(zibId, urls);
  } catch (error) {
    const addresses = [...saved.values()].map(({ url }) => url);
    await removeFilesOfFailedImport(error, addresses, knowledgeBaseId);
    throw error;
  }
  const [first] = texts;
  return {
    addedFiles: added.length,
    knownFiles: texts.length - added.length,
    leftOut: added.length > 0 ? visible.filter((path) => !isText(path) && !saved.has(path)).length : 0,
    firstDocumentId: first && documentIds.get(first),
  };
}

/** Also one that is an entry of a list, as our own files have them. */
const headingRow = /^\s*(?:(?:[-*+]|\d+[.)]|>)\s+)*#{1,6}\s+(.+?)(?:\s#+)?\s*$/;

const nameOfPlace = (place: string) => (place.startsWith("^") ? place.toLowerCase() : headingNames()(place));

/** The ids that headings and named lines will have, by the names that links use for them. Adds their words to `titles`. */
export function placesIn(
  { body, documentId, title, lines }: Pick<ReadFile, "body" | "documentId" | "title" | "lines">,
  lineNames: ReadonlySet<string>,
  titles: Map<string, string>,
): Map<string, string> {
  const rows = body.split("\n");
  const inCode = rowsInCode(rows);
  const nameOfHeading = headingNames();
  const places = new Map<string, string>();
  const taken = new Set<string>();
  /** The headings that the row stands below, by their levels. */
  const headings: (string | undefined)[] = [];
  for (const [at, row] of rows.entries()) {
    if (inCode.has(at)) continue;
    const lineName = ownName.exec(row)?.[1]?.toLowerCase();
    const isNamed = lineName !== undefined && lineNames.has(lineName);
    const heading = headingRow.exec(isNamed ? row.replace(ownName, "") : row)?.[1];
    if (!heading && !isNamed) continue;
    const words = heading ?? row.replace(ownName, "").replace(itemSigns, "");
    const text = RichTextStore.toString(lineOf([words], {}, READING).key);
    // The first one may only repeat the title, and is left out then.
    const isTitle = places.size === 0 && heading === title;
    // None in a list, whose lines are looked for on the whole page.
    const level = heading ? row.trimStart().search(/[^#]/) : 0;
    if (level > 0) headings.length = level;
    const above = headings.findLast(Boolean);
    // Each day may have "Notes" below "Work" and below "Home".
    const isSame = (line: (typeof lines)[number]) =>
      line.text === text && (level === 0 || line.above === above) && !taken.has(line.id);
    const id = isTitle ? documentId : (lines.find(isSame)?.id ?? generateId());
    taken.add(id);
    if (level > 0) headings[level] = isTitle ? undefined : text;
    if (heading) places.set(nameOfHeading(heading), id);
    if (isNamed) places.set(lineName, id);
    if (!isTitle) titles.set(id, text);
  }
  return places;
}

const ownName = /\s(\^[\w-]+)(?=\s|$)/;
const itemSigns = /^\s*(?:(?:[-*+>]|\d+[.)])\s+)*(?:\[[ x]\]\s+)?/;

/** Gives the headings and named lines their ids, so that links lead to them. */
function nameLines(lines: readonly FileLine[], places: ReadonlyMap<string, string>, name = headingNames()): void {
  for (const line of lines) {
    const text = line.value ?? line.key;
    const last = text.at(-1);
    const lineName = typeof last === "string" ? ownName.exec(last)?.[1]?.toLowerCase() : undefined;
    if (lineName && places.has(lineName)) {
      line.id = places.get(lineName);
      const rest = (last as string).replace(ownName, "");
      const own = [...text.slice(0, -1), ...(rest ? [rest] : [])];
      if (line.value) line.value = own;
      else line.key = own;
    }
    if (line.kind?.headingLevel) line.id = places.get(name(RichTextStore.toString(line.key)));
    nameLines(line.children, places, name);
  }
}

function* inGroups<T>(items: readonly T[]): Generator<readonly T[]> {
  for (let i = 0; i < items.length; i += FILES_AT_ONCE) yield items.slice(i, i + FILES_AT_ONCE);
}

/** Some programs write one behind the name of each page, and of the folder of what is below it. */
const withoutPageIds = (path: string) => path.replace(/ [\da-f]{32}(?=[./]|$)/g, "");

const nameOf = (path: string) =>
  path
    .split("/")
    .at(-1)!
    .replace(/\.\w+$/, "");

/** Names the content too: another "README.md", or a new version of this one, is another file. */
async function sourceOf(path: string, file: File): Promise<string> {
  return `${SOURCE}${path}:${(await sha256Hex(await file.arrayBuffer())).slice(0, 16)}`;
}

/** The size that the text gives counts more than that of the file. What is no picture can be played, or opened by its name. */
function embeddedFile(image: ImageElement, file: KeptFile | undefined): RichTextItem {
  if (!file) return image;
  const type = typeOfExtension(file.url.split(".").at(-1)!);
  if (/^(audio|video)\//.test(type)) return { i: RichTextElementKind.AUDIO, url: file.url };
  if (type && !type.startsWith("image/")) {
    const text = image.title || nameOf(decodeURIComponent(image.url.slice(PICTURE.length)));
    return { i: RichTextElementKind.TEXT, text, [RichTextMark.INLINE_LINK_URL]: file.url };
  }
  const { width = file.width, height } = image;
  const ownHeight = height ?? (width && file.width && file.height && Math.round((file.height * width) / file.width));
  return { ...image, ...file, ...(width && { width }), ...(ownHeight && { height: ownHeight }) };
}

/** With the pictures' own addresses, and references where the words are those of the document. */
function settled(
  line: CopiedLine,
  saved: ReadonlyMap<string, KeptFile>,
  titles: ReadonlyMap<string, string>,
): CopiedLine {
  const fileAt = (url: string) =>
    url.startsWith(PICTURE) ? saved.get(decodeURIComponent(url.slice(PICTURE.length))) : undefined;
  const settleItem = (item: RichTextItem): RichTextItem => {
    if (typeof item === "string") return item;
    if (item.i === RichTextElementKind.IMAGE) return embeddedFile(item, fileAt(item.url));
    if (item.i !== RichTextElementKind.TEXT) return item;
    const { [RichTextMark.INLINE_LINK]: linked, [RichTextMark.INLINE_LINK_URL]: address } = item;
    if (linked && titles.get(linked) === item.text) return { i: RichTextElementKind.ZIB, _id: linked };
    const file = address ? fileAt(address) : undefined;
    return file ? { ...item, [RichTextMark.INLINE_LINK_URL]: file.url } : item;
  };
  const settle = (text: RichText) => text.map(settleItem);
  const table = line.kind?.table?.map((row) => ({ ...row, cells: row.cells.map((cell) => settle([cell].flat())) }));
  return {
    ...line,
    ...(table && { kind: { ...line.kind, table } }),
    key: settle(line.key),
    ...(line.value && { value: settle(line.value) }),
    children: line.children.map((child) => settled(child, saved, titles)),
  };
}
