import type { GalleryPage } from "../gallery/sample.ts";
import { FolderWithCardsIllustration } from "./folder_with_cards.tsx";

export default {
  title: "Illustrations",
  samples: [{ name: "Folder with cards", show: () => <FolderWithCardsIllustration /> }],
} satisfies GalleryPage;
