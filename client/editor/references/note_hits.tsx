/*
 * Turns hits of a search into rows of a suggestion list. A hit for a note yet to be created is
 * handled first, then a concealed one, and what remains gets its text, path and icon.
 */
import { translate } from "#client/runtime/translate.ts";
import { isConcealed, type SearchHit, type ZibHit } from "#client/search/search_hits.ts";
import {
  BulletIcon,
  FileIcon,
  FolderOneIcon,
  LockIcon,
  PlusIcon,
  TagIcon,
  TextDocumentIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import type { Suggestion } from "#client/ui/popups/suggestion_list.tsx";

/** With the back of a card: it may be what was searched for, and a cell of a column without a name has nothing else. */
export function shownTextOf({ text, valueText }: ZibHit): string {
  return [text, valueText].filter(Boolean).join(" → ") || translate("Untitled");
}

export function suggestionOfHit(hit: SearchHit): Suggestion {
  if (hit.type === "newZib") {
    return { id: "new", label: translate("Create “{{title}}”", { title: hit.text }), artwork: PlusIcon };
  }
  const { zibId, aliasId = "", path } = hit;
  // Decided before text and path are read, so neither reaches the row. The id joins note and
  // alias, which keeps rows for several names of one note apart.
  if (isConcealed(hit)) return { id: zibId + aliasId, label: translate("Private note"), artwork: LockIcon };
  return {
    id: zibId + aliasId,
    label: shownTextOf(hit),
    description: path.flatMap(({ text: name }) => name.trim() || []).join(" › "),
    artwork: iconOfHit(hit),
  };
}

/**
 * The order decides: a folder gets the folder icon even if it is also a document or has a tag, and
 * isFile counts for documents alone.
 */
function iconOfHit({ isDocument, isFile, isFolder, isTag }: ZibHit): Icon {
  if (isFolder) return FolderOneIcon;
  if (isDocument) return isFile ? FileIcon : TextDocumentIcon;
  return isTag ? TagIcon : BulletIcon;
}
