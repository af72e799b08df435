import { inSmallLetters } from "#client/runtime/values/texts.ts";
import { type SlashCommand, SlashMenuCategory } from "./slash_command.ts";

/** The commands that fit what was typed, without blanks around it, the likeliest first. */
export function getCommandsThatMatchFilter(commands: readonly SlashCommand[], typed: string): SlashCommand[] {
  const query = inSmallLetters(typed);
  const fits = (command: SlashCommand) => command.quickCode.startsWith(query) || matchesNameAndKeywords(command, query);
  return commands.filter(fits).sort((a, b) => compareCommands(a, b, query));
}

/** Every word that was typed begins a word of the command. */
function matchesNameAndKeywords({ name, keywords }: SlashCommand, query: string): boolean {
  const words = inSmallLetters(`${name} ${keywords}`).split(separators);
  const typedWords = query.split(separators).filter(Boolean);
  return typedWords.length > 0 && typedWords.every((typed) => words.some((word) => word.startsWith(typed)));
}

const separators = /[\s/(),:-]+/;

const lowPriorityCategories: ReadonlySet<string> = new Set([
  SlashMenuCategory.Debug,
  "Import / Export",
  "Panes & Tabs",
  "Settings",
]);

/**
 * Negative when the first command goes first. The first rule that tells the two apart decides; they do not add up to one
 * order for all commands, so sort once, from the order of the table.
 */
function compareCommands(a: SlashCommand, b: SlashCommand, query: string): number {
  const [codeA, codeB] = [a.quickCode.toLowerCase(), b.quickCode.toLowerCase()];
  const [nameA, nameB] = [inSmallLetters(a.name), inSmallLetters(b.name)];
  const [atA, atB] = [codeA.indexOf(query), codeB.indexOf(query)];
  return (
    firstWith(codeA === query, codeB === query) ||
    // Whoever types "new document" and Enter doesn't mean "New Document Inside".
    firstWith(nameA === query, nameB === query) ||
    firstWith(!isLowPriority(a), !isLowPriority(b)) ||
    firstWith(matchesNameAndKeywords(a, query), matchesNameAndKeywords(b, query)) ||
    firstWith(codeA.startsWith(query), codeB.startsWith(query)) ||
    (codeA && codeB && atA >= 0 && atB >= 0 ? atA - atB : 0) ||
    (nameA.startsWith(query) && nameB.startsWith(query) ? nameA.length - nameB.length : 0) ||
    firstWith(nameA.startsWith(query), nameB.startsWith(query))
  );
}

function firstWith(a: boolean, b: boolean): number {
  return Number(b) - Number(a);
}

function isLowPriority({ category }: SlashCommand): boolean {
  return lowPriorityCategories.has(category) || category.startsWith("Navigate");
}
