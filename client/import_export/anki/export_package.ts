/*
 * Turns chosen cards into an Anki package: live cards are fetched, put in document order, rendered
 * one by one and given to a writer, whose finished database goes into the archive. While the faces
 * are rendered, one map gathers the names and addresses of the files they use. The files are added
 * only after the last card, followed by the list that ties their numbers to their names. The
 * archive is asked for first and disposed of at the end, also when a step fails.
 */
import engineAddress from "@journeyapps/wa-sqlite/dist/wa-sqlite.wasm?url";
import type { Card } from "#client/cards/card/card_object.ts";
import { allCardsOf } from "#client/cards/card_set/ensure_cards.ts";
import { isFileWithinReach, LOCAL_FILE_PLACEHOLDER } from "#client/model/files/stored_files.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { CARD_COLLECTION_NAME } from "#client/records/card_fields.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import { getOrCreateDatabaseForOwner } from "#client/storage/documents/database.ts";
import { waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";
import { ArchiveFile } from "../export/archive_file.ts";
import { getExportFileBaseName, nameOfKnowledgeBase } from "../export/export_names.ts";
import { imagesAsSeen } from "../export/seen_pictures.ts";
import { getAnkiCardFaces, partOfNote } from "./card_faces.ts";
import { AnkiPackageWriter } from "./package_writer.ts";

interface ExportOptions {
  knowledgeBaseId: string;
  document?: ZibObject;
  setProgress?(done: number): void;
}

type CardToExport = Pick<Card, "_id" | "zibId" | "cardType" | "noLongerNeeded">;

/** Saves the cards, of all notes or of one document, as a package with their pictures. Answers the folder, or nothing when nobody wants it. */
export async function exportAnkiPackage({
  knowledgeBaseId,
  document,
  setProgress,
}: ExportOptions): Promise<string | undefined> {
  const name = getExportFileBaseName("anki", nameOfKnowledgeBase(knowledgeBaseId));
  const archive = await ArchiveFile.ask(`${name}.apkg`, knowledgeBaseId);
  if (!archive) return undefined;
  try {
    // Comes before any card or note is read, so that the package has the latest changes in it.
    await waitUntilChangesAreStored("Export");
    const all = document ? await cardsBelow(document) : await allCards(knowledgeBaseId);
    // Those are kept for their history only: their notes ask them no more.
    const cards = await inOrder(
      all.filter(({ noLongerNeeded }) => !noLongerNeeded),
      knowledgeBaseId,
    );
    const writer = await AnkiPackageWriter.open(name, { locateFile: () => engineAddress });
    // From file name to local address. A picture that stands on ten cards is one entry and is
    // packed once.
    const media = new Map<string, string>();
    const asSeen = imagesAsSeen(archive, knowledgeBaseId);
    const slices = new TimeSlices();
    for (const [index, { _id, zibId, cardType }] of cards.entries()) {
      // Loaded one at a time, and a card whose note isn't found is passed over like one that is
      // switched off.
      const zib = await getZibCollection(knowledgeBaseId).findOneAsync(zibId);
      // Somebody has switched it off.
      if (!zib?.isCardTypeEnabledAndZibEnabled(cardType)) continue;
      const { front, back } = await getAnkiCardFaces(cardType, zib, asSeen);
      const tags = await tagsOf(zib);
      const part = await partOfNote(cardType, zib, asSeen);
      if (part?.text) part.text = withMedia(part.text, media);
      await writer.add({ guid: _id, front: withMedia(front, media), back: withMedia(back, media), tags, part });
      // The cards fill nine tenths of the bar, saving the rest. With 200 cards, the hundredth
      // (index 99) reports 0.9 * 99 / 200 = 0.4455.
      if (index % 100 === 99) setProgress?.((0.9 * index) / cards.length);
      await slices.pause();
    }
    await archive.addBytes("collection.anki2", await writer.finish());
    const members: Record<string, string> = {};
    for (const [fileName, address] of media) {
      // A file out of reach takes no number, so the numbers have no gaps: of three files with the
      // second out of reach, the others become "0" and "1".
      if (!(await isFileWithinReach(address, knowledgeBaseId))) continue;
      const member = String(Object.keys(members).length);
      members[member] = fileName;
      archive.addFile(member, address);
    }
    // Anki finds a file's real name only through this list: members are called by number, while
    // the cards name "abc.png".
    archive.addText("media", JSON.stringify(members));
    await archive.save();
    setProgress?.(1);
    return archive.folder;
  } finally {
    await archive.dispose();
  }
}

/** New ones are asked as they come: document after document, from top to bottom. */
async function inOrder(cards: readonly CardToExport[], knowledgeBaseId: string): Promise<CardToExport[]> {
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  const zibIds = await graph.getZibIdsInDocumentOrder(cards.map(({ zibId }) => zibId));
  const places = new Map(zibIds.map((id, place) => [id, place]));
  // A note that the graph doesn't place goes behind all others. The sort is stable, so several
  // cards of one note keep their order among themselves.
  const placeOf = ({ zibId }: CardToExport) => places.get(zibId) ?? zibIds.length;
  return cards.toSorted((one, other) => placeOf(one) - placeOf(other));
}

async function allCards(knowledgeBaseId: string): Promise<CardToExport[]> {
  const store = await getOrCreateDatabaseForOwner(knowledgeBaseId).getClientDatabaseStore(CARD_COLLECTION_NAME);
  return (await store.fetchAll()) as unknown as CardToExport[];
}

/** What its portals show is practised with it. */
async function cardsBelow(document: ZibObject): Promise<CardToExport[]> {
  const shown = await document.allDescendantsAndZibInDescendantPortalsAsync();
  // Keyed by id: a note that is both a descendant and shown in a portal gives its cards once.
  const zibs = new Map([document, ...shown].map((zib) => [zib._id, zib]));
  return (await Promise.all([...zibs.values()].map(allCardsOf))).flat();
}

/** Also the documents that show the note elsewhere. Anki's tags have no blanks. */
async function tagsOf(zib: ZibObject): Promise<string[]> {
  const around = (await zib.getAncestorsAsync()).slice(0, -1).filter((ancestor) => ancestor.isTaggedAsDocument());
  const named = [...(await zib.typeParentZibAsync()), ...around, ...(await zib.documentsInAsync(true))];
  const names = await Promise.all(
    named.map(({ key, owner }) => RichTextStore.toStringAsync(key, { knowledgeBaseId: owner, excludeImages: true })),
  );
  // Blanks are replaced before the set is made, so names that differ only in their blanks become
  // one tag: "Linear  Algebra" and "Linear Algebra" both give "Linear-Algebra".
  return [...new Set(names.map((name) => name.trim().replace(/\s+/g, "-")).filter((name) => name !== ""))];
}

const sounds = new RegExp(`<audio[^>]*src="${LOCAL_FILE_PLACEHOLDER}([\\w-]+\\.\\w+)"[^>]*></audio>`, "g");
const files = new RegExp(`${LOCAL_FILE_PLACEHOLDER}([\\w-]+\\.\\w+)`, "g");

/** A package names its files without a folder. Addresses in the web stay as they are. */
function withMedia(html: string, media: Map<string, string>): string {
  // The whole match is the address, its group the bare name.
  for (const [address, name] of html.matchAll(files)) media.set(name!, address);
  // Sounds go first: their pattern needs the placeholder, which the second replacement takes away.
  return html.replace(sounds, "[sound:$1]").replace(files, "$1");
}
