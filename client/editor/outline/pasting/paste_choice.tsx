/*
 * Shows a popup at the caret with what a freshly pasted reference could be instead. The portal is
 * offered each time, the text of an image only under further conditions. Every choice carries its
 * own `run`, and the state of the offer stays with the caller, which is told through `close`.
 */
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import { translate } from "#client/runtime/translate.ts";
import { PortalOneIcon, SparklesOneIcon } from "#client/ui/icons/icons.ts";
import { SuggestionList } from "#client/ui/popups/suggestion_list.tsx";
import { imageUrlsToRichText } from "../../images/image_text.ts";
import { mayAskAi } from "../../line/ai_consent.ts";
import { hideAtCaret, showAtCaret } from "../../line/caret_popup.tsx";
import { KeptPlace } from "../../line/kept_place.ts";
import type { LineEditor } from "../../line/line_editor.ts";
import { imageReading } from "../../line/needs.ts";
import { findReferencedZib } from "../../references/open_note.ts";

interface PasteChoiceOptions {
  anchor: DOMRect;
  /** The note that was pasted. */
  zibId: string;
  line: LineEditor;
  turnIntoPortal(): void;
  close(): void;
}

/** What else a pasted reference could be. */
export function showPasteChoice({ anchor, zibId, line, turnIntoPortal, close }: PasteChoiceOptions): void {
  // Undefined when the note is not found or its key is empty.
  const image = findReferencedZib(zibId)?.key?.[0];
  const choices = [
    { id: "portal", label: translate("Portal"), artwork: PortalOneIcon, shortcut: "Tab", run: turnIntoPortal },
  ];
  if (isRichTextImageItem(image) && mayAskAi(imageReading(), zibId)) {
    const run = async () => {
      close();
      // The place is fixed before the image is read, so the text arrives where the caret was at
      // the time of choosing. The reference itself stays.
      const place = new KeptPlace(line);
      await place.insert(await imageUrlsToRichText(zibId, [image.url]));
    };
    choices.push({ id: "text", label: translate("Text From Image"), artwork: SparklesOneIcon, shortcut: "", run });
  }
  // No row starts out active; a chosen index leads straight to the `run` of that entry.
  const content = (
    <SuggestionList
      suggestions={choices}
      activeIndex={-1}
      onActivate={() => {}}
      onChoose={(index) => choices[index].run()}
    />
  );
  showAtCaret(content, { anchor, onClose: close, label: translate("Paste as") });
}

export const hidePasteChoice = hideAtCaret;
