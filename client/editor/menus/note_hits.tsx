/*
 * Draws search hits as a scrollable list of suggestions. The component holds no state: its caller
 * owns the active index and is told when it moves or a row is chosen. A chosen index is looked up
 * in `hits` again, so the suggestions must keep the order and number of the hits.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import type { SearchHit } from "#client/search/search_hits.ts";
import { CircleIcon, FolderOneIcon, PlusIcon, TextDocumentIcon } from "#client/ui/icons/icons.ts";
import { type Suggestion, SuggestionList } from "#client/ui/popups/suggestion_list.tsx";

interface NoteHitsProps {
  hits: readonly SearchHit[];
  activeIndex: number;
  onActivate(index: number): void;
  onChoose(hit: SearchHit): void;
}

export function NoteHits({ hits, activeIndex, onActivate, onChoose }: NoteHitsProps): ReactElement {
  return (
    <div className="max-h-[360px] w-[400px] overflow-y-auto">
      <SuggestionList
        aria-label={translate("Notes")}
        suggestions={hits.map(toSuggestion)}
        activeIndex={activeIndex}
        onActivate={onActivate}
        onChoose={(index) => onChoose(hits[index])}
      />
    </div>
  );
}

function toSuggestion(hit: SearchHit): Suggestion {
  if (hit.type === "newZib") {
    return { id: "new", label: translate("Create “{{title}}”", { title: hit.text }), artwork: PlusIcon };
  }
  const { zibId, aliasId = "", text, path, isDocument, isFolder } = hit;
  // A note found by itself and again by an alias differs only in `aliasId`, so both ids are
  // joined.
  return {
    id: zibId + aliasId,
    label: text || translate("Untitled"),
    description: path.map((above) => above.text).join(" › "),
    artwork: isFolder ? FolderOneIcon : isDocument ? TextDocumentIcon : CircleIcon,
  };
}
