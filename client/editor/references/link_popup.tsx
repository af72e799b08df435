/*
 * Opens a popup over the selected words, where the address they lead to is typed. The selection
 * and its place on the screen are taken at opening, since the field then has the keyboard. Enter
 * passes the address to onChoose, which sets it as a mark on the kept selection and closes;
 * closing in any other way changes nothing and gives the focus back to the line.
 */
import { type ReactElement, useState } from "react";
import { createRoot, type Root } from "react-dom/client";
import { RichTextMark } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { LinkV2Icon } from "#client/ui/icons/icons.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import { isTextItem } from "../line/items.ts";
import type { LineEditor } from "../line/line_editor.ts";
import { applyMarkToRange } from "../line/marks.ts";
import { toWebAddress } from "./web_links.ts";

let root: Root | undefined;

/** Asks where the selected words lead. */
export function openLinkPopup(line: LineEditor): void {
  const { core, commands } = line;
  // Kept for onChoose, so the mark lands on the words that were selected at opening.
  const { selection } = core;
  const anchor = getSelection()?.getRangeAt(0).getBoundingClientRect();
  if (!selection || !anchor) return;
  // If several links are selected, the first one fills the field.
  const linked = commands.selectedItems.find((item) => isTextItem(item) && item[RichTextMark.INLINE_LINK_URL]);
  const close = () => {
    root!.render(null);
    line.focus();
  };
  root ??= createRoot(document.createElement("div"));
  root.render(
    <LinkPopup
      anchor={anchor}
      before={isTextItem(linked) ? linked[RichTextMark.INLINE_LINK_URL]! : ""}
      onClose={close}
      onChoose={(address) => {
        // Applied before close, which returns the focus to the line.
        applyMarkToRange(core, RichTextMark.INLINE_LINK_URL, address, selection);
        close();
      }}
    />,
  );
}

interface LinkPopupProps {
  anchor: DOMRect;
  before: string;
  onClose(): void;
  /** Without an address the words lead nowhere any more. */
  onChoose(address: string | undefined): void;
}

function LinkPopup({ anchor, before, onClose, onChoose }: LinkPopupProps): ReactElement {
  const [text, setText] = useState(before);
  // Two cases have to be told apart: an empty field is not wrong, so Enter passes and the link is
  // taken away, while text that gives no address shows the error and makes Enter do nothing.
  const address = toWebAddress(text);
  const isWrong = text.trim() !== "" && !address;
  return (
    <Popup
      anchor={{ getBoundingClientRect: () => anchor }}
      onClose={onClose}
      aria-label={translate("Link")}
      className="w-[360px] p-2"
      onKeyDown={(event) => {
        if (event.key !== "Enter" || isWrong) return;
        event.preventDefault();
        onChoose(address);
      }}
    >
      <TextField
        icon={LinkV2Icon}
        aria-label={translate("Address")}
        placeholder="https://"
        value={text}
        onChange={setText}
        error={isWrong && translate("This is no web address.")}
        // Otherwise the line would take the caret back.
        data-prevent-editor-refocus="true"
      />
    </Popup>
  );
}
