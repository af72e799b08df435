/*
 * Brings the chosen notes of an opened Anki package into a knowledge base, batch by batch. A
 * generator reads notes, prepares their fields as pages with markers, saves the media that these
 * name, and only then reads the pages into lines, because a marker is replaced by the address of
 * its saved file. The document builder gathers the results, and each yielded batch goes to the
 * importer. The counters grow while the generator runs, so they are complete only when the import
 * has ended.
 */
import type { RichText, RichTextItem } from "#client/records/rich_text.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import { countChosen } from "../dialog/package_choice.ts";
import { importDocuments, notesBySource, placesDuringImport } from "../writing/import_documents.ts";
import { type ImportBatch, LARGE_IMPORT } from "../writing/import_writer.ts";
import { AnkiMedia } from "./anki_media.ts";
import type { AnkiPackage } from "./anki_package.ts";
import { type CoverDrawing, coverDrawingOf, coversInDrawing, picturesWithCovers } from "./covered_pictures.ts";
import { linesOfField } from "./field_lines.ts";
import { type FieldMedia, prepareField, readMarkers, withRaisedReadings } from "./field_text.ts";
import { formulaSignsIn, readingsIn } from "./note_types.ts";
import { ANKI_SOURCE, PackageDocuments } from "./package_documents.ts";
import type { AnkiCard, AnkiNote } from "./records.ts";

export interface AnkiChoice {
  deckIds: ReadonlySet<string>;
  /** The empty name stands for notes without tags. */
  tags: ReadonlySet<string>;
  /**
   * This switch and the next are not read here: they go to the document builder with the rest of
   * the choice.
   */
  keepsDeckOptions: boolean;
  isHistoryErased: boolean;
}

export interface AnkiImportResult {
  addedNotes: number;
  /** An earlier import has brought them, perhaps from another package. */
  knownNotes: number;
  /**
   * Comes from the importer, while the counts of notes are made during reading.
   */
  addedCards: number;
  /** Cards of further templates, and those without an answer: no line of ours can ask them. */
  cardsLeftOut: number;
  /** Files that the package names but doesn't have. */
  missingMedia: string[];
  firstDeckDocumentId?: string;
  /** All windows load anew. */
  isLarge: boolean;
}

/**
 * Also bounds what is in memory: the batch being worked on and the next one, which is already
 * being read.
 */
const NOTES_IN_A_BATCH = 500;
/** A note, its deck and often a further field. */
const DOCUMENTS_OF_A_NOTE = 2;

/** Whether so many cards of it bring so much that all windows load anew afterwards. */
export const isLargePackage = ({ noteCount }: Pick<AnkiPackage["summary"], "noteCount">, cardCount: number): boolean =>
  Math.min(noteCount, cardCount) * DOCUMENTS_OF_A_NOTE > LARGE_IMPORT;

/** Brings the chosen notes into the knowledge base, all or none. Those that an earlier import has brought stay as they are. */
export async function importAnkiPackage(
  opened: AnkiPackage,
  choice: AnkiChoice,
  knowledgeBaseId: string,
  { signal, onProgress }: { signal?: AbortSignal; onProgress?(cards: number): void } = {},
): Promise<AnkiImportResult> {
  const { summary } = opened;
  const media = new AnkiMedia(knowledgeBaseId, opened.readMedia);
  const known = new Map(await notesBySource(knowledgeBaseId, ANKI_SOURCE));
  const documents = new PackageDocuments({ ...choice, knowledgeBaseId, summary, known, places: placesDuringImport });
  // Worked out once for each note type. The answers go by the position of a field, so the order of
  // fields must stay the same down to prepareField.
  const readingsByType = new Map(summary.noteTypes.map((type) => [type.id, readingsIn(type)]));
  const signsByType = new Map(summary.noteTypes.map((type) => [type.id, formulaSignsIn(type)]));
  const { cards: cardCount } = countChosen(summary.groups, choice.deckIds, choice.tags);
  // Needed before the first batch is written. 300 notes with 1000 chosen cards count as min(300,
  // 1000) * 2 = 600 documents.
  const isLarge = isLargePackage(summary, cardCount);
  let addedNotes = 0;
  let knownNotes = 0;
  let cardsRead = 0;

  async function* read(): AsyncGenerator<ImportBatch> {
    const slices = new TimeSlices();
    // Reads one batch ahead, so that the next is fetched while this one is prepared. The first
    // empty batch ends the loop.
    for (let reading = opened.readNotes(0, NOTES_IN_A_BATCH); ; ) {
      const notes = await reading;
      if (notes.length === 0) break;
      // Goes on from the last id of this batch, which relies on the notes coming in rising order
      // of their ids.
      reading = opened.readNotes(notes.at(-1)!.id, NOTES_IN_A_BATCH);
      // It fails in the next round, not before.
      reading.catch(() => {});
      const chosen = notes.map((note) => ({ note, cards: chosenCards(note, choice) }));
      const wanted = chosen.filter(({ cards }) => cards.length > 0);
      const prepared = [];
      for (const { note, cards } of wanted) {
        // Fields of a known note are neither prepared nor searched for media; only its cards are
        // handed on.
        if (documents.isKnown(note)) documents.addKnownNote(note, cards);
        else {
          const covers = coverDrawingOf(note.fieldValues);
          const [first = "", ...rest] = note.fieldValues;
          const readings = readingsByType.get(note.noteTypeId);
          // For covers laid over pictures, their question takes the place of the first field, and
          // the other fields keep their positions.
          const values = [covers?.overPictures?.question ?? first, ...rest].map((field, i) =>
            readings?.has(i) ? withRaisedReadings(field) : field,
          );
          const signs = signsByType.get(note.noteTypeId);
          // A field that only describes covers is emptied, not removed: otherwise the later ones
          // would get the signs of their neighbours.
          const fields = values.map((field, i) => prepareField(covers?.fields.includes(i) ? "" : field, signs?.get(i)));
          prepared.push({ note, cards, fields, covers });
        }
        await slices.pause();
      }
      // One save for the whole batch, before any field is read: readField looks files up without
      // waiting and would take an unsaved one for missing.
      await media.save(
        prepared.flatMap(({ fields }) => fields.flatMap((field) => field.media.map(({ name }) => name))),
      );
      for (const { note, cards, fields, covers } of prepared) {
        const lines = fields.map((field) => readField(field.html, field.media, media));
        await documents.addNote(note, cards, covers ? await withCovers(lines, covers, media) : lines);
        await slices.pause();
      }
      addedNotes += prepared.length;
      // With 420 wanted notes of which 400 were prepared, 20 were known.
      knownNotes += wanted.length - prepared.length;
      // Includes the cards of known notes, so progress moves on even when a package is imported
      // again.
      cardsRead += wanted.reduce((sum, { cards }) => sum + cards.length, 0);
      yield documents.takeBatch();
    }
    // Comes after the last note, in a batch of its own.
    await documents.addTables();
    yield documents.takeBatch();
  }

  try {
    const { addedCards } = await importDocuments(read(), {
      knowledgeBaseId,
      isLarge,
      signal,
      onProgress: () => onProgress?.(cardsRead),
    });
    // Read only now, since the builder fills them while the generator runs.
    const { cardsLeftOut, firstDeckDocumentId } = documents;
    const result = { addedNotes, knownNotes, addedCards, cardsLeftOut, firstDeckDocumentId, isLarge };
    return { ...result, missingMedia: media.missingNames };
  } catch (error) {
    // Media are saved ahead of the notes that use them, so a failed or cancelled import has to
    // take them back itself.
    await media.removeAll(error);
    throw error;
  }
}

async function withCovers(lines: RichText[][], covers: CoverDrawing, media: AnkiMedia): Promise<RichText[][]> {
  if (covers.overPictures) {
    // The covers are keyed by file name, but the lines that were read know only addresses, so the
    // keys are exchanged.
    const blocks = new Map([...covers.overPictures.blocks].map(([name, each]) => [media.fileOf(name)?.url, each]));
    return picturesWithCovers(lines, (address) => blocks.get(address));
  }
  // Here one drawing holds for all pictures of the note. Without a name or a readable drawing
  // there are no blocks.
  const drawing = covers.name && (await media.textOf(covers.name));
  const blocks = drawing ? coversInDrawing(drawing) : undefined;
  return picturesWithCovers(lines, () => blocks);
}

/** A note comes along when its deck and all of its tags are chosen. */
function chosenCards({ tags, cards }: AnkiNote, choice: AnkiChoice): AnkiCard[] {
  // "every" is true for an empty list, so notes without tags are asked for separately. With the
  // tags "a" and "b" and only "a" chosen, a note stays out.
  const isTagChosen = tags.length > 0 ? tags.every((tag) => choice.tags.has(tag)) : choice.tags.has("");
  return isTagChosen ? cards.filter(({ deckId }) => choice.deckIds.has(deckId)) : [];
}

function readField(html: string, names: readonly FieldMedia[], media: AnkiMedia): RichText[] {
  const fileOf = (index: number): RichTextItem => {
    // The index in a marker is a position in the media list of the same field; the list of another
    // field would give wrong files.
    const { kind, name } = names[index]!;
    const file = media.fileOf(name);
    // The name stays among the words where a file is missing.
    if (!file) return name;
    return kind === "sound"
      ? { i: RichTextElementKind.AUDIO, url: file.url }
      : { i: RichTextElementKind.IMAGE, ...file, percent: 50 };
  };
  // A cloze may begin in one line and end in another: the markers are read over all of them.
  const lines = linesOfField(html);
  const text = readMarkers(
    lines.flatMap((line, i) => (i === 0 ? line : [LINE_BREAK, ...line])),
    fileOf,
  );
  return linesAt(text);
}

/**
 * Differs from the characters that readMarkers looks for, so it passes through as ordinary text.
 */
const LINE_BREAK = "\uFDD5";

function linesAt(text: RichText): RichText[] {
  const lines: RichTextItem[][] = [[]];
  for (const item of text) {
    // Within a cloze, readMarkers wraps the break into an element of its own, so both forms count.
    // "{{c1::a" in one line and "b}}" in the next give two lines, each with the cloze c1.
    const isBreak = item === LINE_BREAK || (typeof item === "object" && "text" in item && item.text === LINE_BREAK);
    if (isBreak) lines.push([]);
    else lines.at(-1)!.push(item);
  }
  return lines.filter((line) => line.length > 0);
}
