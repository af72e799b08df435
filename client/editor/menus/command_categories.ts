import { editingSettings } from "#client/settings/editing_settings.ts";
import { type SlashCommand, SlashMenuCategory } from "../commands/slash_command.ts";

export interface CommandCategory {
  name: string;
  commands: readonly SlashCommand[];
  /** A line stands above it. */
  beginsGroup: boolean;
}

const { CodeMathQuote, DateTime, FlashcardConfiguration, HeadingsHighlights, ImageDrawing, InsertFlashcard } =
  SlashMenuCategory;
const { AiTools, Debug, Hierarchy, Recording, References, Sources, Tables, TextStyle } = SlashMenuCategory;

const groups: readonly (readonly SlashMenuCategory[])[] = [
  [InsertFlashcard, FlashcardConfiguration],
  [HeadingsHighlights, TextStyle],
  [ImageDrawing, References, DateTime, CodeMathQuote, Tables, Sources, Recording],
  [Hierarchy, AiTools, Debug],
];

/** Those that have commands now, in the order of the menu. */
export function categoriesOf(commands: readonly SlashCommand[]): CommandCategory[] {
  // "Edit Later" is for everybody, but not worth a category about cards to those who have none.
  const usesCards = editingSettings.enableFlashcardFeatures.getNonReactive();
  const isShown = (name: string) =>
    (usesCards || name !== FlashcardConfiguration) && commands.some(({ category }) => category === name);
  const shown = groups.map((names) => names.filter(isShown));
  const first = shown.flat()[0];
  return shown.flatMap((names) =>
    names.map((name, i) => ({
      name,
      commands: groupedBy(
        "subCategory",
        commands.filter(({ category }) => category === name),
      ),
      beginsGroup: i === 0 && name !== first,
    })),
  );
}

/** Those that belong together follow the first of them, so that each heading comes once. */
export function groupedBy(field: "category" | "subCategory", commands: readonly SlashCommand[]): SlashCommand[] {
  const names = [...new Set(commands.map((command) => command[field]))];
  return commands.toSorted((a, b) => names.indexOf(a[field]) - names.indexOf(b[field]));
}
