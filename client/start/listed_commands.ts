/*
 * Turns what other parts of the window already know into slash commands: the menu of the document
 * at hand, routes, kinds of new documents, plugin items, settings and text size. One exported
 * function joins the groups in a fixed order, and nothing is kept between calls, so a list shows
 * how things stood when it was made. Settings are read without subscribing to them, so a change
 * appears with the next list. A group whose condition fails is simply empty, and the work of a
 * command begins only when its action runs.
 */
import type { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import type { SlashCommand } from "#client/editor/commands/slash_command.ts";
import { contributionPoints, getPluginCommandId } from "#client/plugins/host/contributions.ts";
import { translate } from "#client/runtime/translate.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { PuzzlePieceIcon, SettingsIcon, TrashIcon } from "#client/ui/icons/icons.ts";
import { settingsPage } from "#client/ui/needs.ts";
import type { MenuEntry, MenuOption } from "#client/ui/popups/menu.tsx";
import { newDocumentKinds } from "#client/ui/registries/new_document_kinds.ts";
import { beginDocument } from "#client/window/documents/create_menu.ts";
import { documentMenu } from "#client/window/documents/document_menu.ts";
import { router } from "#client/window/routes/page_router.ts";
import { pageBridge } from "#libs/shared/page_bridge.ts";

/** Commands that stand in no table, because a menu or the routes know them already. */
export function listedCommands(lookup: CommandLookup): SlashCommand[] {
  return [
    ...getDocumentCommands(lookup),
    ...getSiteMapCommands(),
    getSettingsCommand(),
    ...getZoomCommands(),
    ...getCreationCommands(),
    ...getPluginCommands(),
  ];
}

function getPluginCommands(): SlashCommand[] {
  return contributionPoints.ZibMenuItem.getAll().map((item) => ({
    id: getPluginCommandId(item.pluginId, item.id),
    name: item.name,
    category: translate("Plugins"),
    icon: PuzzlePieceIcon,
    quickCode: "",
    keywords: item.pluginId,
    action: () => inBackground(item.action()),
  }));
}

/** Among commands for a line, a bare "Delete" would be taken for one of them. */
function getDocumentCommands({ document }: CommandLookup): SlashCommand[] {
  // A lookup without a document gives no commands here, as both the menu and the trash link are
  // made for one.
  if (!document) return [];
  // What was deleted from it.
  const itsTrash: MenuOption = {
    label: translate("Trash"),
    artwork: TrashIcon,
    // The document's id goes into the query; the route itself gets no parameters.
    action: () => router.go("Trash", {}, { zibId: document._id }),
  };
  // Submenus are opened up by one level: an entry with options gives way to its usable ones. A
  // menu of Share and Export, where Export holds PDF and a disabled Word, yields Share, PDF and
  // Trash.
  return usableOptions([...documentMenu(document), itsTrash])
    .flatMap((option) => (option.options ? usableOptions(option.options) : [option]))
    .flatMap(({ label, artwork, action }) => {
      // The label becomes part of the name, so it has to be plain text. A submenu inside a submenu
      // has no further opening up, and is dropped here if it has no action of its own.
      if (!action || typeof label !== "string") return [];
      // This serves as the id too, so the id follows the language: in English, "Trash" becomes
      // "Trash (Document)".
      const name = translate("{{label}} (Document)", { label });
      return {
        id: name,
        name,
        category: "Document",
        icon: artwork,
        quickCode: "",
        keywords: "",
        // Wrapped so that arguments given to a command do not reach the action of the menu.
        action: () => action(),
      };
    });
}

function usableOptions(entries: readonly MenuEntry[]): MenuOption[] {
  // A menu also holds entries without a label, which cannot become commands. As this runs before
  // submenus are opened up, a disabled or hidden submenu takes all its options with it.
  const options = entries.filter((entry) => typeof entry === "object" && "label" in entry);
  return options.filter(({ disabled, hideInSlashMenu }) => !disabled && !hideInSlashMenu);
}

/** What the menu beside "New document" makes. */
function getCreationCommands(): SlashCommand[] {
  return newDocumentKinds.all().map((kind) => ({
    id: `create:${kind.getLabel()}`,
    name: kind.getLabel(),
    category: "Document",
    icon: kind.icon,
    quickCode: "",
    keywords: "create add",
    isOmnibarOnly: true,
    action: () => beginDocument(kind),
  }));
}

/** Pages that have no key of their own, and so no row in the table. */
function getSiteMapCommands(): SlashCommand[] {
  const usesCards = editingSettings.enableFlashcardFeatures.getNonReactive();
  const pages = [
    { route: "Search", name: translate("Search Page"), keywords: "find all results" },
    { route: "Tags", name: translate("Tags"), keywords: "all labels pinned new create templates" },
    ...(UserDataStore.enableTodoPage.getNonReactive()
      ? [{ route: "Todos", name: translate("To-dos"), keywords: "tasks due open done" }]
      : []),
    { route: "Next.home", name: translate("Courses"), keywords: "classes lectures study exams semester" },
    { route: "Next.aiTutor", name: translate("Study with Zibby"), keywords: "ai tutor pdf learn home ask" },
    { route: "LearningHub", name: translate("How learning works"), keywords: "guide tips spaced repetition" },
    { route: "Trash", name: translate("Trash"), keywords: "deleted removed restore recover" },
    ...(usesCards ? [{ route: "Flashcards.streak", name: translate("Streak History"), keywords: "days goal" }] : []),
  ];
  // Routes the router does not know are left out, so a build without a feature does not offer its
  // page.
  return pages
    .filter(({ route }) => router.has(route))
    .map(({ route, ...texts }) => ({
      ...texts,
      id: route,
      category: "Navigate",
      quickCode: "",
      isOmnibarOnly: true,
      // No parameters are passed, so only routes that can do without them belong in the list
      // above.
      action: () => router.go(route),
    }));
}

/** Few people look into the menu of the window, where these stand too. */
function getZoomCommands(): SlashCommand[] {
  // Without a bridge to a host there is no zoom to offer, and the group stays empty.
  if (!pageBridge()) return [];
  const command = (id: string, name: string, levels: 1 | -1): SlashCommand => ({
    id,
    name,
    category: "Settings",
    icon: SettingsIcon,
    quickCode: "",
    keywords: "text size font larger smaller bigger",
    isOmnibarOnly: true,
    action: async () => (await import("#client/window/screen/text_size.ts")).changeTextSize(levels),
  });
  return [
    command("zoomWindowIn", translate("Zoom In: Larger Text"), 1),
    command("zoomWindowOut", translate("Zoom Out: Smaller Text"), -1),
  ];
}

/** There at once: its panes and rows are listed when they have loaded. */
function getSettingsCommand(): SlashCommand {
  return {
    id: "Settings",
    name: translate("Settings"),
    category: "Navigate",
    icon: SettingsIcon,
    quickCode: "",
    keywords: "preferences options",
    isOmnibarOnly: true,
    action: () => settingsPage().open(),
  };
}
