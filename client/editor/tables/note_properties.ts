/*
 * Draws property values as buttons in the lines of an outline and opens or changes them on a
 * click. Scrolling and note changes both lead to `show`, which draws at once from what is in
 * memory and starts reading what is missing; each such read ends in `update`, so the values appear
 * in a later pass. `read` and `lookedFor` keep these passes from asking for the same things again,
 * and a state stored for each row lets a pass without changes leave the DOM alone. `dispose` ends
 * the listening and takes the drawn values out.
 */
import type { OutlineAddition } from "#client/editor/outline/needs.ts";
import { findZib } from "#client/editor/outline/notes/zib_notes.ts";
import type { OutlineOnScreen } from "#client/editor/outline/outlines_on_screen.ts";
import type { EditorTreeNode } from "#client/editor/outline/tree/editor_tree_node.ts";
import { showNotePreview } from "#client/editor/outline/view/note_preview.tsx";
import { placeOfProperty } from "#client/model/properties/property_places.ts";
import { richTextFromString } from "#client/model/rich_text/elements.ts";
import { getZibIdsFromRichText } from "#client/model/rich_text/rich_text_store.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { columnKindOf } from "#client/records/column_kinds.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { FieldLocation, FieldType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import type { CellPlace } from "./cell_places.ts";
import { propertiesInOutline } from "./editing/chosen_cells.ts";
import { drawCell, isTicked, isTyped, make } from "./view/cell_drawing.ts";
import "./view/table.css";
import "./note_properties.css";

/**
 * What one row currently carries, kept so that it can be compared and removed.
 */
interface ShownValues {
  element: HTMLElement;
  /** What it was drawn from. */
  state: string;
}

/**
 * Properties in outlines: options, days and ticks look and are chosen there as in tables, and those of columns that want it stand
 * beside their note.
 */
export class NoteProperties implements OutlineAddition {
  /**
   * Keyed by the row's element and not by note, since a note can stand in several lines at once. A
   * row that has left the document is dropped in `update`.
   */
  private readonly shown = new Map<HTMLElement, ShownValues>();
  /** Notes whose values are in memory, or on their way there. */
  private readonly read = new Set<string>();
  /** Options and days that values name. Some may have been deleted: each is looked for once. */
  private readonly lookedFor = new Set<string>();
  /**
   * Given by `notes.onChange`; called in `dispose`.
   */
  private readonly stopListening: () => void;

  constructor(private readonly outline: OutlineOnScreen) {
    const { notes, tree } = outline.controller;
    this.stopListening = notes.onChange(({ zibId, all, text, look, children }) => {
      if (all) {
        // With `all`, no single note is named, so each one must be read anew when it is next
        // shown.
        this.read.clear();
        this.update();
      } else if (text || look || children) {
        // A line of a list is shown two levels above.
        const parentId = notes.parentOf(zibId);
        // If a list line L lies below property P of note N, a change to L redraws L, P and N,
        // because the words of L are drawn beside N.
        const ids = [zibId, parentId, parentId && notes.parentOf(parentId)];
        const nodes = ids.flatMap((id) => (id ? tree.nodesOf(id) : []));
        for (const node of nodes) this.show(node);
      }
    });
  }

  /** In each frame of scrolling too: most lines cost one look at their note. */
  update(): void {
    // Mounted lines come first, then rows no longer in the document are forgotten, which keeps the
    // map from growing while scrolling.
    for (const node of this.outline.view.mountedNodes) this.show(node);
    for (const row of this.shown.keys()) if (!row.isConnected) this.hide(row);
  }

  dispose(): void {
    this.stopListening();
    for (const row of this.shown.keys()) this.hide(row);
  }

  /**
   * Draws either the line's own value, if the line is a property with a chosen one, or the values
   * that stand beside the note. Safe to repeat: it returns early if the row isn't drawn, the note
   * isn't found or nothing has changed.
   */
  private show(node: EditorTreeNode): void {
    const row = this.outline.view.lineOf(node)?.row;
    const zib = row && findZib(this.outline.controller, node.zibId);
    if (!row || !zib) return;
    const isChosen = chosenTypeOf(zib) !== undefined;
    const values = isChosen ? [zib] : this.valuesBeside(zib);
    // Values that were drawn earlier may have gone, for example when the last of them was deleted.
    if (values.length === 0) {
      if (this.shown.has(row)) this.hide(row);
      return;
    }
    // Not awaited: the values are drawn now with the names that are known, and again once the
    // others have arrived.
    void this.readNamed(values);
    const state = JSON.stringify(values.map((value) => this.stateOf(value)));
    // An equal state keeps the present buttons, and with them the element that an open preview or
    // picker is anchored to.
    if (this.shown.get(row)?.state === state) return;
    // The old element has to go first, or the row would show its values twice.
    this.hide(row);
    const element = make("span", "outline-property-values", ...values.map((value) => this.drawValue(value, !isChosen)));
    // A press on it is none on the line.
    for (const type of ["pointerdown", "mousedown"]) element.addEventListener(type, (event) => event.stopPropagation());
    row.classList.toggle("has-chosen-value", isChosen);
    row.querySelector(":scope > .outline-text")?.after(element);
    this.shown.set(row, { element, state });
  }

  private hide(row: HTMLElement): void {
    this.shown.get(row)?.element.remove();
    this.shown.delete(row);
    row.classList.remove("has-chosen-value");
  }

  /** Those in memory. The others come a moment later. */
  private valuesBeside(zib: ZibObject): ZibObject[] {
    // A note without tags is done here, which keeps the pass cheap for ordinary lines.
    if (zib.typeParentIds().length === 0) return [];
    if (!this.read.has(zib._id)) void this.readBeside(zib);
    return zib.childrenZibLazy().filter(standsBeside);
  }

  private async readBeside(zib: ZibObject): Promise<void> {
    // Marked before the first await, so that passes during the reading don't start it again.
    this.read.add(zib._id);
    const tags = await zib.allTypeAncestorZibAsync();
    const slots = (await Promise.all(tags.map((tag) => tag.slotsOfThisTagAsync()))).flat();
    // If no tag asks for a place beside the note, its children needn't be loaded.
    if (!slots.some((slot) => placeOfProperty(slot) === FieldLocation.RIGHT)) return;
    const values = (await zib.childrenZibAsync()).filter(standsBeside);
    // A property without a value of its own is a list, and `textBeside` reads its lines from
    // memory only. The others yield `false`, which `Promise.all` lets through.
    await Promise.all(values.map((value) => !value.value?.length && value.childrenZibAsync()));
    this.update();
  }

  private async readNamed(values: readonly ZibObject[]): Promise<void> {
    const { controller } = this.outline;
    const ids = values.flatMap(({ value }) => getZibIdsFromRichText(value));
    const missing = ids.filter((id) => !this.lookedFor.has(id) && !findZib(controller, id));
    if (missing.length === 0) return;
    // Remembered even if nothing is found: `update` leads back here, and a deleted note would
    // otherwise be asked for without end.
    for (const id of missing) this.lookedFor.add(id);
    await getZibCollection(controller.notes.knowledgeBaseId).findManyAsync(missing);
    this.update();
  }

  /**
   * Has to cover whatever `drawValue` shows. Names and colors of the named notes are included
   * because renaming an option changes the drawing but not the property's value.
   */
  private stateOf(property: ZibObject): unknown[] {
    const slot = property.getSlotThisRepresents();
    const named = getZibIdsFromRichText(property.value).map((id) => findZib(this.outline.controller, id));
    const looks = named.map((zib) => [zib?.getKeyAsString(), zib?.getHighlightColor()]);
    return [property._id, slot?.[ZibFieldKeys.FIELD_TYPE], slot?.getKeyAsString(), textBeside(property), looks];
  }

  private drawValue(property: ZibObject, hasName: boolean): HTMLElement {
    const { controller } = this.outline;
    // Present for each value that `show` passes on: both `chosenTypeOf` and `standsBeside` let
    // only lines with a slot through.
    const slot = property.getSlotThisRepresents()!;
    const type = slot[ZibFieldKeys.FIELD_TYPE] ?? FieldType.TEXT;
    const name = slot.getKeyAsString();
    const inside = make("span", "outline-property-value");
    drawCell(inside, { type, text: textBeside(property), find: (id) => findZib(controller, id) });
    // `drawCell` fills a span, whose children then move into the button. The class name is read
    // after drawing, so classes set there come along.
    const button = make("button", inside.className, ...inside.childNodes);
    // With `tabIndex` -1, Tab skips the button; the label tells the property's name also where it
    // isn't drawn.
    Object.assign(button, { type: "button", tabIndex: -1, ariaLabel: name });
    button.dataset.test = "Property Value";
    // A line that is itself the property gets no name here; values beside a note need one to be
    // told apart.
    if (hasName) button.prepend(make("span", "outline-property-name", name));
    button.addEventListener("click", (event) => {
      event.stopPropagation();
      void this.open(property, button);
    });
    return button;
  }

  private async open(property: ZibObject, anchor: HTMLElement): Promise<void> {
    const { controller } = this.outline;
    // A property is treated as a table cell: its parent note is the row, its slot the column.
    const place: CellPlace = { rowId: property.parent!, columnId: property.getSlotThisRepresentsId()! };
    const cells = propertiesInOutline(controller);
    const type = cells.typeOf(place);
    // Typed values come before the check for read-only, since their preview can be opened just for
    // reading. Ticking and picking change the value and so end there.
    if (isTyped(type)) showNotePreview(anchor, property._id, { readOnly: controller.readOnly, takesCaret: true });
    else if (controller.readOnly) return;
    else if (columnKindOf(type).content === "box") {
      // A tick is stored as text: a ticked box is written as "No", any other as "Yes".
      const text = richTextFromString(isTicked(property.value) ? "No" : "Yes");
      await cells.change("tickProperty", () => cells.write([{ ...place, text }]));
    } else {
      // The next keys are meant for what opens.
      await holdingKeys(async () => {
        // The picker's code is loaded on first use, and the keys are held meanwhile.
        const { openPicker } = await import("./editing/cell_pickers.tsx");
        // Its options may not be in memory yet.
        await cells.find(place.columnId)?.childrenZibAsync();
        openPicker(cells, [place], anchor);
      });
    }
  }
}

/** A list has its words in the lines below it. */
const textBeside = (property: ZibObject): RichText =>
  property.value?.length
    ? property.value
    : property
        .childrenZibLazy()
        .filter((line) => !line.getSlotThisRepresentsId() && !line.isPortal())
        .flatMap((line) => [...line.getText(), " "]);

/** Nothing for lines that are no properties, or whose values are typed. */
function chosenTypeOf(line: ZibObject): FieldType | undefined {
  // Undefined for a line without a slot, and then the result is undefined as well.
  const type = line.getSlotThisRepresents()?.[ZibFieldKeys.FIELD_TYPE];
  const { content, entry } = columnKindOf(type);
  // Images and sounds show in the text itself.
  const isInText = content === "picture" || content === "sound";
  return entry === "chosen" && !isInText ? type! : undefined;
}

function standsBeside(line: ZibObject): boolean {
  // A line that represents no slot is an ordinary child and never stands beside.
  const slot = line.getSlotThisRepresents();
  return slot !== undefined && placeOfProperty(slot) === FieldLocation.RIGHT;
}
