/*
 * Builds the entries for beginning something new, and opens what has been created. The list is put
 * together at each call, so it has the current language and the kinds registered by then. An event
 * hub lets other code ask for the menu without knowing the button that shows it.
 */
import { keyHintOf } from "#client/editor/keys/key_bindings.ts";
import { learningPlace } from "#client/learning/needs.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { translate } from "#client/runtime/translate.ts";
import { AddDocumentIcon, BookOpenTextIcon, FolderAddIcon } from "#client/ui/icons/icons.ts";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { type NewDocumentKind, newDocumentKinds } from "#client/ui/registries/new_document_kinds.ts";
import { tryOpenZibOverride } from "../routes/zib_overrides.ts";
import { openDocument, startDocument } from "./open_document.ts";

/** What can be begun. */
export function createMenu(): MenuEntry[] {
  return [
    {
      label: translate("New document"),
      artwork: AddDocumentIcon,
      shortcut: keyHintOf("AddDocument"),
      action: () => void startDocument(),
    },
    ...newDocumentKinds.all().map((kind) => ({
      label: kind.getLabel(),
      artwork: kind.icon,
      action: () => beginDocument(kind),
    })),
    { label: translate("New folder"), artwork: FolderAddIcon, action: () => void startDocument({ isFolder: true }) },
    { label: translate("Learn a file or link"), artwork: BookOpenTextIcon, action: () => learningPlace().begin?.() },
  ];
}

export async function beginDocument({ create }: NewDocumentKind): Promise<void> {
  const created = await create();
  // When create yields nothing, nothing is opened. An override gets the first try, and the
  // ordinary way is taken only if it declines; otherwise the document could be opened twice.
  if (created && !tryOpenZibOverride(created)) openDocument(created);
}

const createMenuWanted = new EventHub("open_create_menu");

/** Opens the menu at its button in the sidebar, for a tutorial that points at it. */
export const emitOpenCreateMenu = (): void => createMenuWanted.dispatchEvent();
export const onOpenCreateMenu = (handler: () => void): (() => void) => createMenuWanted.addListener(handler);
