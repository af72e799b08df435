/*
 * Turns the files and web addresses behind a document, and behind its sources, into rich text
 * links. `sourceLinksOf` and `linksToFiles` serve exports that can keep stored files beside the
 * text, while `sourceTitlesOf` links to the web alone. They all collect addresses through
 * `addressesOf`, which asks every finder in `addressesByKind`.
 */
import { fileNameOf } from "#client/model/files/file_names.ts";
import { LOCAL_FILE_PLACEHOLDER, nameOfStoredFile } from "#client/model/files/stored_files.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { type RichText, RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import type { SourceKind } from "#client/records/source_kinds.ts";
import type { FormatOptions } from "./tree_formatters.ts";

const { AudioRecording, Link, UploadedFile, Video } = BuiltInPowerupCode;

/** A PDF, a recording or a page of the web is a document without lines, and others name it as their source. Each is a link. */
export async function sourceLinksOf(document: ZibObject, options: FormatOptions): Promise<RichText[]> {
  // What the document itself is comes first, then its sources in their order.
  const links = await linksToFiles(document, options);
  for (const source of await document.getSourcesAsync()) {
    // A source with an address in this export gets one link there. Otherwise its own files and web
    // addresses are linked directly, which can be several links or none.
    const address = options.addressOfZib?.(source._id);
    if (address) links.push(linkTo(address, await titleOf(source)));
    else links.push(...(await linksToFiles(source, options)));
  }
  return links;
}

/** For a file that is sent alone: links lead only into the web. */
export async function sourceTitlesOf(document: ZibObject): Promise<RichText[]> {
  const titles = (await document.getSourcesAsync()).map(async (source): Promise<RichText> => {
    const title = await titleOf(source);
    // The first address outside the stored files wins. Without one, the title stands as plain
    // text.
    const address = addressesOf(source).find((each) => !nameOfStoredFile(each));
    return address ? linkTo(address, title || address) : [title];
  });
  return Promise.all(titles);
}

/** To what the document itself is. */
export async function linksToFiles(zib: ZibObject, { keepFile }: FormatOptions): Promise<RichText[]> {
  const title = await titleOf(zib);
  const links: RichText[] = [];
  for (const address of addressesOf(zib)) {
    const stored = nameOfStoredFile(address);
    if (!stored) links.push(linkTo(address, title || address));
    else {
      // The ending comes from the stored file, the rest from the title: "Cell" and a stored
      // "x1.pdf" give "Cell.pdf".
      const name = `${fileNameOf(title)}.${stored.split(".").at(-1)}`;
      // Without `keepFile`, or when it answers nothing, the file gets no link, as its stored
      // address would lead nowhere outside.
      const kept = await keepFile?.(address, name);
      if (kept) links.push(linkTo(kept, name));
    }
  }
  return links;
}

/**
 * The finders don't check the kind: each one runs on every note, and what a note lacks is filtered
 * out in `addressesOf`. The `Record` type demands an entry for each kind of source, even if it is
 * an empty one.
 */
const addressesByKind: Readonly<Record<SourceKind, (zib: ZibObject) => readonly (string | undefined)[]>> = {
  pdf: (zib) => [zib.getPowerupProperty(UploadedFile, PowerupSlotCodes.UploadedFile.URL)],
  video: (zib) => [zib.getPowerupProperty(Video, PowerupSlotCodes.Video.URL)],
  link: (zib) => [zib.getPowerupProperty(Link, PowerupSlotCodes.Link.URL)],
  recording: (zib) =>
    namesIn(zib.getPowerupProperty(AudioRecording, PowerupSlotCodes.AudioRecording.AudioFileNames)).map(
      (name) => LOCAL_FILE_PLACEHOLDER + name,
    ),
  // They lead nowhere outside.
  sharedArticle: () => [],
  sharedOutline: () => [],
};

const addressesOf = (zib: ZibObject): string[] =>
  Object.values(addressesByKind).flatMap((find) => find(zib).filter((address) => !!address) as string[]);

/**
 * Text that can't be parsed and JSON that is no list give no names. Entries other than strings are
 * dropped: `["a.mp3", 5]` gives "a.mp3".
 */
function namesIn(list = ""): string[] {
  try {
    const names: unknown = JSON.parse(list);
    return Array.isArray(names) ? names.filter((name) => typeof name === "string") : [];
  } catch {
    return [];
  }
}

/**
 * Pictures in a title are left out, since the result serves as link text and file name.
 */
const titleOf = (zib: ZibObject) =>
  RichTextStore.toStringAsync(zib.key, { knowledgeBaseId: zib.owner, excludeImages: true });

const linkTo = (address: string, text: string): RichText => [
  { i: RichTextElementKind.TEXT, text, [RichTextMark.INLINE_LINK_URL]: address },
];
