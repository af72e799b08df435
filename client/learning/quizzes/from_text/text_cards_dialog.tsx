/*
 * Leads from a text to flashcards in a new document. The first popup collects the text; then the
 * document is made or found again, and the card dialog opens on it. Two kept drafts, the text and
 * the id of the begun document, outlast the popup, and closing the card dialog decides which of
 * them are cleared.
 */
import type { ReactElement } from "react";
import { openCardDialog } from "#client/ai/cards/open_card_dialog.tsx";
import { createDocument } from "#client/model/documents/new_documents.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { useKeptDraft } from "#client/ui/hooks/use_kept_draft.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { findSource } from "../exam/exam_store.ts";
import { GivenText, nameOfText } from "./given_text.tsx";
import { folderForTexts } from "./text_exam.ts";

/** Asks for a text, and then which flashcards are to be made of it. They get a document of their own, in the folder of `near`. */
export function openTextCardsDialog(near?: ZibObject): void {
  const title = translate("Generate AI Flashcards");
  setPopupContent(<TextCardsDialog near={near} />, { "aria-label": title, size: "md" });
}

function TextCardsDialog({ near }: { near?: ZibObject }): ReactElement {
  const [text, setText] = useKeptDraft("textCards");
  // Where the page ended by itself, the cards that were written by then are kept for their document.
  const [begunId, setBegunId] = useKeptDraft("textCardsDocument");
  const choose = async () => {
    const title = nameOfText(text);
    const begun = begunId ? await findSource(begunId) : undefined;
    // The begun document is taken again only if it still bears the name of this text and has no
    // children. With another first line or with cards in it, a new one is made.
    const isLeft = begun?.getKeyAsString() === title && (await begun.childrenZibAsync()).length === 0;
    const document = isLeft ? begun : await newDocument(title, near);
    // Stored before the card dialog opens, so that the id is there even if the page ends while
    // cards are being written.
    setBegunId(document._id);
    await closePopup();
    openCardDialog({
      ...{ title, sections: [{ title, text }], place: { parent: document }, source: document },
      async onClose({ closedWithCancel }) {
        // From here on the document is either removed or finished, so the next text must not find
        // it by this id.
        setBegunId("");
        // Cancelling removes the document only while it is empty, and the text stays for another
        // try. If cards are already in it, a cancel ends like a success: the text is cleared and
        // the document opens.
        if (closedWithCancel && (await document.childrenZibAsync()).length === 0) {
          await document.remove(RemoveReason.EMPTY_ZIB);
          return;
        }
        setText("");
        await document.zoomIntoZib();
      },
    });
  };
  return (
    <GivenText
      title={translate("Generate AI Flashcards")}
      action={translate("Generate Flashcards")}
      text={text}
      onChange={setText}
      onDone={() => void choose()}
    />
  );
}

async function newDocument(title: string, near?: ZibObject): Promise<ZibObject> {
  const folder = await folderForTexts(near);
  return createDocument(undefined, { folder, fields: { [ZibFieldKeys.KEY]: [title] } });
}
