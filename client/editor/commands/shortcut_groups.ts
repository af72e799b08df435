/*
 * Sorts the actions that can have a key into the named groups of a list, and gives the shown name
 * of a single action. Listings come from the rows of the commands and then from a fixed table of
 * names; they are built at the first question and kept, untranslated. What can change meanwhile is
 * asked at each call of getShortcutGroups: whether cards are in use, and whether a command has an
 * action now. Names are translated on the way out, so inside the code groups are compared by their
 * English names.
 */
import { translate } from "#client/runtime/translate.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { type ShortcutActionId, shortcutActionIds } from "../keys/default_keys.ts";
import { addedCommands } from "./feature_commands.ts";
import { SlashMenuCategory } from "./slash_command.ts";
import { actionOfCommand, commandIds, rowOfCommand } from "./slash_command_controller.ts";

export interface ShortcutGroup {
  name: string;
  shortcuts: readonly ShortcutActionId[];
}

export interface ShortcutDisplayInfo {
  name: string;
  /** It is used where nobody writes, so it can have a key without Control or Alt. */
  takesPlainKeys: boolean;
}

/** The actions whose keys the user can see and choose: those that do something now. Reactive. */
export function getShortcutGroups(): ShortcutGroup[] {
  const usesCards = editingSettings.enableFlashcardFeatures.get();
  const isShown = (action: ShortcutActionId, group: string) => {
    const listing = listingOf(action);
    // An action without a listing fails at the first comparison, as undefined equals no group. A
    // listing without a command, as otherNames makes them, has no action to look up and passes the
    // second.
    if (listing?.group !== group || (listing.command && !actionOfCommand(listing.command))) return false;
    // With cards switched off, an action has to pass three tests: its group, its own id and the
    // conditions of the feature that brought its command.
    return usesCards || !(cardGroups.has(group) || otherCardActions.has(action) || isForCards(listing.command));
  };
  const groups = groupOrder.map((group) => ({
    name: translate(group),
    shortcuts: shortcutActionIds()
      .filter((action) => isShown(action, group))
      .sort(compareNames),
  }));
  // That of plugins tells also without any that their commands can have keys.
  return groups.filter(({ name, shortcuts }) => shortcuts.length > 0 || name === translate("Plugins"));
}

/** Features say so of the commands that they bring. */
function isForCards(command?: string): boolean {
  // Here flat evens out both shapes of when, a single name or a list of them, so "cards" is found
  // in either. A command that no feature has added leaves a list with undefined in it, and the
  // answer is false.
  return [command && addedCommands().get(command)?.row?.when].flat().includes("cards");
}

export function getShortcutDisplayInfo(action: ShortcutActionId): ShortcutDisplayInfo {
  // An action without a listing goes by its own id, which translate gets in place of a name.
  const { name = action, group = "" } = listingOf(action) ?? {};
  return { name: translate(name), takesPlainKeys: groupsOutsideText.has(group) };
}

function compareNames(a: ShortcutActionId, b: ShortcutActionId): number {
  const [nameA, nameB] = [getShortcutDisplayInfo(a).name, getShortcutDisplayInfo(b).name];
  // The numeric option puts "Tab 2" before "Tab 10", which a plain comparison of characters would
  // turn round. Base sensitivity lets case and accents count for nothing.
  return nameA.localeCompare(nameB, undefined, { sensitivity: "base", numeric: true });
}

/**
 * Taken out so that they can be computed keys below. The key is the text, not the name: TextStyle
 * stands for "Text Style & Formatting", which goes into the group "Text Style".
 */
const { AiTools, Debug, FlashcardConfiguration, HeadingsHighlights, Hierarchy, InsertFlashcard, TextStyle } =
  SlashMenuCategory;

/** All other categories insert something. */
const groupByCategory: Readonly<Record<string, string>> = {
  Navigate: "General",
  Document: "General",
  Settings: "General",
  [AiTools]: "General",
  [Debug]: "General",
  "Panes & Tabs": "Panes & Tabs",
  Plugins: "Plugins",
  [Hierarchy]: "Editing",
  [TextStyle]: "Text Style",
  [HeadingsHighlights]: "Headings & Highlights",
  [InsertFlashcard]: "Flashcards",
  [FlashcardConfiguration]: "Flashcards",
};
/**
 * The order of display, and also the full set: a group that is missing here isn't shown, even if
 * actions are listed under it. The names have to be spelled as in the two tables.
 */
const groupOrder = [
  "General",
  "From Other Programs",
  "Panes & Tabs",
  "Editing",
  "Text Style",
  "Headings & Highlights",
  "Insert",
  "Flashcards",
  "Practice Queue",
  "Drawing",
  "Plugins",
];
const groupsOutsideText: ReadonlySet<string> = new Set(["General", "Panes & Tabs", "Practice Queue", "Drawing"]);
const cardGroups: ReadonlySet<string> = new Set(["Flashcards", "Practice Queue"]);
/**
 * These are hidden one by one when cards are off, because their group can stay:
 * ImageOcclusionToggleForceRevealOtherClozes is listed under Drawing, where the pen and the eraser
 * remain.
 */
const otherCardActions: ReadonlySet<ShortcutActionId> = new Set([
  "OpenFlashcardsHome",
  "OpenGlobalQueue",
  "OpenEditLaterQueue",
  "MoveZibAndRemoveEditLater",
  "ImageOcclusionToggleForceRevealOtherClozes",
]);

/** Actions with keys that are no commands. Several have a second key beside the first. */
const otherNames: Readonly<Record<string, { readonly [Action in ShortcutActionId]?: string }>> = {
  General: {
    OpenOmnibarSlashCommands: "Commands",
    OpenCommandOmnibarSecondary: "Commands (second key)",
    OpenCreateMenu: "New Document or Folder",
    IncreaseLearningPagePlaybackRate: "Play a Video Faster",
    DecreaseLearningPagePlaybackRate: "Play a Video More Slowly",
  },
  "From Other Programs": {
    OperatingSystemQuickAdd: "Come to the Front With Quick Add",
    OperatingSystemFocus: "Come to the Front",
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
  Editing: {
    MoveToParent: "Move Bullet (second key)",
  },
  Insert: {
    AddLineBreak: "Line Break",
    InsertPortal: "Portal (second key)",
    InsertTag: "Tag at the Caret",
    ToggleLatexBlockMode: "Formula on a Line of Its Own",
  },
  Flashcards: {
    ClozeText: "Cloze (second key)",
    PracticeWithSRS: "Practice What Is Due in the Document",
    PracticeAll: "Practice the Whole Document",
    PracticeInOrder: "Practice the Document in Order",
  },
  "Practice Queue": {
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
    QueueAddTag: "Add Tag",
    QueueGoToZib: "Open in Its Document",
    QueuePreview: "Look at Its Document",
    QueueViewMetadata: "Information",
    QueueViewAncestors: "Where It Is",
    QueuePracticeBackwards: "Ask Backwards Too",
    QueuePractice: "Don't Practice This Card",
    QueueRevealMultipleChoiceAnswer: "Give Up a Choice",
    QueueCheckMultipleChoiceAnswer: "Check a Choice",
    QueueHighlightKeyInformation: "Highlight Key Information",
    QueueListCardForgotAll: "Forgot the Whole List",
    QueuePlayTTSFront: "Read the Question Aloud",
    QueuePlayTTSBack: "Read the Answer Aloud",
    QueueTTSStop: "Stop Reading Aloud",
  },
  Drawing: {
    SelectTool: "Select",
    PenTool: "Pen",
    HighlightTool: "Highlighter",
    EraseTool: "Eraser",
    TextTool: "Text",
    ShapeTool: "Shape",
    ArrowTool: "Arrow",
    CropTool: "Crop",
    OcclusionBoxTool: "Cover With a Box",
    OcclusionTapeTool: "Cover With Tape",
    PDFTextSelectTool: "Select Text in a PDF",
    PDFAreaSelectTool: "Highlight an Area of a PDF",
    HighlightReference: "Highlight in a PDF and Copy a Reference",
    HighlightNote: "Highlight in a PDF and Add a Note",
    CopyAsImageOrPlainText: "Copy From a PDF, as Text or Image",
    ImageOcclusionToggleForceRevealOtherClozes: "Cover All Parts of an Image, Ask One",
    ArrangeBringForward: "Bring Forward",
    ArrangeSendBackward: "Send Backward",
    ArrangeBringToFront: "Bring to Front",
    ArrangeSendToBack: "Send to Back",
  },
};

interface Listing {
  name: string;
  group: string;
  /**
   * Not set for the entries of otherNames, which are thus shown without a test for an action.
   */
  command?: string;
}

let listings: ReadonlyMap<ShortcutActionId, Listing> | undefined;

/** Where the list has the action, and under which name. Read once, when all features have brought their commands. */
function listingOf(action: ShortcutActionId): Listing | undefined {
  listings ??= readListings();
  return listings.get(action);
}

function readListings(): ReadonlyMap<ShortcutActionId, Listing> {
  const read = new Map<ShortcutActionId, Listing>();
  for (const command of commandIds()) {
    const { category, keycode, name } = rowOfCommand(command);
    // A feature's row that names no keycode gets "command:" and its id from rowOfCommand, so it is
    // listed too; a row of the fixed table without one is left out. A category that
    // groupByCategory doesn't know falls under "Insert". If two commands share a keycode, the
    // later one in commandIds replaces the earlier.
    if (keycode) read.set(keycode, { name, group: groupByCategory[category] ?? "Insert", command });
  }
  // Runs after the commands, so for an action that both name this entry wins, and its being shown
  // no longer depends on that command having an action.
  for (const [group, names] of Object.entries(otherNames)) {
    for (const [action, name = action] of Object.entries(names)) read.set(action as ShortcutActionId, { name, group });
  }
  return read;
}
