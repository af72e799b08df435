import type { ReactElement } from "react";
import { openCardDialog } from "#client/ai/cards/open_card_dialog.tsx";
import { createDocument } from "#client/model/documents/new_documents.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { useKeptDraft } from "#client/ui/hooks/use_kept_draft.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { GivenText, nameOfText } from "./given_text.tsx";
import { folderForTexts } from "./text_exam.ts";

/** Asks for a text, and then which flashcards are to be made of it. They get a document of their own, in the folder of `near`. */
export function openTextCardsDialog(near?: ZibObject): void {
  const title = translate("Generate AI Flashcards");
  setPopupContent(<TextCardsDialog near={near} />, { "aria-label": title, size: "md" });
}

function TextCardsDialog({ near }: { near?: ZibObject }): ReactElement {
  const [text, setText] = useKeptDraft("textCards");
  const choose = async () => {
    const title = nameOfText(text);
    const folder = await folderForTexts(near);
    const document = await createDocument(undefined, { folder, fields: { [ZibFieldKeys.KEY]: [title] } });
    await closePopup();
    openCardDialog({
      ...{ title, sections: [{ title, text }], place: { parent: document }, source: document },
      async onClose({ closedWithCancel }) {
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
