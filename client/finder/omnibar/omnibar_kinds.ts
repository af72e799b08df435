import { translate } from "#client/runtime/translate.ts";
import type { SearchOptions } from "#client/search/search.ts";
import { isKindOfProgram, type ZibSearchInfo } from "#client/search/search_info.ts";

/** What the search field was opened for. */
export type OmnibarKind =
  | "search"
  | "move"
  | "merge"
  | "tag"
  | "remove-tag"
  | "publishToCommunity"
  | "ai-agent-context-document"
  | "add-documents-to-exam-deck"
  | "quickAddTarget";

export interface OmnibarRequest {
  kind: OmnibarKind;
  /** The notes to act on. None of them is offered. */
  zibIds?: readonly string[];
  /** The document or portal in which they are seen. */
  portalId?: string;
  onlyFolders?: boolean;
  /** With the move, nothing is left to be done about the notes. */
  finishesEditing?: boolean;
  /** What was chosen for the notes has happened to them. */
  onChanged?(): unknown;
  /** Only what stands below this note. */
  parentContextId?: string;
}

/** What the field asks for. */
export function promptOf({ kind, onlyFolders, parentContextId }: OmnibarRequest): string {
  switch (kind) {
    case "move":
      return translate("Move to…");
    case "merge":
      return translate("Merge into…");
    case "tag":
      return translate("Add a tag…");
    case "remove-tag":
      return translate("Remove a tag…");
    case "search":
      return parentContextId ? translate("Search below this bullet") : translate("Find a note");
    default:
      return onlyFolders ? translate("Choose a folder") : translate("Choose a document");
  }
}

export function searchOptionsOf(request: OmnibarRequest): SearchOptions {
  const { kind, parentContextId } = request;
  return {
    parentContextId,
    wantsNamed: true,
    filterFn: (entry) => searchFilterFn(entry, request),
    // Only as tags do they mean anything to people.
    filterPowerups: kind !== "tag",
    addNewZibPlaceholder: (kind === "search" || kind === "tag") && !parentContextId,
  };
}

/** Which notes can be chosen. */
function searchFilterFn(entry: ZibSearchInfo, { kind, zibIds = [], onlyFolders }: OmnibarRequest): boolean {
  switch (kind) {
    case "publishToCommunity":
    case "ai-agent-context-document":
      return entry.IS_DOCUMENT;
    case "add-documents-to-exam-deck":
      return entry.IS_DOCUMENT || entry.IS_FOLDER;
    case "quickAddTarget":
      return (!onlyFolders || entry.IS_FOLDER) && !zibIds.includes(entry.ZIB_ID);
    case "move":
      // Nothing can stand below itself.
      return !zibIds.includes(entry.ZIB_ID) && !entry.shown.path.some(({ zibId }) => zibIds.includes(zibId));
    case "tag":
      return !zibIds.includes(entry.ZIB_ID) && !isKindOfProgram(entry.POWERUP_CODE, entry.NUM_TYPE_CHILDREN_LAZY_CACHE);
    default:
      return !zibIds.includes(entry.ZIB_ID);
  }
}

/** What an empty list says, with what to do next. */
export function emptyTexts(
  { kind, parentContextId }: OmnibarRequest,
  hasQuery: boolean,
): { title: string; description?: string } {
  if (parentContextId && !hasQuery) return { title: translate("No children") };
  if (kind !== "add-documents-to-exam-deck") {
    if (!hasQuery && kind !== "remove-tag") return { title: translate("Type to search") };
    return { title: translate("No results"), description: hasQuery ? translate("Try a different search.") : undefined };
  }
  return hasQuery
    ? { title: translate("No matching documents or folders"), description: translate("Try a different search.") }
    : {
        title: translate("Find a document or folder"),
        description: translate("Search your notes to choose exam content."),
      };
}
