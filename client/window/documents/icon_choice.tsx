/*
 * Opens a popup in which a document gets a picture or an emoji as its icon, or loses the one it
 * has. All three ways go through one function, which closes the popup and then writes a single
 * slot of the document. Pictures are stored by their path and emojis as the character itself, both
 * in that same slot, so a new choice replaces the old one.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { documentPictures, folderPictures } from "#client/records/document_pictures.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { emojiAssetName } from "#client/ui/illustrations/emoji_assets.ts";
import { LazyEmojiPicker } from "#client/ui/pickers/lazy_pickers.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { emojiIcon } from "../looks/emoji_icon.tsx";

const { Document } = BuiltInPowerupCode;
const { BulletIcon } = PowerupSlotCodes.Document;

/** A picture or an emoji that stands for the document wherever it is listed. */
export function openDocumentIconPicker(document: ZibObject): void {
  const choose = async (emoji: string | undefined) => {
    // The write waits until the popup has closed, so a choice is not saved if closing throws.
    await closePopup(true);
    // The slot takes a list: one entry for an icon, an empty list for none.
    await document.setPowerupProperty(Document, BulletIcon, emoji ? [emoji] : []);
  };
  // Built once, on opening. Whether there is an icon to remove is asked at that moment and not
  // followed afterwards, which is enough because any choice closes the popup.
  const content = (
    <div className="flex flex-col items-start gap-3 px-5 pb-5">
      <div className="flex max-w-[340px] flex-wrap gap-0.5">
        {(document.isFolder() ? folderPictures : documentPictures).map((path) => (
          <IconButton
            key={path}
            icon={emojiIcon(path)!}
            label={emojiAssetName(path)}
            onClick={() => void choose(path)}
          />
        ))}
      </div>
      <LazyEmojiPicker onSelectEmoji={({ native }) => void choose(native)} />
      {document.getPowerupProperty(Document, BulletIcon) && (
        <Button onClick={() => void choose(undefined)}>{translate("Remove Icon")}</Button>
      )}
    </div>
  );
  setPopupContent(content, {
    title: translate("Icon"),
    size: "content",
    contentClassName: "pt-1",
    allowClickOutsideToCancel: true,
  });
}
