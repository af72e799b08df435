/** What documents and folders store as their icon, beside emoji: paths of pictures that come with the page. */

const COLORS = ["blue", "green", "purple", "red", "yellow"];
const pathOf = (name: string) => `/offline_assets/emoji/${name}.svg`;

/** Coloured and closed. Each has an open one beside it. */
export const folderPictures: readonly string[] = COLORS.flatMap((color) =>
  ["", "-filled", "-light", "-light-filled"].map((look) => pathOf(`folder-${color}${look}`)),
);

export const documentPictures: readonly string[] = [
  ...COLORS.flatMap((color) => [pathOf(`document-${color}`), pathOf(`document-${color}-light`)]),
  ...["audio", "pdf", "web", "youtube"].map((kind) => pathOf(`document-${kind}`)),
];

export function isDocumentPicture(stored: string): boolean {
  return /^\/offline_assets\/emoji\/[\w-]+\.svg$/.test(stored);
}

export const openedFolderPicture = (closed: string): string =>
  closed.replace(/(folder-[\w-]*?)(-open)?\.svg$/, "$1-open.svg");
