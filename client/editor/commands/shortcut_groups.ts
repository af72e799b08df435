import { translate } from "#client/runtime/translate.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import type { ShortcutActionId } from "../keys/default_keys.ts";
import { type CommandId, commandTable } from "./command_table.ts";
import { SlashMenuCategory } from "./slash_command.ts";
import { actionOfCommand } from "./slash_command_controller.ts";

export interface ShortcutGroup {
  name: string;
  shortcuts: readonly { action: ShortcutActionId; name: string }[];
}

/** The actions whose keys the user can see and choose: those that do something now. Reactive. */
export function getShortcutGroups(): ShortcutGroup[] {
  const usesCards = editingSettings.enableFlashcardFeatures.get();
  const groups = groupOrder
    .filter((name) => usesCards || !cardGroups.has(name))
    .map((name) => ({ name: translate(name), shortcuts: sortByName([...commandsIn(name), ...othersIn(name)]) }));
  return groups.filter(({ shortcuts }) => shortcuts.length > 0);
}

const { FlashcardConfiguration, HeadingsHighlights, Hierarchy, InsertFlashcard, TextStyle } = SlashMenuCategory;

const groupByCategory: Readonly<Record<string, string>> = {
  Navigate: "General",
  Document: "General",
  Settings: "General",
  "Panes & Tabs": "Panes & Tabs",
  [Hierarchy]: "Editing",
  [TextStyle]: "Text Style",
  [HeadingsHighlights]: "Headings & Highlights",
  [InsertFlashcard]: "Flashcards",
  [FlashcardConfiguration]: "Flashcards",
};
const groupOrder = [
  "General",
  "Panes & Tabs",
  "Editing",
  "Text Style",
  "Headings & Highlights",
  "Insert",
  "Flashcards",
  "Practice",
];
const cardGroups: ReadonlySet<string> = new Set(["Flashcards", "Practice"]);

/** Actions with keys that are no commands. Several have a second key beside the first. */
const otherNames: Readonly<Record<string, { readonly [Action in ShortcutActionId]?: string }>> = {
  General: {
    OpenOmnibarSlashCommands: "Commands",
    OpenCommandOmnibarSecondary: "Commands (second key)",
    OpenCreateMenu: "New Document or Folder",
  },
  "Panes & Tabs": {
    SwitchToNextTab: "Next Tab",
    SwitchToPreviousTab: "Previous Tab",
    SwitchToTab1: "Tab 1",
    SwitchToTab2: "Tab 2",
    SwitchToTab3: "Tab 3",
    SwitchToTab4: "Tab 4",
    SwitchToTab5: "Tab 5",
    SwitchToTab6: "Tab 6",
    SwitchToTab7: "Tab 7",
    SwitchToTab8: "Tab 8",
    SwitchToTab9: "Tab 9",
    SwitchToTab10: "Tab 10",
    CycleTabForward: "Next Tab (second key)",
    CycleTabBackward: "Previous Tab (second key)",
  },
  Insert: {
    AddLineBreak: "Line Break",
    InsertPortal: "Portal (second key)",
    InsertTag: "Tag at the Caret",
    ToggleLatexBlockMode: "Formula on a Line of Its Own",
  },
  Flashcards: {
    ClozeText: "Cloze (second key)",
    PracticeWithSRS: "Practise What Is Due in the Document",
    PracticeAll: "Practise the Whole Document",
    PracticeInOrder: "Practise the Document in Order",
  },
  Practice: {
    QueueDontKnowIt: "Again",
    QueueDontKnowIt2: "Again (second key)",
    QueueHard: "Hard",
    QueueHard2: "Hard (second key)",
    QueueMediumKnowIt: "Good",
    QueueMediumKnowIt2: "Good (second key)",
    QueueKnowIt: "Easy",
    QueueKnowIt2: "Easy (second key)",
    QueueTooEarly: "Too Early",
    QueueTooEarly2: "Too Early (second key)",
    QueueSkip: "Skip",
    QueueGoBackCard: "Back to the Last Card",
    QueueEditNow: "Edit",
    QueueEditLater: "Edit Later",
    QueueEditLaterWithMessage: "Edit Later, With a Note",
    QueueGoToZib: "Open in Its Document",
    QueuePreview: "Look at Its Document",
    QueueViewMetadata: "Information",
    QueueViewAncestors: "Where It Stands",
    QueuePracticeBackwards: "Ask Backwards Too",
    QueuePractice: "Don't Practise This Card",
    QueueRevealMultipleChoiceAnswer: "Give Up a Choice",
    QueueCheckMultipleChoiceAnswer: "Check a Choice",
    QueueListCardForgotAll: "Forgot the Whole List",
  },
};

function commandsIn(group: string): ShortcutGroup["shortcuts"] {
  return (Object.keys(commandTable) as CommandId[]).flatMap((id) => {
    const { category, keycode, name } = commandTable[id];
    const isHere = (groupByCategory[category] ?? "Insert") === group;
    return isHere && keycode && actionOfCommand(id) ? [{ action: keycode, name: translate(name) }] : [];
  });
}

function othersIn(group: string): ShortcutGroup["shortcuts"] {
  const names = Object.entries(otherNames[group] ?? {}) as [ShortcutActionId, string][];
  return names.map(([action, name]) => ({ action, name: translate(name) }));
}

function sortByName(shortcuts: ShortcutGroup["shortcuts"]): ShortcutGroup["shortcuts"] {
  return shortcuts.toSorted((a, b) => a.name.localeCompare(b.name, undefined, { sensitivity: "base", numeric: true }));
}
