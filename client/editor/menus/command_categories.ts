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
  const shown = groups.map((names) => names.filter((name) => commands.some(({ category }) => category === name)));
  const first = shown.flat()[0];
  return shown.flatMap((names) =>
    names.map((name, i) => ({
      name,
      commands: bySubCategory(commands.filter(({ category }) => category === name)),
      beginsGroup: i === 0 && name !== first,
    })),
  );
}

function bySubCategory(commands: readonly SlashCommand[]): SlashCommand[] {
  const names = [...new Set(commands.map(({ subCategory }) => subCategory))];
  return commands.toSorted((a, b) => names.indexOf(a.subCategory) - names.indexOf(b.subCategory));
}
