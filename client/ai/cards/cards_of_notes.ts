import { isShared, sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { cardSources } from "../needs.ts";
import type { CardOptions } from "./card_options.ts";
import { openCardDialog } from "./open_card_dialog.tsx";
import { outlineTextOf } from "./outline_text.ts";
import { placeOfCardOn } from "./save_cards.ts";

interface CardsOfNotes {
  /** All of it is meant: a file gives its own text then. */
  document?: ZibObject;
  mode?: CardOptions["genMode"];
}

/** Of some lines, or of all in a document. The cards go below the last of them. */
export async function makeCardsOfNotes(
  notes: readonly ZibObject[],
  { document, mode }: CardsOfNotes = {},
): Promise<void> {
  if (document && (await cardSources().makeCards(document))) return;
  const ids = new Set(notes.map(({ _id }) => _id));
  // What stands below another one of them comes with it.
  const outermost = notes.filter(({ parent }) => !parent || !ids.has(parent));
  const title = (document && sharedName(document)) || translate("Selected text");
  const images: ImageElement[] = [];
  const text = await outlineTextOf(outermost, images);
  // Nothing is made of private ones, also not of what stands beside them.
  const last = outermost.findLast(isShared);
  if (!last || !text.trim()) {
    toast.warning(translate("Select some content to generate AI flashcards based on it."));
    return;
  }
  const parent = await last.parentZibAsync();
  const beside = parent ? { parent, after: last } : { parent: last };
  // Beside documents in a folder, each card would be one, too.
  const place = !parent?.isExplicitFolder()
    ? beside
    : outermost.length === 1 && !last.isExplicitFolder()
      ? await placeOfCardOn(last)
      : { ...beside, heading: translate("Flashcards: {{title}}", { title }) };
  openCardDialog({ title, sections: [{ title, text, images }], place, source: last, mode });
}
