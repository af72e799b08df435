import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { DAILY_DOCUMENT_PLACEHOLDER } from "#client/search/search_hits.ts";
import {
  CalendarAltIcon,
  CircleIcon,
  FolderOneIcon,
  HouseIcon,
  PlusIcon,
  TextDocumentIcon,
} from "#client/ui/icons/icons.ts";
import type { Suggestion } from "#client/ui/popups/suggestion_list.tsx";
import { excerpt, findMatchedParts } from "./matched_parts.ts";
import type { OmnibarEntry } from "./omnibar_entries.ts";

/** How an entry looks in the list: its text with what was found in it, and below where it stands. */
export function suggestionOf(entry: OmnibarEntry, query: string): Suggestion {
  const group = entry.category;
  if (entry.type === "newZib") {
    return { id: "new", label: translate("Create “{{title}}”", { title: entry.text }), artwork: PlusIcon, group };
  }
  if (entry.type !== "zib") {
    const artwork = entry.type === DAILY_DOCUMENT_PLACEHOLDER ? CalendarAltIcon : HouseIcon;
    return { id: entry.type, label: entry.text, artwork, group };
  }
  const { zibId, aliasId = "", text, valueText, path, isDocument, isFolder } = entry;
  const shown = [text, valueText].filter(Boolean).join(" → ");
  return {
    id: zibId + aliasId,
    label: shown ? <Matched text={excerpt(shown, query)} query={query} /> : translate("Untitled"),
    description: path.map((above) => above.text).join(" › "),
    artwork: isFolder ? FolderOneIcon : isDocument ? TextDocumentIcon : CircleIcon,
    group,
  };
}

function Matched({ text, query }: { text: string; query: string }): ReactElement {
  return (
    <span className="font-normal">
      {findMatchedParts(text, query).map((part) =>
        part.isMatch ? (
          <b key={part.start} className="font-semibold">
            {part.text}
          </b>
        ) : (
          part.text
        ),
      )}
    </span>
  );
}
