/*
 * Asks for a text in a popup and hands back the document made from it. The form passes the
 * document to `onMade`, which stores it and closes the popup, and the closing is what resolves the
 * promise. Finishing and dismissing thus end on the same path.
 */
import type { ReactElement } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useKeptDraft } from "#client/ui/hooks/use_kept_draft.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { createMobileLearnDocumentFromPastedText__MAKES_AI_CALL__ as createDocument } from "./pasted_text.ts";

/** Nothing when the person changed their mind. */
export function askForPastedText(): Promise<ZibObject | undefined> {
  return new Promise((resolve) => {
    // Still undefined when the popup is dismissed, which is how the caller learns that nothing was
    // made.
    let made: ZibObject | undefined;
    const onMade = (document: ZibObject) => {
      made = document;
      void closePopup();
    };
    setPopupContent(<PasteText onMade={onMade} />, {
      title: translate("Learn from a text"),
      // The promise is resolved here and nowhere else, so the caller goes on waiting until the
      // popup has closed.
      onClose: () => resolve(made),
    });
  });
}

function PasteText({ onMade }: { onMade(document: ZibObject): void }): ReactElement {
  const [text, setText] = useKeptDraft("pastedText");
  const { isLoading, run } = useAsyncAction(async () => {
    // The draft is emptied last. If making the document fails, neither line takes effect: the
    // popup stays open and the text is still there for another try.
    onMade(await createDocument(text));
    setText("");
  });
  return (
    <div className="flex flex-col gap-4">
      <TextArea aria-label={translate("Text")} rows={8} autoFocus value={text} onChange={setText} />
      <Button
        kind="primary"
        size="large"
        disabled={text.trim() === ""}
        isLoading={isLoading}
        onClick={() => void run()}
      >
        {translate("Continue")}
      </Button>
    </div>
  );
}
