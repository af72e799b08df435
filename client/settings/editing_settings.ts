import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { createSetting } from "./setting_definition.ts";

/** How the user likes to write. Editor, cards and menus all go by these. */
export const editingSettings = {
  /** Off: everything about flashcards is hidden. */
  enableFlashcardFeatures: choice("enableFlashcardFeatures", true),
  /** All documents go over the whole width of their pane. */
  useFullScreenWidth: choice("useFullScreenWidth"),
  /** Enter makes a new line also in the middle of a text; only Alt+Enter splits it. */
  altEnterToSplit: choice("altEnterToSplit"),
  /** Lines that are moved out leave the lines below them where they are. */
  enableGoogleDocsStyleOutdenting: choice("enableGoogleDocsStyleOutdenting"),
  /** The menu of commands opens after "//", so that a single "/" can be typed. */
  doubleSlashCommandTrigger: choice("doubleSlashCommandTrigger"),
  swapRefAndTag: choice("swapRefAndTag"),
  useBracketForCloze: choice("useBracketForCloze"),
  /** What the editor of a line does with each key is written to the console, with the text of the line. */
  enableZibDebuggingLogs: choice("enableZibDebuggingLogs"),
  insertEmojisAsReferences: choice("insertEmojisAsReferences"),
};

function choice(key: string, defaultValue = false) {
  return createSetting<boolean>({ key, syncType: SettingSyncType.Sync, defaultValue });
}
