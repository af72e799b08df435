import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { openCardDialog } from "./open_card_dialog.tsx";
import { outlineTextOf } from "./outline_text.ts";

const READING = "reading-pictures";

/** Of lines that stand in one outline. The cards go below the last of them. */
export async function makeCardsOfNotes(notes: readonly ZibObject[]): Promise<void> {
  const ids = new Set(notes.map(({ _id }) => _id));
  // What stands below another one of them comes with it.
  const outermost = notes.filter(({ parent }) => !parent || !ids.has(parent));
  const last = outermost.at(-1);
  const parent = await last?.parentZibAsync();
  if (!last || !parent) return;
  const title = translate("Selected text");
  const text = await readNotes(outermost);
  openCardDialog({ title, sections: [{ title, text }], place: { parent, after: last }, source: last });
}

async function readNotes(notes: readonly ZibObject[]): Promise<string> {
  // Only pictures take so long.
  const notice = setTimeout(
    () => toast.info(translate("Reading the pictures…"), { id: READING, autoClose: false }),
    400,
  );
  try {
    return await outlineTextOf(notes, { readsPictures: true });
  } finally {
    clearTimeout(notice);
    toast.dismiss(READING);
  }
}
