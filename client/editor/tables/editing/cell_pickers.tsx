import { type KeyboardEvent, type ReactElement, useMemo, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { imageElement } from "#client/editor/images/image_element.ts";
import { keepImageFiles } from "#client/editor/images/image_files.ts";
import { askForImages } from "#client/editor/images/image_question.tsx";
import { getOrCreateDailyDocument } from "#client/model/daily/daily_documents.ts";
import { createRichTextWithSingleReference } from "#client/model/rich_text/elements.ts";
import { getZibIdsFromRichText } from "#client/model/rich_text/rich_text_store.ts";
import { writeCells } from "#client/model/tables/table_edits.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { FieldType } from "#client/records/stored_codes.ts";
import { translate } from "#client/runtime/translate.ts";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { DatePicker } from "#client/ui/pickers/date_picker.tsx";
import { Popup } from "#client/ui/popups/popup.tsx";
import { moveActiveIndex, type Suggestion, SuggestionList } from "#client/ui/popups/suggestion_list.tsx";
import { type CellPlace, isSamePlace } from "../cell_places.ts";
import type { TableBlock } from "../table_block.ts";

/** For cells whose values are chosen: options, a day, an image. `typed`: what the user has begun with. */
export function openPicker(block: TableBlock, place: CellPlace, anchor: HTMLElement, typed: string): void {
  const type = block.notes.typeOf(place);
  if (type === FieldType.IMAGE) {
    void chooseImage(block, place, anchor);
    return;
  }
  const root = createRoot(document.createElement("div"));
  const close = () => {
    // React may be drawing this very moment.
    queueMicrotask(() => root.unmount());
    // A press elsewhere has led the user there.
    if (isSamePlace(block.focus?.place, place)) block.select(place);
  };
  const props = { block, place, anchor, typed, onClose: close };
  flushSync(() => root.render(type === FieldType.DATE ? <DayPicker {...props} /> : <OptionPicker {...props} />));
}

async function chooseImage(block: TableBlock, place: CellPlace, anchor: HTMLElement): Promise<void> {
  const chosen = await askForImages(anchor.getBoundingClientRect());
  if (!chosen) return;
  if ("files" in chosen) await addImageFiles(block, place, chosen.files);
  else await addImages(block, place, [imageElement(chosen.url, "")]);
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

interface PickerProps {
  block: TableBlock;
  place: CellPlace;
  anchor: HTMLElement;
  typed: string;
  onClose(): void;
}

function DayPicker({ block, place, anchor, onClose }: PickerProps): ReactElement {
  const choose = async (day: Date) => {
    onClose();
    await block.edits.write("setDate", async (table) => {
      const document = await getOrCreateDailyDocument(day, table.owner);
      if (document) await writeCells(table, [{ ...place, text: createRichTextWithSingleReference(document) }]);
    });
  };
  return (
    <Popup anchor={anchor} onClose={onClose} aria-label={translate("Date")}>
      <div className="p-2">
        <DatePicker onChange={(day) => void choose(day)} />
      </div>
    </Popup>
  );
}

const NEW = "new";

/** The options of the column, of which typed words leave those that fit. The last entry makes a new one. */
function OptionPicker({ block, place, anchor, typed, onClose }: PickerProps): ReactElement {
  const { notes } = block;
  const column = notes.find(place.columnId)!;
  const isMulti = notes.typeOf(place) === FieldType.MULTI_SELECT;
  const [query, setQuery] = useState(typed);
  const [active, setActive] = useState(0);
  const [chosen, setChosen] = useState(() => getZibIdsFromRichText(notes.textOf(place)));
  const suggestions = useMemo(() => {
    const wanted = query.trim().toLocaleLowerCase();
    const options = column.childrenZibLazy().filter((option) => !option.isPortal() && option.getKeyAsString() !== "");
    const found: Suggestion[] = options
      .filter((option) => option.getKeyAsString().toLocaleLowerCase().includes(wanted))
      .map((option) => ({
        id: option._id,
        isSelected: chosen.includes(option._id),
        label: (
          <span className="outline-table-option" data-highlight={option.getHighlightColor() ?? "Gray"}>
            {option.getKeyAsString()}
          </span>
        ),
      }));
    const isNew = wanted !== "" && !options.some((option) => option.getKeyAsString().toLocaleLowerCase() === wanted);
    if (isNew) found.push({ id: NEW, label: translate("Create “{{name}}”", { name: query.trim() }) });
    return found;
  }, [query, chosen, column]);

  const write = (text: (before: RichText) => Promise<RichText>) =>
    block.edits.write("chooseOption", async (table) => {
      const next = await text(notes.textOf(place));
      await writeCells(table, [{ ...place, text: next }]);
      return getZibIdsFromRichText(next);
    });
  const choose = async (index: number) => {
    const id = suggestions[index]?.id;
    const name = query.trim();
    if (!isMulti) onClose();
    if (id === undefined) return;
    setQuery("");
    setActive(0);
    const ids = await write(async (before) => {
      const option =
        id === NEW
          ? await column.getOrCreatePropertyOptionWithText([name])
          : createRichTextWithSingleReference({ _id: id });
      if (!isMulti) return option;
      const had = getZibIdsFromRichText(before);
      return had.includes(id)
        ? before.filter((_, i) => getZibIdsFromRichText([before[i]!])[0] !== id)
        : [...before, ...option];
    });
    if (ids && isMulti) setChosen(ids);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    const next = moveActiveIndex(event.key, active, suggestions.length);
    if (next !== undefined) setActive(next);
    else if (event.key === "Enter") void choose(active);
    else if (event.key === "Tab") onClose();
    else if (event.key === "Backspace" && query === "" && chosen.length > 0) {
      const rest = isMulti ? chosen.slice(0, -1) : [];
      setChosen(rest);
      void write(async () => rest.flatMap((_id) => createRichTextWithSingleReference({ _id })));
    } else return;
    event.preventDefault();
  };
  return (
    <Popup anchor={anchor} onClose={onClose} aria-label={translate("Options")} className="max-h-[350px]">
      <div className="w-60">
        <div className="p-1.5">
          <TextField
            autoFocus
            aria-label={translate("Options")}
            placeholder={translate("Find or create an option")}
            value={query}
            onChange={(text) => {
              setQuery(text);
              setActive(0);
            }}
            onKeyDown={onKeyDown}
          />
        </div>
        <SuggestionList
          suggestions={suggestions}
          activeIndex={active}
          onActivate={setActive}
          onChoose={(index) => void choose(index)}
        />
      </div>
    </Popup>
  );
}
