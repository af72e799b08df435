import { RichTextMark } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { LinkV2Icon } from "#client/ui/icons/icons.ts";
import { isTextItem } from "../line/items/items.ts";
import { applyMarkToRange, refusesLink } from "../line/items/marks.ts";
import { collapse } from "../line/items/transforms.ts";
import type { LineEditor } from "../line/line_editor.ts";
import { askForText } from "../line/text_question.tsx";
import { toLinkAddress } from "./web_address.ts";

/** Asks where the selected words lead. Without an address they lead nowhere any more. */
export async function openLinkPopup(line: LineEditor): Promise<void> {
  const { core, commands } = line;
  const { selection } = core;
  const words = getSelection()?.getRangeAt(0).cloneRange();
  if (!selection || !words || refusesLink(core)) return;
  // The browser shows no selection where the keyboard is not.
  CSS.highlights.set("words-to-link", new Highlight(words));
  const linked = commands.selectedItems.find((item) => isTextItem(item) && item[RichTextMark.INLINE_LINK_URL]);
  const text = await askForText({
    anchor: words.getBoundingClientRect(),
    label: translate("Address"),
    icon: LinkV2Icon,
    placeholder: "https://",
    before: isTextItem(linked) ? linked[RichTextMark.INLINE_LINK_URL] : "",
    problemOf: (typed) => (typed && !toLinkAddress(typed) ? translate("This is not a web address.") : undefined),
  });
  CSS.highlights.delete("words-to-link");
  if (text !== undefined) {
    applyMarkToRange(core, RichTextMark.INLINE_LINK_URL, toLinkAddress(text), selection);
    // The next key would take the place of the words.
    collapse(core, "end");
  }
  line.focus();
}
