import type { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { KeptPlace } from "#client/editor/line/kept_place.ts";
import { makeDrawingElement } from "../items/drawing_element.ts";
import { openDrawingPopup } from "./popup_canvas.tsx";

/** As wide as a line, and a third as high as a page. */
const SIZE = { width: 720, height: 400 };

/** Puts an empty drawing where the caret is, and opens it. */
export async function insertDrawing(lookup: CommandLookup): Promise<void> {
  const { line, outline } = lookup;
  if (!line || !outline) return;
  const drawing = makeDrawingElement(SIZE);
  const place = new KeptPlace(line);
  outline.texts.endTyping();
  await place.insert([drawing]);
  // A cell has its note with its first words, and this may be them.
  await outline.texts.flush(place.zibId);
  const zib = lookup.findZib(place.zibId);
  if (zib) openDrawingPopup(zib, drawing);
}
