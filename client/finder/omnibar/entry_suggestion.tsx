/*
 * Turns an omnibar entry into a row of the suggestion list. Places get an icon and their own text.
 * Everything else starts from the suggestion made for a hit, and a note that is not concealed gets
 * its label replaced by an excerpt with the matches in bold.
 */
import type { ReactElement } from "react";
import { shownTextOf, suggestionOfHit } from "#client/editor/references/note_hits.tsx";
import { DAILY_DOCUMENT_PLACEHOLDER, isConcealed } from "#client/search/search_hits.ts";
import { CalendarAltIcon, HouseIcon } from "#client/ui/icons/icons.ts";
import type { Suggestion } from "#client/ui/popups/suggestion_list.tsx";
import { excerpt, findMatchedParts } from "./matched_parts.ts";
import { isPlace, type OmnibarEntry } from "./omnibar_entries.ts";

/** How an entry looks in the list: its text with what was found in it, and below where it stands. */
export function suggestionOf(entry: OmnibarEntry, query: string): Suggestion {
  const group = entry.category;
  if (isPlace(entry)) {
    // A place has no note id, so its type serves as the row's id: each of the two is listed at
    // most once.
    const artwork = entry.type === DAILY_DOCUMENT_PLACEHOLDER ? CalendarAltIcon : HouseIcon;
    return { id: entry.type, label: entry.text, artwork, group };
  }
  const suggestion = { ...suggestionOfHit(entry), group };
  if (entry.type !== "zib" || isConcealed(entry)) return suggestion;
  return { ...suggestion, label: <Matched text={excerpt(shownTextOf(entry), query)} query={query} /> };
}

/**
 * For "ub", "Überfluss und Übel" gives bold parts at 0 and 14. The offset is the key because the
 * same text can match twice.
 */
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
