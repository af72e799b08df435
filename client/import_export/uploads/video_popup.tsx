/*
 * Shows a dialog that takes a film as a file or as a web address and inserts it at the line it was
 * opened from. Either input becomes rich text of one element and goes to `onVideo`, which closes
 * the dialog if it still stands and then writes to the kept place. Both ways run on after their
 * event handler has returned, so their failures are shown as toasts.
 */
import type { ReactElement } from "react";
import type { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { KeptPlace } from "#client/editor/line/kept_place.ts";
import { extensionOf } from "#client/model/files/file_types.ts";
import { saveFile } from "#client/model/files/stored_files.ts";
import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { AddressForm } from "#client/ui/controls/address_form.tsx";
import { FileDrop } from "#client/ui/controls/file_drop.tsx";
import { webVideos } from "#client/ui/needs.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";

/** Asks for a film, from a file or the web, and puts it where the caret is. */
export function openVideoPopup({ line, outline }: CommandLookup): void {
  if (!line || !outline) return;
  const place = new KeptPlace(line);
  let isOpen = true;
  const insert = async (video: RichText) => {
    // A film takes a while to be stored, and another dialog may stand there by then.
    if (isOpen) await closePopup();
    outline.texts.endTyping();
    await place.insert(video);
    outline.texts.endTyping();
  };
  setPopupContent(<VideoPopup knowledgeBaseId={outline.notes.knowledgeBaseId} onVideo={insert} />, {
    // Closing the dialog does not cancel a film that is being stored. It is still inserted later,
    // and `insert` then leaves alone whatever popup is open.
    onClose: () => {
      isOpen = false;
    },
    title: translate("Video"),
    size: "sm",
    allowClickOutsideToCancel: true,
    allowCloseButtonToCancel: true,
  });
}

interface VideoPopupProps {
  knowledgeBaseId: string;
  onVideo(video: RichText): Promise<void>;
}

function VideoPopup({ knowledgeBaseId, onVideo }: VideoPopupProps): ReactElement {
  const telling = (adding: Promise<void>) => void adding.catch((error) => toast.error(messageOf(error)));
  const addFile = async (file: File | undefined) => {
    if (!file) return;
    // Thrown inside an async function, this becomes a rejection that `telling` shows. A file
    // without a known type has an empty one and is refused too.
    if (!file.type.startsWith("video/")) {
      throw new Error(translate("Sorry, Kessaro cannot accept file uploads of this type."));
    }
    const extension = extensionOf(file.type) ?? file.name.split(".").at(-1);
    await onVideo([{ i: RichTextElementKind.AUDIO, url: await saveFile(file, extension, knowledgeBaseId) }]);
  };
  const addLink = async (url: string) => {
    // An address for which `noteOf` finds a note becomes a reference to it. Otherwise, or where
    // nobody provides `noteOf`, the address itself is inserted.
    const note = await webVideos().noteOf?.(url, knowledgeBaseId);
    await onVideo([note ? { i: RichTextElementKind.ZIB, _id: note._id } : { i: RichTextElementKind.AUDIO, url }]);
  };
  return (
    <div className="flex flex-col gap-4 text-ui">
      <FileDrop
        accept="video/*"
        data-test="video-file"
        onFiles={([file]) => telling(unwrittenWork.during(addFile(file)))}
      >
        {translate("Choose a video, or drop it here")}
      </FileDrop>
      <AddressForm
        autoFocus
        label={translate("Address")}
        onAddress={(url) => {
          const isWeb = URL.canParse(url) && /^https?:$/.test(new URL(url).protocol);
          if (!isWeb) return translate("This is not a web address.");
          telling(addLink(url));
        }}
      />
    </div>
  );
}
