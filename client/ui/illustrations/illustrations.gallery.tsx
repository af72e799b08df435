/*
 * Shows the folder illustration as a component and the emoji pictures as images loaded by address.
 * Since the latter are not drawn inline, they appear only where those files are served.
 */
import type { GalleryPage } from "../gallery/gallery_page.ts";
import { drawEmojiPictures } from "./emoji_artwork.ts";
import { emojiAssetName, emojiAssetUrl } from "./emoji_assets.ts";
import { FolderWithCardsIllustration } from "./folder_with_cards.tsx";

export default {
  title: "Illustrations",
  samples: [
    { name: "Folder with cards", show: () => <FolderWithCardsIllustration /> },
    {
      name: "Pictures of documents and folders",
      // `emojiAssetName` reads the last part of a path, so it gives the same words for a full
      // address.
      show: () => (
        <div className="flex flex-wrap gap-3">
          {[...drawEmojiPictures().keys()].map(emojiAssetUrl).map((url) => (
            <img key={url} src={url} alt={emojiAssetName(url)} title={emojiAssetName(url)} className="size-8" />
          ))}
        </div>
      ),
    },
  ],
} satisfies GalleryPage;
