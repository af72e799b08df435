/*
 * Holds the drawn pictures against the paths that notes may have stored and that the application
 * offers, and checks the spoken names. A picture that is renamed or dropped in `drawEmojiPictures`
 * fails here.
 */
import { expect, test } from "vitest";
import { documentPictures, folderPictures, openedFolderPicture } from "#client/records/document_pictures.ts";
import { drawEmojiPictures } from "./emoji_artwork.ts";
import { defaultEmojiAssets, emojiAssetName, emojiAssetPath, isEmojiAssetOfKind } from "./emoji_assets.ts";

const paths = [...drawEmojiPictures().keys()].map(emojiAssetPath);

test("no picture that a note may have stored is missing", () => {
  const kinds = ["folder", "document", "nested-document", "drawing-page"];
  // Documents are 5 × 2 colours, 2 placeholders and 4 special ones, 16 in all. "nested-document"
  // is not counted among them, because the kind must follow the folder's slash directly.
  expect(kinds.map((kind) => paths.filter((path) => isEmojiAssetOfKind(path, kind)).length)).toEqual([48, 16, 2, 3]);
  const stored = [...Object.values(defaultEmojiAssets), "/offline_assets/emoji/folder-blue-light-filled-open.svg"];
  const offered = [...folderPictures, ...folderPictures.map(openedFolderPicture), ...documentPictures];
  expect(paths).toEqual(expect.arrayContaining([...stored, ...offered]));
});

// The second path ends in a slash, so its last part is empty and the name falls back to the whole
// path.
test.each([
  [emojiAssetPath("folder-red-open"), "folder red open"],
  ["/pictures/", "/pictures/"],
])("%s is called %s", (path, name) => {
  expect(emojiAssetName(path)).toBe(name);
});
