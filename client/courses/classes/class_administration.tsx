/*
 * Offers two popups for a class: one that has a picture generated and shows it, and one for
 * writing a mail about a shared item. The mail goes through a fixed order of writing, preview and
 * sending, and any edit leads back to the start of it. Failures of the backend end in a toast.
 */
import { type ReactElement, useEffect, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextArea, TextField } from "#client/ui/controls/text_field.tsx";
import { ImageWithLoader } from "#client/ui/display/image.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { runWithLoadingSpinnerPopup } from "#client/ui/popups/loading_popup.tsx";
import { closePopup, setCloseQuestion, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import {
  generateClassImageAsAdmin,
  type ItemMail,
  previewItemNotificationEmail,
  type SharedClassItem,
  sendItemNotificationEmail,
} from "./class_platform.ts";
import { withInlinedStyles } from "./inlined_styles.ts";

/** What administrators add to a class: its picture, and mails to its members. */

/** The backend draws it, and another one when it is no good. */
export async function makeClassPicture(classId: string): Promise<void> {
  try {
    const draw = () => generateClassImageAsAdmin(classId);
    // The spinner covers the wait, and the result is the address of the finished picture. If
    // drawing fails, the lines that show it are skipped.
    const url = await runWithLoadingSpinnerPopup(translate("Making a picture…"), draw);
    const title = translate("Picture of the class");
    // Repeating runs this whole function again, and its result replaces the content of the popup.
    setPopupContent(<ClassPicture url={url} onRepeat={() => void makeClassPicture(classId)} />, { title, size: "sm" });
  } catch (error) {
    toast.error(messageOf(error));
  }
}

/**
 * Keeps nothing itself. Done merely closes the popup and sends nothing to the backend.
 */
function ClassPicture({ url, onRepeat }: { url: string; onRepeat(): void }): ReactElement {
  return (
    <div className="flex flex-col gap-4">
      <div className="flex aspect-video items-center justify-center overflow-hidden rounded-md zq-clr-background-secondary">
        <ImageWithLoader src={url} alt={translate("The new picture")} className="size-full object-contain" />
      </div>
      <div className="flex justify-end gap-2">
        <Button onClick={onRepeat}>{translate("Make another one")}</Button>
        <Button kind="primary" onClick={() => void closePopup()}>
          {translate("Done")}
        </Button>
      </div>
    </div>
  );
}

/** Tells the class of something that was shared there. */
export function openItemMail(item: SharedClassItem): void {
  setPopupContent(<ItemMailForm item={item} />, { title: translate("Email to the class"), size: "md" });
}

function ItemMailForm({ item }: { item: SharedClassItem }): ReactElement {
  // The title of the item is a first proposal for the subject. The message starts empty, so the
  // preview button is disabled until something is written.
  const [mail, setMail] = useState<ItemMail>({ subject: item.title.trim(), message: "" });
  /** Only what has been seen as it will arrive can be sent: nobody can call it back. */
  const [preview, setPreview] = useState<string>();
  // Text and preview change together, so there is no moment in which the send button stands beside
  // words that were not previewed.
  const change = (changed: Partial<ItemMail>) => {
    setMail({ ...mail, ...changed });
    setPreview(undefined);
  };
  // Spaces and line breaks alone do not count: a message of three blanks can be neither previewed
  // nor is it worth a question on closing.
  const hasText = mail.message.trim() !== "";
  // Depends on whether there is text and not on the text, so the question is set when that changes
  // and not with each key pressed.
  useEffect(() => {
    setCloseQuestion(hasText ? translate("Discard this email?") : undefined);
  }, [hasText]);
  // On failure the preview stays undefined, and with it the send button stays away.
  const look = useAsyncAction(async () => {
    try {
      setPreview(await previewItemNotificationEmail(item, mail));
    } catch (error) {
      toast.error(messageOf(error));
    }
  });
  const send = useAsyncAction(async () => {
    try {
      await sendItemNotificationEmail(item, mail);
      // Must come before closing, or the popup would ask whether to discard a mail that has just
      // been sent.
      setCloseQuestion(undefined);
      await closePopup();
      toast.success(translate("The email is on its way to the class"));
    } catch (error) {
      // The popup and its question remain, so the text is kept and sending can be tried again.
      toast.error(messageOf(error));
    }
  });
  // Locks the fields during both waits. An edit made while the preview is fetched would clear it,
  // and the late answer would then show the old text as the preview of the new one.
  const isBusy = look.isLoading || send.isLoading;
  return (
    <div className="flex flex-col gap-4">
      <TextField
        label={translate("Subject")}
        value={mail.subject}
        disabled={isBusy}
        onChange={(subject) => change({ subject })}
      />
      <TextArea
        label={translate("Message")}
        value={mail.message}
        disabled={isBusy}
        onChange={(message) => change({ message })}
      />
      {preview !== undefined && (
        <iframe
          title={translate("The email as it arrives")}
          className="h-72 w-full rounded-sm border bg-white"
          // Nothing of it runs, and it reaches nothing of this page.
          sandbox=""
          srcDoc={withInlinedStyles(preview)}
        />
      )}
      <div className="flex justify-end gap-2">
        {preview === undefined ? (
          <Button
            kind="primary"
            disabled={!hasText || !mail.subject.trim()}
            isLoading={look.isLoading}
            onClick={() => void look.run()}
          >
            {translate("Preview")}
          </Button>
        ) : (
          <Button kind="primary" isLoading={send.isLoading} onClick={() => void send.run()}>
            {translate("Send to the whole class")}
          </Button>
        )}
      </div>
    </div>
  );
}
