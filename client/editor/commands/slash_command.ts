import type { Icon } from "#client/ui/icons/make_icon.tsx";
import type { ShortcutActionId } from "../keys/default_keys.ts";

/** In the order in which the menu shows them. Commands for the palette alone have categories of their own. */
export const SlashMenuCategory = {
  InsertFlashcard: "Insert Flashcard",
  FlashcardConfiguration: "Flashcard Configuration",
  HeadingsHighlights: "Headings & Highlights",
  TextStyle: "Text Style & Formatting",
  ImageDrawing: "Image & Drawing",
  References: "References, Tags & Portals",
  DateTime: "Date & Time",
  CodeMathQuote: "Code, Math & Quote",
  Tables: "Tables, Divider, Columns",
  Sources: "Upload File or Link Source",
  Recording: "Record Audio/Video",
  Hierarchy: "Hierarchy",
  AiTools: "AI Tools",
  Debug: "Debug",
} as const;
export type SlashMenuCategory = (typeof SlashMenuCategory)[keyof typeof SlashMenuCategory];

/** A command as it is offered at one moment: it acts on what was focused then. */
export interface SlashCommand {
  /** Names it for tests, icons and counts of use. Nobody sees it. */
  id: string;
  /** Translated, like the other texts. */
  name: string;
  description?: string;
  tooltip?: string;
  category: string;
  subCategory?: string;
  /** A few letters that find it at once: "h1". */
  quickCode: string;
  keywords: string;
  keycode?: ShortcutActionId;
  /** For commands that switch something on and off. */
  checked?: boolean;
  /** Without one it has that of its id or of its category. */
  icon?: Icon;
  /** Offered in the palette, not in a line. */
  isOmnibarOnly?: boolean;
  action(): unknown;
}
