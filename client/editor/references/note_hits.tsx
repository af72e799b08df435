import { translate } from "#client/runtime/translate.ts";
import { isConcealed, type SearchHit } from "#client/search/search_hits.ts";
import { CircleIcon, FolderOneIcon, LockIcon, PlusIcon, TextDocumentIcon } from "#client/ui/icons/icons.ts";
import type { Suggestion } from "#client/ui/popups/suggestion_list.tsx";

export function suggestionOfHit(hit: SearchHit): Suggestion {
  if (hit.type === "newZib") {
    return { id: "new", label: translate("Create “{{title}}”", { title: hit.text }), artwork: PlusIcon };
  }
  const { zibId, aliasId = "", text, path, isDocument, isFolder } = hit;
  if (isConcealed(hit)) return { id: zibId + aliasId, label: translate("Private note"), artwork: LockIcon };
  return {
    id: zibId + aliasId,
    label: text || translate("Untitled"),
    description: path.flatMap(({ text: name }) => name.trim() || []).join(" › "),
    artwork: isFolder ? FolderOneIcon : isDocument ? TextDocumentIcon : CircleIcon,
  };
}
