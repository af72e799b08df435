/*
 * Builds the menu of a document as a plain list, from conditions read at the moment of the call.
 * Entries that do not apply are spread in as empty arrays, which leaves no gaps. A caller can
 * replace the pinning and add entries about the place where the document is open; those of plugins
 * follow, before the last divider and the deletion. Several dialogs are imported when their entry
 * is chosen, so building the menu does not load them.
 */
import { showSetTagPopup } from "#client/finder/lazy_screens.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { contributionPoints } from "#client/plugins/host/contributions.ts";
import { practiseDocument } from "#client/queue/document_practice.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import {
  AddDocumentIcon,
  CheckIcon,
  DownloadIcon,
  LayersIcon,
  PaneAddRightIcon,
  PinIcon,
  PinOffIcon,
  PlusIcon,
  PrinterIcon,
  PuzzlePieceIcon,
  SidebarSearchIcon,
  SmilePlusIcon,
  TagIcon,
  TextDocumentIcon,
  TrashIcon,
} from "#client/ui/icons/icons.ts";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { Env } from "#libs/shared/env.ts";
import { pathOfOwnPage } from "../routes/zib_overrides.ts";
import { panes } from "../tabs/window_tabs.ts";
import { lockEntry } from "./document_read_only.ts";
import {
  isListedByStatus,
  isPinned,
  openDocument,
  openPageInNewTab,
  startDocument,
  togglePinned,
} from "./open_document.ts";

/**
 * The flag is a snapshot for the label and the icon, while the toggle runs at the press. A caller
 * who hands over undefined, as the top bar does to reach the positions, gets the default.
 */
interface Pinning {
  isPinned: boolean;
  toggle(): Promise<void>;
}

/** What can be done with a document from outside. It is pinned in the sidebar, if nothing else is said. */
export function documentMenu(
  zib: ZibObject,
  pinning: Pinning = { isPinned: isPinned(zib), toggle: () => togglePinned(zib) },
  /** For a document that is open: what is around it. */
  positions: readonly MenuEntry[] = [],
): MenuEntry[] {
  // Takes all cards, where the button in the top bar takes those that are due. It joins the list
  // further down if flashcards are switched on; that setting is read without tracking, so a change
  // shows when the menu is built again.
  const practice: MenuEntry = {
    label: translate("Practice All Cards"),
    artwork: LayersIcon,
    action: () => void practiseDocument(zib, "all"),
  };
  const tab = { label: translate("Open in New Tab"), artwork: PlusIcon, action: () => openPageInNewTab(zib) };
  return [
    // Phones have no tabs.
    ...(Env.mobile.mode.isPhone ? [] : [tab]),
    {
      label: pathOfOwnPage(zib) ? translate("Open its notes") : translate("Open Beside"),
      artwork: PaneAddRightIcon,
      // The same action under both labels: a document with a page of its own is opened here as
      // notes.
      action: () => openDocument(zib, { inNewPane: true }),
    },
    {
      label: translate("New Document Inside"),
      artwork: AddDocumentIcon,
      action: () => void startDocument({ folder: zib }),
    },
    ...(isTag(zib) ? [newTemplate(zib)] : []),
    ...(editingSettings.enableFlashcardFeatures.getNonReactive() ? [practice] : []),
    // Elsewhere tags stand above the lines.
    ...(Env.mobile.mode.isPhone ? [tagEntry(zib)] : []),
    "divider",
    {
      label: pinning.isPinned ? translate("Unpin") : translate("Pin"),
      artwork: pinning.isPinned ? PinOffIcon : PinIcon,
      hideInSlashMenu: true,
      action: () => void pinning.toggle(),
    },
    ...(isListedByStatus(zib) ? [statusEntry(zib)] : []),
    {
      label: translate("Icon"),
      artwork: SmilePlusIcon,
      action: async () => (await import("./icon_choice.tsx")).openDocumentIconPicker(zib),
    },
    ...(Env.mobile.mode.isPhone || zib.isExplicitFolder() ? [] : [textReferencesEntry(zib)]),
    {
      label: translate("Print"),
      artwork: PrinterIcon,
      // This is the function at the end of this module, which hides the browser's global of the
      // same name.
      action: () => print(zib),
    },
    {
      label: translate("Export"),
      artwork: DownloadIcon,
      // There it would stand before the command for all notes.
      hideInSlashMenu: true,
      action: async () =>
        (await import("#client/import_export/dialog/export_dialog.tsx")).openExportPopup(zib, zib.owner, false),
    },
    ...lockEntry(zib),
    ...positions,
    ...ofPlugins(zib),
    "divider",
    {
      label: translate("Delete"),
      artwork: TrashIcon,
      isDangerous: true,
      action: async () => (await import("./delete_document.ts")).deleteDocumentFromMenu(zib),
    },
  ];
}

/**
 * Either sign is enough: a document without the powerup counts as a tag as soon as one other has
 * it as its type.
 */
const isTag = (zib: ZibObject) => zib.hasPowerup(BuiltInPowerupCode.UsedAsTag) || zib.numTypeChildrenZib() > 0;

const newTemplate = (tag: ZibObject): MenuEntry => ({
  label: translate("New Template"),
  artwork: TextDocumentIcon,
  action: async () => (await import("#client/editor/outline/badges/new_template.ts")).openNewTemplate(tag),
});

const tagEntry = (zib: ZibObject): MenuEntry => ({
  label: translate("Tag"),
  artwork: TagIcon,
  action: () => showSetTagPopup([zib._id]),
});

const textReferencesEntry = (zib: ZibObject): MenuEntry => ({
  label: translate("Find Text References"),
  artwork: SidebarSearchIcon,
  action: async () => (await import("./text_references.ts")).findTextReferences(zib),
});

/**
 * Every status other than "Finished" offers to finish. The label is fixed when the menu is built,
 * the toggle works on the status at the press.
 */
const statusEntry = (zib: ZibObject): MenuEntry => ({
  label: zib.getDocumentStatus() === "Finished" ? translate("Mark as Draft") : translate("Mark as Finished"),
  artwork: CheckIcon,
  action: () => void zib.toggleDocumentStatus(),
});

/**
 * Plugins are handed the id of the document and not the object. What their action returns goes to
 * inBackground, since the menu does not wait for it.
 */
const ofPlugins = (zib: ZibObject): MenuEntry[] =>
  contributionPoints.MenuItem.getAll()
    .filter(({ location }) => location === "DocumentMenu")
    .map(({ action, name }) => ({
      label: name,
      artwork: PuzzlePieceIcon,
      action: () => inBackground(action({ zibId: zib._id })),
    }));

/** What is seen of it: the pages of a drawing, but the notes beside them while those are in use. */
async function print(zib: ZibObject): Promise<void> {
  const { focusedPane } = panes;
  // The prefix belongs to what the focused pane shows. If that pane shows one document and the
  // menu of another is used, the view is looked up without a prefix, or the wrong view could be
  // printed.
  const view = sourceViews.viewOf(zib, focusedPane?.zibId === zib._id ? focusedPane.prefix : undefined);
  // A view that cannot print itself falls back to printing the notes.
  if (view?.print) await view.print(zib);
  else (await import("#client/editor/printing/print_document.tsx")).printDocument(zib);
}
