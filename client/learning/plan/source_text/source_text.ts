import { z } from "zod";
import { isAnyPrivate, privateNotesRefusal, untilPrivacyIsKnown } from "#client/ai_calls/calls/may_use_ai.ts";
import { ofSourceKind } from "#client/model/documents/sources.ts";
import { nameOfStoredFile, readStoredFile } from "#client/model/files/stored_files.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { SourceKind } from "#client/records/source_kinds.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { formatRecordingClock } from "#client/runtime/values/clock_text.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { type ReadablePdf, type SpokenLine, sourceReading } from "../../needs.ts";
import { buildLearnPdfFilteredOutlineFromSections, learnPdfPageGetSectionsInOrder } from "../state/plan_sections.ts";
import { type PageText, placesOfArticle, placesOfSpeech } from "./source_places.ts";
import { transcriptOfVideo } from "./video_transcript.ts";
import { textOfWebPage } from "./web_text.ts";

/** What a source says, as features with AI need it. Where pages are numbered, a line "PAGE 3:" stands above the text of each. */

const { AIGeneratedSource, Link, UploadedFile, Video } = BuiltInPowerupCode;
const PAGES_AT_ONCE = 8;

export interface FileTextOptions {
  /** Of web pages: all of it, or the article that a server finds in it. */
  htmlMode: "raw" | "readable";
  /** What has no pages is cut into places, which are numbered like them. */
  includePageNumbers: boolean;
  /** Where it is not cut into places: "[12:05] " before what is said then. */
  includeAudioTimestamps?: boolean;
  pagesToInclude?: readonly number[];
}

export const joinPages = (pages: readonly PageText[], includePageNumbers: boolean): string =>
  pages
    .filter(({ text }) => text)
    .map(({ page, text }) => (includePageNumbers ? `PAGE ${page}:\n\n${text}` : text))
    .join("\n\n");

type ReadSource = (source: ZibObject, options: FileTextOptions) => Promise<string>;

const readSpokenText: ReadSource = async (source, options) => {
  const lines = await readSpeech(source);
  if (!options.includeAudioTimestamps) return joinPlaces(placesOfSpeech(lines), options);
  return lines.map(({ seconds, text }) => `[${formatRecordingClock(seconds)}] ${text}`).join("\n");
};

const readers: Readonly<Record<SourceKind, ReadSource>> = {
  async sharedArticle(source) {
    const text = source[ZibFieldKeys.SHARED_ARTICLE_SOURCE_TEXT];
    if (typeof text !== "string") throw new Error("Shared article source text not found");
    return text;
  },
  async sharedOutline(source) {
    const text = buildLearnPdfFilteredOutlineFromSections((await learnPdfPageGetSectionsInOrder(source._id)) ?? []);
    if (!text.trim()) throw new Error("Shared learning outline content not found");
    return text;
  },
  pdf: async (source, options) => (await getUploadedPdfTextAndPageCount(source, options)).text,
  recording: readSpokenText,
  video: readSpokenText,
  link: async (source, options) =>
    joinPlaces(placesOfArticle(textOfWebPage(await getLinkSourceHtml(source, options))), options),
};

/** Fails with words for people where a source has none. */
export async function getFileTextForSourceFile(source: ZibObject, options: FileTextOptions): Promise<string> {
  const read = ofSourceKind(source, readers);
  if (read) return read(source, options);
  if (source.isDrawing()) return joinPlaces((await sourceReading().readHandwriting?.(source)) ?? [], options);
  if (isTypedSource(source)) return (await readNotes(source)).replace(ID_OF_LINE, "").trim();
  throw new Error("File has no powerup");
}

/** Of a recording or a video, in the order in which it is said. */
export const readSpeech = async (source: ZibObject): Promise<readonly SpokenLine[]> =>
  source.hasPowerup(Video) ? transcriptOfVideo(source) : ((await sourceReading().readTranscript?.(source)) ?? []);

const joinPlaces = (places: readonly PageText[], { includePageNumbers, pagesToInclude }: FileTextOptions): string =>
  joinPages(pagesToInclude ? places.filter(({ page }) => pagesToInclude.includes(page)) : places, includePageNumbers);

/** The first words of an article's place. */
export async function beginningOfPlace(article: ZibObject, page: number): Promise<string> {
  const options = { htmlMode: "readable", includePageNumbers: false, pagesToInclude: [page] } as const;
  return (await getFileTextForSourceFile(article, options)).split("\n")[0]!;
}

const MOST_LINES = 10_000;
const ID_OF_LINE = / ?<ZibId>([^<]*)<\/ZibId>/g;
const EMPTY_LINES = /^\s*-\s*<ZibId>[^<]*<\/ZibId>\n?/gm;

/** A page whose own lines are what is learnt. */
export const isTypedSource = (source: ZibObject): boolean =>
  source.hasPowerup(AIGeneratedSource) || (!source.isLearningSourceFile() && !source.isDrawing() && !source.isPortal());

export const nameOfSourceKind = (source: ZibObject): string => source.getLearningSourceFileName() ?? translate("Notes");

async function readNotes(document: ZibObject): Promise<string> {
  const { readSharedOutline } = await import("#client/editor/note_views/shared_notes.ts");
  const { text } = await readSharedOutline(document, MOST_LINES);
  return text.replace(EMPTY_LINES, "");
}

export interface CitedNotes {
  /** Each ends with its number: "- Ice floats [3]". One of code has several rows. */
  lines: readonly { zibId: string; text: string }[];
  zibIdsByBulletNumber: ReadonlyMap<number, readonly string[]>;
}

/** A typed document for prompts that say which of its lines they mean. */
export async function readNotesForCiting(document: ZibObject): Promise<CitedNotes> {
  // Texts and ids by turns.
  const pieces = (await readNotes(document)).split(ID_OF_LINE);
  const lines = pieces.flatMap((zibId, i) =>
    i % 2 === 1 ? { zibId, text: `${pieces[i - 1]!.replace(/^\n/, "")} [${(i + 1) / 2}]` } : [],
  );
  return { lines, zibIdsByBulletNumber: new Map(lines.map(({ zibId }, index) => [index + 1, [zibId]])) };
}

/** The last PDF that was read as a whole. Most features that ask for one text ask for it again. */
let lastWhole: { address: string; pages: PageText[]; totalPages: number } | undefined;

const addressOfPdf = (pdf: ZibObject): string =>
  pdf.getPowerupProperty(UploadedFile, PowerupSlotCodes.UploadedFile.URL) ?? "";

export async function getUploadedPdfTextAndPageCount(
  pdf: ZibObject,
  { includePageNumbers = true, pagesToInclude }: Partial<FileTextOptions> = {},
): Promise<{ text: string; totalPages: number }> {
  const { pages, totalPages } = pagesToInclude
    ? await getUploadedPdfPageTextEntries(pdf, pagesToInclude)
    : await readWholePdf(pdf);
  return { text: joinPages(pages, includePageNumbers), totalPages };
}

/** All pages with text. A PDF that ends while it is read fails: half of it would pass for the whole. */
export async function readWholePdf(pdf: ZibObject): Promise<{ pages: PageText[]; totalPages: number }> {
  const address = addressOfPdf(pdf);
  if (lastWhole?.address === address) return lastWhole;
  return withPdf(pdf, async (opened) => {
    const all = await readPages(opened, allPages(opened));
    lastWhole = { address, pages: all.filter(({ text }) => text), totalPages: opened.pageCount };
    return lastWhole;
  });
}

/** These pages, each once and in order, until their texts are longer than the budget. */
export async function getUploadedPdfPageTextEntries(
  pdf: ZibObject,
  pageNumbers: readonly number[],
  characterBudget = Number.POSITIVE_INFINITY,
): Promise<{ pages: PageText[]; totalPages: number }> {
  if (lastWhole?.address === addressOfPdf(pdf)) {
    const { pages, totalPages } = lastWhole;
    const texts = new Map(pages.map(({ page, text }) => [page, text]));
    const asked = validPages(pageNumbers, totalPages).map((page) => ({ page, text: texts.get(page) ?? "" }));
    return { pages: asked, totalPages };
  }
  return withPdf(pdf, async (opened) => {
    const wanted = validPages(pageNumbers, opened.pageCount);
    const pages = await readPages(opened, wanted, characterBudget);
    return { pages, totalPages: opened.pageCount };
  });
}

export async function withPdf<T>(pdf: ZibObject, use: (opened: ReadablePdf) => Promise<T>): Promise<T> {
  const { openPdf } = sourceReading();
  if (!addressOfPdf(pdf) || !openPdf) throw new Error("PDF URL not found");
  const opened = await openPdf(pdf);
  try {
    return await use(opened);
  } finally {
    opened.close();
  }
}

const allPages = ({ pageCount }: ReadablePdf) => Array.from({ length: pageCount }, (_, index) => index + 1);

const validPages = (pageNumbers: readonly number[], pageCount: number) =>
  [...new Set(pageNumbers)].filter((page) => page >= 1 && page <= pageCount).sort((a, b) => a - b);

async function readPages(
  opened: ReadablePdf,
  pageNumbers: readonly number[],
  characterBudget = Number.POSITIVE_INFINITY,
): Promise<PageText[]> {
  const pages: PageText[] = [];
  let length = 0;
  for (let first = 0; first < pageNumbers.length; first += PAGES_AT_ONCE) {
    const numbers = pageNumbers.slice(first, first + PAGES_AT_ONCE);
    for (const [index, text] of (await opened.readPages(numbers)).entries()) {
      const entry = { page: numbers[index]!, text: text.trim() };
      length += `=== Page ${entry.page} ===\n${entry.text}\n\n`.length;
      if (length > characterBudget) return pages;
      pages.push(entry);
    }
  }
  return pages;
}

const readableReply = z.object({ html: z.string().optional(), error: z.unknown().optional() });

/** The copy that was kept, else the page as a server sees it. */
async function getLinkSourceHtml(link: ZibObject, { htmlMode }: Pick<FileTextOptions, "htmlMode">): Promise<string> {
  const kept = link.getPowerupProperty(Link, PowerupSlotCodes.Link.FileURL);
  if (kept && nameOfStoredFile(kept) !== undefined) {
    try {
      return await (await readStoredFile(kept, link.owner)).text();
    } catch (error) {
      console.error("Failed to read cached HTML file", kept, error);
    }
  }
  const url = link.getPowerupProperty(Link, PowerupSlotCodes.Link.URL);
  if (!url) throw new Error("Link URL not found");
  await untilPrivacyIsKnown([link]);
  if (isAnyPrivate([link])) throw new Error(privateNotesRefusal());
  const path = htmlMode === "readable" ? "/files/get_readable_file" : "/files/get_raw_html";
  const data = { url, updateCache: false };
  const { html, error } = await callServerApi(path, { method: "POST", data, schema: readableReply });
  if (!html || error) throw new Error(translate("Failed to load readable HTML"));
  return html;
}
