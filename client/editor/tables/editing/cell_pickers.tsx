import type { ReactElement } from "react";
import { flushSync } from "react-dom";
import { keepImageFiles } from "#client/editor/images/image_files.ts";
import { askForImages } from "#client/editor/images/image_question.tsx";
import { mountView } from "#client/editor/line/view/react_drawing.tsx";
import { dayOfDailyDocument, getOrCreateDailyDocument } from "#client/model/daily/daily_documents.ts";
import { createRichTextWithSingleReference } from "#client/model/rich_text/elements.ts";
import { getZibIdsFromRichText } from "#client/model/rich_text/zib_references.ts";
import { writeCells } from "#client/model/tables/row_writing.ts";
import { parseDayText } from "#client/model/todos/calendar_days.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { FieldType, SelectSourceType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { DatePicker } from "#client/ui/pickers/date_picker.tsx";
import { Popup } from "#client/ui/popups/popup.tsx";
import { type CellPlace, isSamePlace } from "../cell_places.ts";
import { chooseNote } from "../note_question.ts";
import type { TableBlock } from "../table_block.ts";
import { OptionPicker } from "./option_picker.tsx";

/**
 * For cells whose values are chosen: options, a day, an image. Several cells of a column get the same one. `typed`: what the
 * user has begun with.
 */
export function openPicker(block: TableBlock, places: readonly CellPlace[], anchor: HTMLElement, typed: string): void {
  const place = places[0]!;
  const type = block.notes.typeOf(place);
  if (type === FieldType.IMAGE) {
    void chooseImage(block, places, anchor);
    return;
  }
  const source = block.notes.find(place.columnId)?.[ZibFieldKeys.SELECT_SOURCE_TYPE];
  if (type !== FieldType.DATE && source === SelectSourceType.AnyZib) {
    void chooseAnyNote(block, places, anchor);
    return;
  }
  const { show, remove } = mountView();
  const close = () => {
    remove();
    // A press elsewhere has led the user there.
    if (isSamePlace(block.focus?.place, place)) block.select(place);
  };
  const props = { block, places, anchor, typed, onClose: close };
  flushSync(() => show(type === FieldType.DATE ? <DayPicker {...props} /> : <OptionPicker {...props} />));
}

/** For columns whose values may be any notes. */
async function chooseAnyNote(block: TableBlock, places: readonly CellPlace[], anchor: HTMLElement): Promise<void> {
  const note = await chooseNote(anchor.getBoundingClientRect(), translate("Find a note"));
  if (!note) return;
  const text = createRichTextWithSingleReference(note);
  const isMulti = block.notes.typeOf(places[0]!) === FieldType.MULTI_SELECT;
  await block.edits.writeTexts(
    places.map((place) => ({ ...place, text: isMulti ? [...block.notes.textOf(place), ...text] : text })),
  );
}

async function chooseImage(block: TableBlock, places: readonly CellPlace[], anchor: HTMLElement): Promise<void> {
  const chosen = await askForImages(anchor.getBoundingClientRect());
  if (!chosen) return;
  const images = "files" in chosen ? await keepImageFiles(chosen.files) : [chosen.image];
  for (const place of places) await addImages(block, place, images);
}

/** Behind what stands in the cell. */
export async function addImageFiles(block: TableBlock, place: CellPlace, files: readonly File[]): Promise<void> {
  await addImages(block, place, await keepImageFiles(files));
}

async function addImages(block: TableBlock, place: CellPlace, images: RichText): Promise<void> {
  if (images.length === 0) return;
  await block.edits.writeTexts([{ ...place, text: [...block.notes.textOf(place), ...images] }]);
  const cell = block.notes.cellZib(place);
  if (cell) block.outline.notes.keepImages(cell._id, { key: [], value: images });
}

export interface PickerProps {
  block: TableBlock;
  /** In one column. */
  places: readonly CellPlace[];
  anchor: HTMLElement;
  typed: string;
  onClose(): void;
}

function DayPicker({ block, places, anchor, onClose }: PickerProps): ReactElement {
  const [documentId] = getZibIdsFromRichText(block.notes.textOf(places[0]!));
  const document = block.notes.find(documentId);
  const chosen = document && parseDayText(dayOfDailyDocument(document));
  const choose = async (day: Date) => {
    onClose();
    await block.edits.write("setDate", async (table) => {
      const document = await getOrCreateDailyDocument(day, table.owner);
      const text = document && createRichTextWithSingleReference(document);
      if (text)
        await writeCells(
          table,
          places.map((place) => ({ ...place, text })),
        );
    });
  };
  return (
    <Popup anchor={anchor} onClose={onClose} aria-label={translate("Date")}>
      <div className="p-2">
        <DatePicker value={chosen} onChange={(day) => void choose(day)} />
      </div>
    </Popup>
  );
}
