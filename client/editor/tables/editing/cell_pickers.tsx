/*
 * Opens what a table cell's value is chosen with, and writes the choice into the cells. The kind
 * of the first cell's column picks the way: options and days get a view mounted beside the anchor,
 * while any note, an image or a sound is asked for in a question of its own. Writes go through
 * `cells.write` within `cells.change`, which gives each step its name. The views beside an anchor
 * are remembered by it, so that a second opening finds the first.
 */
import type { ComponentType, ReactElement } from "react";
import { flushSync } from "react-dom";
import { keepImageFiles } from "#client/editor/images/image_files.ts";
import { askForImages } from "#client/editor/images/image_question.tsx";
import { mountView } from "#client/editor/line/view/react_drawing.tsx";
import { dayOfDailyDocument, getOrCreateDailyDocument } from "#client/model/daily/daily_documents.ts";
import { createRichTextWithSingleReference, isRichTextAudioItem } from "#client/model/rich_text/elements.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { getZibIdsFromRichText } from "#client/model/rich_text/zib_references.ts";
import { parseDayText } from "#client/model/todos/calendar_days.ts";
import { type ColumnKind, columnKindOf } from "#client/records/column_kinds.ts";
import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { SelectSourceType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { DayPopup } from "#client/ui/pickers/day_popup.tsx";
import { type CellPlace, isSamePlace } from "../cell_places.ts";
import { soundQuestion } from "../needs.ts";
import { chooseNote } from "../note_question.ts";
import type { ChosenCells } from "./chosen_cells.ts";
import { OptionPicker } from "./option_picker.tsx";

/**
 * For cells whose values are chosen: options, a day, an image. Several cells of a column get the same one. `typed`: what the
 * user has begun with.
 */
export function openPicker(cells: ChosenCells, places: readonly CellPlace[], anchor: HTMLElement, typed = ""): void {
  // The first place decides for all of them, so the list must not be empty and its cells must
  // share a column. For kinds without a picker nothing happens.
  pickers[columnKindOf(cells.typeOf(places[0]!)).content]?.(cells, places, anchor, typed);
}

type OpenPicker = (cells: ChosenCells, places: readonly CellPlace[], anchor: HTMLElement, typed: string) => void;

interface OpenedPicker {
  place: CellPlace;
  /** It got the keys. */
  focused: HTMLElement;
  close(): void;
}
/** By what they stand beside: a press on that closes none. */
const opened = new WeakMap<HTMLElement, OpenedPicker>();

const openBeside =
  (Picker: ComponentType<PickerProps>): OpenPicker =>
  (cells, places, anchor, typed) => {
    const before = opened.get(anchor);
    // Only the same cell, opened without typed text, gets its old picker back, and only while the
    // element that had the focus is still in the page. Otherwise the old one is closed and a new
    // one mounted.
    const isAgain = !typed && before?.focused.isConnected && isSamePlace(before.place, places[0]);
    // A double click means one. Of two on each other, the lower one would bring the old value back.
    if (isAgain) return before.focused.focus();
    before?.close();
    const { show, remove } = mountView();
    const close = () => {
      // Forgotten first, so that an opening from here on finds no closed picker.
      opened.delete(anchor);
      // The next key may wait already, and is for the table.
      flushSync(() => show(null));
      remove();
      cells.left?.(places[0]!);
    };
    // Drawn at once, because the next line reads which element the picker has focused. With a
    // later drawing that would still be the element focused before.
    flushSync(() => show(<Picker {...{ cells, places, anchor, typed }} onClose={close} />));
    opened.set(anchor, { place: places[0]!, focused: document.activeElement as HTMLElement, close });
  };

const pickers: Readonly<Record<ColumnKind["content"], OpenPicker | undefined>> = {
  picture: (cells, places, anchor) => void chooseImage(cells, places, anchor),
  sound: (cells, places) => void chooseSound(cells, places),
  day: openBeside(DayPicker),
  options(cells, places, anchor, typed) {
    // The column is looked up like a note, and its own field tells where its options come from.
    const source = cells.find(places[0]!.columnId)?.[ZibFieldKeys.SELECT_SOURCE_TYPE];
    if (source === SelectSourceType.AnyZib) chooseAnyNote(cells, places, anchor, typed);
    else openBeside(OptionPicker)(cells, places, anchor, typed);
  },
  // These are typed, ticked or computed.
  text: undefined,
  number: undefined,
  box: undefined,
  time: undefined,
};

/** For columns whose values may be any notes. */
const chooseAnyNote: OpenPicker = (cells, places, anchor, typed) =>
  void chooseNote(anchor.getBoundingClientRect(), {
    typed,
    onTab: cells.goOn && ((direction) => cells.goOn!(places[0]!, direction)),
    async use(note) {
      const text = createRichTextWithSingleReference(note);
      const isMulti = columnKindOf(cells.typeOf(places[0]!)).hasSeveral;
      // Where several values are allowed, the note goes behind those of each cell: A becomes A, B.
      // Elsewhere it replaces them: A becomes B.
      await cells.change("chooseNote", () =>
        cells.write(places.map((place) => ({ ...place, text: isMulti ? [...cells.textOf(place), ...text] : text }))),
      );
    },
  });

async function chooseImage(cells: ChosenCells, places: readonly CellPlace[], anchor: HTMLElement): Promise<void> {
  const chosen = await askForImages(anchor.getBoundingClientRect());
  if (!chosen) return;
  // The files are kept once, before the loop, and each cell then gets the same images.
  const images = "files" in chosen ? await keepImageFiles(chosen.files) : [chosen.image];
  // One after the other, each cell as a change of its own.
  for (const place of places) await addImages(cells, place, images);
}

async function chooseSound(cells: ChosenCells, places: readonly CellPlace[]): Promise<void> {
  const { columnId, rowId } = places[0]!;
  const row = cells.find(rowId);
  if (!row) return;
  // The slot is made only when the question asks for the line, so that giving up before leaves the
  // row as it was. It belongs to the first cell, even if several get the sound.
  const lineToRecordIn = async () =>
    (await cells.change("chooseSound", () => row.getOrCreateSlotChildAsync(columnId)))?._id;
  // A new sound takes the place of the old ones, while the other contents stay: text and sound 1
  // become text and sound 2. Images, in contrast, are added to those already there.
  const besidesSounds = (place: CellPlace) => cells.textOf(place).filter((item) => !isRichTextAudioItem(item));
  const write = (url: string) =>
    cells.change("addSound", () =>
      cells.write(
        places.map((place) => ({ ...place, text: [...besidesSounds(place), { i: RichTextElementKind.AUDIO, url }] })),
      ),
    );
  await soundQuestion().ask({ lineToRecordIn, knowledgeBaseId: row.owner, onSound: write });
}

/** Behind what stands in the cell. */
export async function addImageFiles(cells: ChosenCells, place: CellPlace, files: readonly File[]): Promise<void> {
  await addImages(cells, place, await keepImageFiles(files));
}

async function addImages(cells: ChosenCells, place: CellPlace, images: RichText): Promise<void> {
  // Without images no change is begun.
  if (images.length === 0) return;
  await cells.change("addImages", () => cells.write([{ ...place, text: [...cells.textOf(place), ...images] }]));
  cells.keepImages(place, images);
}

export interface PickerProps {
  cells: ChosenCells;
  /** In one column. */
  places: readonly CellPlace[];
  anchor: HTMLElement;
  typed: string;
  onClose(): void;
}

function DayPicker({ cells, places, anchor, typed, onClose }: PickerProps): ReactElement {
  // The first reference in the first cell counts. If it yields no day, the popup gets the cell's
  // text as words instead.
  const [documentId] = getZibIdsFromRichText(cells.textOf(places[0]!));
  const document = cells.find(documentId);
  const chosen = document && parseDayText(dayOfDailyDocument(document));
  const write = async (makeText: () => Promise<RichText | undefined>) => {
    // Closed before the change is awaited, so the keys are back with the table while the daily
    // document is still being fetched or made.
    onClose();
    await cells.change("setDate", async () => {
      const text = await makeText();
      // Undefined, as when there is no daily document, leaves the cells alone. An empty list is
      // written, and so clears them.
      if (text) await cells.write(places.map((place) => ({ ...place, text })));
    });
  };
  const pageOf = async (day: Date) => {
    // The page is made in the knowledge base of the column, which therefore has to be found.
    const document = await getOrCreateDailyDocument(day, cells.find(places[0]!.columnId)!.owner);
    return document && createRichTextWithSingleReference(document);
  };
  return (
    <DayPopup
      {...{ anchor, typed, onClose }}
      value={chosen}
      words={chosen ? undefined : RichTextStore.toString(cells.textOf(places[0]!))}
      onChange={(day) => void write(() => pageOf(day))}
      onWords={(words) => void write(async () => (words ? [words] : []))}
      onTab={cells.goOn && ((direction) => cells.goOn!(places[0]!, direction))}
      onEnter={() => cells.goDown?.(places[0]!)}
    />
  );
}
