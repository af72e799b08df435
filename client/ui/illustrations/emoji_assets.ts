import { appOrigin } from "#libs/shared/origins.ts";

const FOLDER = "offline_assets/emoji/";

/** What a note stores for one of the pictures. Never the address: the origin differs between builds. */
export function emojiAssetPath(id: string): string {
  return `/${FOLDER}${id}.svg`;
}

/** For a note that has no picture of its own. */
export const defaultEmojiAssets = {
  folder: emojiAssetPath("folder-placeholder"),
  document: emojiAssetPath("document-placeholder"),
  nestedDocument: emojiAssetPath("nested-document-placeholder"),
};

export function isDefaultEmojiAsset(value: unknown): boolean {
  return Object.values<unknown>(defaultEmojiAssets).includes(value);
}

/** In words, for those who cannot see it: "folder blue light". */
export function emojiAssetName(path: string): string {
  return path.split("/").at(-1)!.replace(".svg", "").replaceAll("-", " ") || path;
}

export function isEmojiAssetOfKind(path: string | undefined, kind = "folder"): boolean {
  return path?.includes(FOLDER + kind) ?? false;
}

/** An element gets it through `toServedAddress`, as every address of the application. */
export function pageAssetUrl(path: string): string {
  return appOrigin + path;
}

export function emojiAssetUrl(id: string): string {
  return pageAssetUrl(emojiAssetPath(id));
}
