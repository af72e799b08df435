import { sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { openCardDialog } from "./open_card_dialog.tsx";
import { outlineTextOf } from "./outline_text.ts";

/** Of lines that stand in one outline, or of all in a document. The cards go below the last of them. */
export async function makeCardsOfNotes(notes: readonly ZibObject[], document?: ZibObject): Promise<void> {
  const ids = new Set(notes.map(({ _id }) => _id));
  // What stands below another one of them comes with it.
  const outermost = notes.filter(({ parent }) => !parent || !ids.has(parent));
  const last = outermost.at(-1);
  const parent = await last?.parentZibAsync();
  if (!last || !parent) return;
  const title = (document && sharedName(document)) || translate("Selected text");
  const images: ImageElement[] = [];
  const text = await outlineTextOf(outermost, images);
  openCardDialog({ title, sections: [{ title, text, images }], place: { parent, after: last }, source: last });
}
