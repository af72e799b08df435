import { type Block, blocksOf } from "#client/editor/clipboard/markdown/blocks.ts";
import { readMarkdown } from "#client/editor/clipboard/markdown/markdown.ts";
import { textToLineTree } from "#client/editor/clipboard/markdown/text_lines.ts";
import { withoutWraps } from "#client/editor/clipboard/markdown/wrapped_rows.ts";
import { isNamedText, type NamedText } from "#client/editor/clipboard/unsettled_text.ts";
import { keepWebImages } from "#client/editor/images/web_images.ts";
import { linkToNote, noteOfLink } from "#client/editor/references/note_links.ts";
import { extensionOf, typeOfExtension } from "#client/model/files/file_types.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import {
  type ImageElement,
  type RichText,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
} from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { decodeText } from "#client/runtime/values/decode_text.ts";
import { sha256Hex } from "#client/runtime/values/sha256.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import { waitForSearchToFlush } from "#client/search/search_cache.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { decodeUri } from "#libs/shared/decode_uri.ts";
import { importDocuments, notesBySource, placesDuringImport } from "../writing/import_documents.ts";
import type { ImportBatch } from "../writing/import_writer.ts";
import { type KeptFile, keepFile, pictureInAddress, removeFilesOfFailedImport } from "../writing/kept_files.ts";
import type { FileLine, FileLines, MadeDocument } from "./file_documents.ts";
import {
  FolderPaths,
  filesOfFolders,
  headingNames,
  inAddress,
  type LinkTarget,
  readFrontMatter,
  rewriteLinks,
  withoutTitle,
} from "./markdown_file.ts";

const SOURCE = "file:";
/** An address that the reading of a text takes for a picture's. */
const PICTURE = "https://picture.invalid/";
const READING = { MarkdownDialect: "OBSIDIAN", hasTables: true } as const;
/** Each call of the worker, and each turn of its database, costs as much for one file as for some. */
const FILES_AT_ONCE = 20;
/** The share of making the documents, which links between them need first. */
const OPENING = 0.2;
/** After a large import, the pages that its links have made are found only once the search has taken them up. Files of their names fill them. */
const LONGEST_INDEXING_MS = 60_000;
const isMarkdown = (path: string) => /\.(md|markdown)$/i.test(path);
const isText = (path: string) => isMarkdown(path) || /\.txt$/i.test(path);

export interface MarkdownImportResult {
  addedFiles: number;
  knownFiles: number;
  /** Files of the folder that are no texts, and that no text shows or links to. Pictures come last. */
  leftOut: string[];
  /** What texts show or link to, and nobody has chosen. */
  missing: string[];
  firstDocumentId?: string;
}

interface ReadFile {
  path: string;
  /** What stood above the text, and has no other place here. */
  fields: string;
  body: readonly Block[];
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
  const filesByPath = new Map<string, File>();
  for (const file of files) {
    const path = pathOf(file);
    let free = path;
    // Those that are dropped together may come from several folders.
    for (let number = 2; filesByPath.has(free); number++) free = path.replace(/(?=\.\w+$)|$/, ` ${number}`);
    filesByPath.set(free, file);
  }
  // What a program keeps for itself in a folder is nobody's note. A file that somebody chose is.
  const isHidden = (path: string) => /(^|\/)\./.test(path) && !!filesByPath.get(path)!.webkitRelativePath;
  const visible = [...filesByPath.keys()].filter((path) => !isHidden(path));
  const paths = new FolderPaths(visible);
  const known = new Map(await notesBySource(knowledgeBaseId, SOURCE));
  // This may be the second part of what links to the first.
  const earlierIds = new Map(Array.from(known, ([source, id]) => [pathIn(source), id]));
  const earlierPaths = new FolderPaths([...earlierIds.keys()]);
  // Browsers give the files of a folder in no order.
  // A page comes before its folder also in languages that pass over the signs between.
  const order = new Intl.Collator(undefined, { numeric: true, ignorePunctuation: false });
  const texts = visible.filter(isText).sort(order.compare);
  const sources = new Map<string, string>();
  for (const path of texts) {
    const file = filesByPath.get(path)!;
    const content = await file.arrayBuffer();
    sources.set(path, await sourceOf(file, content));
    paths.addAliases(path, readFrontMatter(decodeText(new Uint8Array(content))).frontMatter.aliases);
  }
  const documentIds = new Map(
    texts.flatMap((path) => {
      const documentId = known.get(sources.get(path)!);
      return documentId ? [[path, documentId]] : [];
    }),
  );
  const added = texts.filter((path) => !documentIds.has(path));
  const saved = new Map<string, KeptFile>();
  const missing = new Set<string>();

  /** Files beside the texts are kept once they are named. */
  const saveFile = async (path: string) => {
    if (!saved.has(path)) {
      const file = filesByPath.get(path)!;
      saved.set(path, await keepFile(file, path.split(".").at(-1)!, knowledgeBaseId));
    }
  };

  const pathsOfEmbedded = new Map<string, string>();
  /** Some programs write pictures into the text. */
  const findEmbedded = (address: string) => {
    const known = pathsOfEmbedded.get(address);
    const picture = known ? undefined : pictureInAddress(address);
    if (!picture) return known;
    const path = `/embedded/${pathsOfEmbedded.size}.${extensionOf(picture.type)}`;
    filesByPath.set(path, picture);
    pathsOfEmbedded.set(address, path);
    return path;
  };

  async function* read(): AsyncGenerator<ImportBatch> {
    const slices = new TimeSlices();
    const opened: ReadFile[] = [];
    /** What links name within files, by their paths. */
    const linkedNames = new Map<string, Set<string>>();
    const findFile = (target: string, from: string, isGuessed: boolean) =>
      paths.find(target, from, isGuessed) ?? earlierPaths.find(target, from, isGuessed);
    const fileOf = (target: string, from: string) =>
      target.startsWith("#") ? from : (findFile(target, from, false) ?? findFile(target, from, true));
    const noteLinkedName = (target: string, from: string) => {
      const found = target.includes("#") ? fileOf(target, from) : undefined;
      if (found) linkedNames.set(found, (linkedNames.get(found) ?? new Set()).add(placeOf(target)));
      return undefined;
    };
    for (const group of inGroups(added)) {
      signal?.throwIfAborted();
      const read = await Promise.all(
        group.map(async (path) => {
          const content = decodeText(new Uint8Array(await filesByPath.get(path)!.arrayBuffer()));
          const { frontMatter, fields, body: given } = readFrontMatter(content);
          const body = isMarkdown(path) ? withoutWraps(given) : blocksOf(given.split(/\r\n?|\n/));
          return {
            path,
            fields,
            body,
            document: {
              path: withoutPageIds(path),
              source: sources.get(path)!,
              folderIds: filesOfFolders(path).map((file) => documentIds.get(file)),
              ...frontMatter,
            },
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
        for (const row of [fields, ...body])
          if (typeof row === "string" && row.includes("#")) rewriteLinks(row, (target) => noteLinkedName(target, path));
      }
      onProgress?.((OPENING * opened.length) / added.length);
      await slices.pause();
    }
    const titles = new Map(Array.from(earlierIds, ([path, id]) => [id, nameOf(withoutPageIds(path))]));
    for (const { documentId, title } of opened) titles.set(documentId, title);
    const placesByPath = new Map<string, LinePlaces>();
    const namedFiles = new Set<string>();
    const targetOf = (target: string, from: string): LinkTarget | undefined => {
      const found = findEmbedded(target) ?? fileOf(target, from);
      const lacked = target.replace(/(?<=\.\w+)#.*/, "");
      if (!found && isNameOfFile(lacked)) missing.add(fileNameOf(decodeUri(lacked)));
      if (!found) return undefined;
      const place = target.includes("#") ? placesByPath.get(found)?.find(placeOf(target)) : undefined;
      const linked = place ?? documentIds.get(found) ?? earlierIds.get(found);
      // What names a line without words of its own says nothing that one could read.
      if (linked) return { address: linkToNote(linked), isPlace: place !== undefined || /#\^[\w-]+$/.test(target) };
      if (isText(found)) return undefined;
      namedFiles.add(found);
      return { address: PICTURE + inAddress(found) + (/#blocks=.*/.exec(target)?.[0] ?? "") };
    };
    const readLines = ({ path, body }: ReadFile) =>
      textToLineTree(
        body.map((block) =>
          typeof block === "string" ? rewriteLinks(block, (target) => targetOf(target, path)) : block,
        ),
        READING,
      );
    // Links need to know of all places before the first line is written, and the lines of large folders don't fit into memory.
    for (const file of opened) {
      signal?.throwIfAborted();
      const names = linkedNames.get(file.path);
      if (names) placesByPath.set(file.path, new LinePlaces(await readLines(file), names, file));
      await slices.pause();
    }
    for (const { words } of placesByPath.values()) for (const [id, text] of words) titles.set(id, text);
    const linesOf = async (file: ReadFile) => {
      const { path, fields, title } = file;
      const properties = await textToLineTree(
        rewriteLinks(asFields(fields), (target) => targetOf(target, path)),
        READING,
      );
      const read = await readLines(file);
      placesByPath.get(path)?.nameLines(read);
      for (const named of namedFiles) await saveFile(named);
      namedFiles.clear();
      const lines: FileLine[] = [...withoutTitle(read, title)];
      // What somebody has written comes first.
      if (properties.length > 0)
        lines.push({ key: [translate("Properties")], children: properties, isCollapsed: true });
      return lines.map((line) => settled(line, saved, titles));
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
    const isSearchReady = waitForSearchToFlush(knowledgeBaseId).catch(() => {});
    await Promise.race([isSearchReady, sleep(LONGEST_INDEXING_MS, signal)]);
    const { webImages = [] } = await importDocuments(read(), { knowledgeBaseId, signal });
    for (const { zibId, urls } of webImages) void keepWebImages(zibId, urls);
  } catch (error) {
    const addresses = [...saved.values()].map(({ url }) => url);
    await removeFilesOfFailedImport(error, addresses, knowledgeBaseId);
    throw error;
  }
  const [first] = texts;
  const others = visible.filter((path) => !isText(path) && !saved.has(path));
  const areAllNew = added.length > 0 && added.length === texts.length;
  return {
    addedFiles: added.length,
    knownFiles: texts.length - added.length,
    // Notes that are here may show the others.
    leftOut: areAllNew
      ? [...others.filter((path) => !isPicture(path)), ...others.filter(isPicture)].map(fileNameOf)
      : [],
    missing: [...missing],
    firstDocumentId: first && documentIds.get(first),
  };
}

const signsInFields = /https?:\/\/\S+|[{}]|(?<=[<>:;])[<>:;]|\[(?=[ xX]?\])|(?<=^\s*)#/gm;

/** Templates hold signs of cards and to-dos there, which mean something to other programs. */
const asFields = (text: string) =>
  text
    .replace(signsInFields, (sign) => (sign.startsWith("http") ? sign : `\\${sign}`))
    .replace(/^(\s*-\s+)(?=(?:TODO|DOING|DONE)\s|[☐☑☒])/gm, "$1<b></b>");

/** What a link names within a file: a heading, or "^name". */
const placeOf = (target: string) => decodeUri(target.split("#").at(-1)!);

/** The export names a heading by all of its text. */
const delimiterItem = { i: RichTextElementKind.CARD_DELIMITER } as const;

const ownName = /\s(\^[\w-]+)(?=\s|$)/;

/** The headings of a file, and the lines that end in a name which links use, with the ids that their notes will have. */
export class LinePlaces {
  /** By the ids. */
  readonly words = new Map<string, string>();
  private readonly ids: string[] = [];
  private readonly idsByName = new Map<string, string>();
  private readonly lineNames: ReadonlySet<string>;

  /** `lines`: those that the document has already. A link leads to such a line, where it comes again. */
  constructor(
    read: readonly FileLine[],
    linkedNames: ReadonlySet<string>,
    { documentId, title, lines }: Pick<ReadFile, "documentId" | "title" | "lines">,
  ) {
    this.lineNames = new Set(Array.from(linkedNames, (name) => name.toLowerCase()));
    const titleLine = withoutTitle(read, title) === read ? undefined : read[0];
    const taken = new Set<string>();
    for (const { line, names, parent } of this.placesIn(read)) {
      const text = RichTextStore.toString(line.key);
      const isTitle = line === titleLine;
      const above = parent && parent !== titleLine ? RichTextStore.toString(parent.key) : undefined;
      const isSame = (known: (typeof lines)[number]) =>
        known.text === text && known.above === above && !taken.has(known.id);
      const id = isTitle ? documentId : (lines.find(isSame)?.id ?? generateId());
      taken.add(id);
      this.ids.push(id);
      for (const name of names) this.idsByName.set(name, id);
      if (!isTitle) this.words.set(id, text);
    }
  }

  find(name: string): string | undefined {
    const idOf = (heading: string) => this.idsByName.get(headingNames()(heading));
    if (name.startsWith("^")) return this.idsByName.get(name.toLowerCase());
    // Some programs name a heading with the signs in it.
    return idOf(name) ?? idOf(RichTextStore.toString(readMarkdown(name, READING)));
  }

  /** To be called with the same lines, read anew. */
  nameLines(read: readonly FileLine[]): void {
    let at = 0;
    for (const { line } of this.placesIn(read)) line.id = this.ids[at++];
  }

  /** Takes the names off the ends of the lines. Of two equal ones, the second is text. */
  private *placesIn(
    lines: readonly FileLine[],
    nameOfHeading = headingNames(),
    found = new Set<string>(),
    parent?: FileLine,
  ): Generator<{ line: FileLine; names: string[]; parent?: FileLine }> {
    for (const line of lines) {
      const side = line.value ? "value" : "key";
      const text = line[side]!;
      const last = line.kind?.codeLanguage === undefined ? text.at(-1) : undefined;
      const lineName = typeof last === "string" ? ownName.exec(last)?.[1]?.toLowerCase() : undefined;
      const isNamed = lineName !== undefined && this.lineNames.has(lineName) && !found.has(lineName);
      if (isNamed) {
        found.add(lineName);
        const rest = (last as string).replace(ownName, "");
        line[side] = [...text.slice(0, -1), ...(rest ? [rest] : [])];
      }
      const { key, value, kind } = line;
      const heading = kind?.headingLevel ? [...key, ...(value ? [delimiterItem, ...value] : [])] : undefined;
      const names = [
        ...(isNamed ? [lineName] : []),
        ...(heading ? [nameOfHeading(RichTextStore.toString(heading))] : []),
      ];
      if (names.length > 0) yield { line, names, parent };
      yield* this.placesIn(line.children, nameOfHeading, found, line);
    }
  }
}

function* inGroups<T>(items: readonly T[]): Generator<readonly T[]> {
  for (let i = 0; i < items.length; i += FILES_AT_ONCE) yield items.slice(i, i + FILES_AT_ONCE);
}

/** Some programs write one behind the name of each page, and of the folder of what is below it. */
const withoutPageIds = (path: string) => path.replace(/ [\da-f]{32}(?=[./]|$)/g, "");

const fileNameOf = (path: string) => path.split("/").at(-1)!;
const nameOf = (path: string) => fileNameOf(path).replace(/\.\w+$/, "");

const typeOf = (path: string) => typeOfExtension(path.split(".").at(-1)!);
const isPicture = (path: string) => typeOf(path).startsWith("image/");
/** Not an address in the web. */
const isNameOfFile = (target: string) =>
  !/^[a-z][a-z\d+.-]*:/i.test(target) && /^(image|audio|video|application)\//.test(typeOf(target));

const pathOf = (file: File) => file.webkitRelativePath || file.name;

/** Names the content too: another "README.md", or a new version of this one, is another file. */
async function sourceOf(file: File, content: ArrayBuffer): Promise<string> {
  return `${SOURCE}${pathOf(file)}:${(await sha256Hex(content)).slice(0, 16)}`;
}

const pathIn = (source: string) => source.slice(SOURCE.length).replace(/:[\da-f]{16}$/, "");

/** The size that the text gives counts more than that of the file. What is no picture can be played, or opened by its name. */
function embeddedFile(image: ImageElement, file: KeptFile | undefined): RichTextItem {
  if (!file) return image;
  const type = typeOf(file.url);
  if (/^(audio|video)\//.test(type)) return { i: RichTextElementKind.AUDIO, url: file.url };
  if (!type.startsWith("image/")) {
    const text = image.title || nameOf(decodeURIComponent(image.url.slice(PICTURE.length)));
    return { i: RichTextElementKind.TEXT, text, [RichTextMark.INLINE_LINK_URL]: file.url };
  }
  const { width = file.width, height } = image;
  const ownHeight = height ?? (width && file.width && file.height && Math.round((file.height * width) / file.width));
  return { ...image, ...file, ...(width && { width }), ...(ownHeight && { height: ownHeight }) };
}

/** All texts of a line, with those of its table and its footnotes. */
function withTexts(line: FileLine, change: (text: RichText, isCode?: boolean) => RichText): FileLine {
  const { table, footnotes, ...others } = line.kind ?? {};
  const kind = {
    ...others,
    ...(table && { table: table.map((row) => ({ ...row, cells: row.cells.map((cell) => change([cell].flat())) })) }),
    ...(footnotes && { footnotes: footnotes.map((note) => ({ ...note, key: change(note.key) })) }),
  };
  return {
    ...line,
    ...(line.kind && { kind }),
    key: change(line.key, line.kind?.codeLanguage !== undefined),
    ...(line.value && { value: change(line.value) }),
    children: line.children.map((child) => withTexts(child, change)),
  };
}

/** The file may come with a later import: that fills the page of its name, which a link to a heading in it names too. */
function namedByFile(item: NamedText): NamedText {
  if (item.becomes !== "address") {
    const [, name] = /^([^#]*[^#\s])#[^#\s]/.exec(item.refersTo) ?? [];
    return name ? { ...item, refersTo: name, becomes: "linkedWords" } : item;
  }
  const [, path] = /^(?![a-z][a-z\d+.-]*:)(.+\.(?:md|markdown))(?:#.*)?$/i.exec(item.refersTo) ?? [];
  if (!path) return item;
  const file = withoutPageIds(path);
  const refersTo = nameInEachFolder.exec(file)?.[1] ?? nameOf(file);
  return { ...item, refersTo, becomes: "linkedWords" };
}

/** Links to several such files would lead to one page. */
const nameInEachFolder = /([^/.][^/]*\/(?:readme|index))\.\w+$/i;

/** With the files' own addresses, and references where a link says no more than its note does. */
export function settled(
  line: FileLine,
  saved: ReadonlyMap<string, KeptFile>,
  titles: ReadonlyMap<string, string>,
): FileLine {
  const fileAt = (url: string) =>
    url.startsWith(PICTURE) ? saved.get(decodeURIComponent(url.slice(PICTURE.length))) : undefined;
  const settleItem = (item: RichTextItem): RichTextItem => {
    if (typeof item === "string") return item;
    if (item.i === RichTextElementKind.IMAGE) return embeddedFile(item, fileAt(item.url));
    if (item.i !== RichTextElementKind.TEXT) return item;
    if (isNamedText(item)) return namedByFile(item);
    const { [RichTextMark.INLINE_LINK]: linked, [RichTextMark.INLINE_LINK_URL]: address, cId, text } = item;
    const isName = linked !== undefined && (titles.get(linked) === text || noteOfLink(text) === linked);
    if (isName) return { i: RichTextElementKind.ZIB, _id: linked, ...(cId && { cId }) };
    const file = address ? fileAt(address) : undefined;
    return file ? { ...item, [RichTextMark.INLINE_LINK_URL]: file.url } : item;
  };
  return withTexts(line, (text, isCode) => (isCode ? text : withoutExportedName(text)).map(settleItem));
}

/** Our own files name a line for links to it. Where they came without what links there, the name says nothing. */
function withoutExportedName(text: RichText): RichText {
  const last = text.at(-1);
  if (typeof last !== "string") return text;
  const rest = last.replace(/\s\^line-\d+$/, "");
  return [...text.slice(0, -1), ...(rest ? [rest] : [])];
}
