/*
 * Lists the children of a line in a popup and searches below the line once something is typed.
 * Typing sets the query of one lookup session, which calls findChoices and holds the hits; the
 * component draws them reactively. The pointer and the Enter key both end in onChoose with the id
 * of a note. What an empty query lists depends on whether the line stands in a portal.
 */
import { type KeyboardEvent, type ReactElement, useEffect, useState } from "react";
import type { PortalView } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import type { ZibHit } from "#client/search/search_hits.ts";
import { LookupSession, searchWhileTyping } from "#client/search/search_session.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { SidebarSearchIcon } from "#client/ui/icons/icons.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import { moveActiveIndex, type Suggestion, SuggestionList } from "#client/ui/popups/suggestion_list.tsx";
import { whenRecentWritingCanBeFound } from "../../menus/recent_writing.ts";
import { ZibTextView } from "../../note_views/zib_text_view.tsx";
import { suggestionOfHit } from "../../references/note_hits.tsx";
import { hiddenChildrenIn, isInPortal, isLine } from "./hidden_children.ts";

interface HiddenChildrenPopupProps {
  anchor: Element;
  /** The line as the portal shows it. */
  view: PortalView;
  onClose(): void;
  /**
   * Returns a promise so that Enter can hold the keys until the choice has been carried out.
   */
  onChoose(zibId: string): Promise<void>;
  onAddAll(firstId: string): void;
}

interface Choice extends Suggestion {
  zibId: string;
}

/** Who has more searches among them. */
const MOST_LISTED = 100;

export function HiddenChildrenPopup({
  anchor,
  view,
  onClose,
  onChoose,
  onAddAll,
}: HiddenChildrenPopupProps): ReactElement {
  // Made in the initializer of the state, so that drawing again keeps the same session and its
  // hits. It also keeps the view of the first render.
  const [session] = useState(() => {
    const lookup = new LookupSession(
      (text) => findChoices(view, text as string),
      whenRecentWritingCanBeFound(view.owner),
    );
    // The empty query is set at once, so the children are looked up before anything is typed.
    lookup.setQuery("");
    return lookup;
  });
  const [query, setQuery] = useState("");
  const [activeIndex, setActiveIndex] = useState(0);
  const { hits: choices, isSearching } = useReactive(() => session.state.get(), [session], "HiddenChildrenPopup");
  // Ends the session when the popup goes.
  useEffect(() => () => session.dispose(), [session]);

  // Waits for the hits of the latest query, so that Enter pressed right after typing does not
  // choose from an older list. The index is the one of the render in which the key was pressed;
  // where the list has nothing at it, nothing is chosen.
  const chooseWhenFound = async () => {
    const choice = (await session.settled())[activeIndex];
    if (choice) await onChoose(choice.zibId);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes, Enter and the arrows belong to it.
    if (event.nativeEvent.isComposing) return;
    const next = moveActiveIndex(event.key, activeIndex, choices.length);
    // Compared with undefined because 0, the first entry, is a valid index.
    if (next !== undefined) setActiveIndex(next);
    else if (event.key === "Enter") void holdingKeys(chooseWhenFound);
    else return;
    // Reached just for keys that were used here; others return above and keep their usual effect
    // in the field.
    event.preventDefault();
  };

  return (
    <Popup
      anchor={anchor}
      onClose={onClose}
      placement="bottom-end"
      aria-label={translate("Hidden children")}
      data-test="Hidden Children Popup"
    >
      <div className="hierarchy-editor__hidden-children w-[500px] max-w-full">
        <div className="hierarchy-editor__hidden-children__search flex items-center gap-2 p-2 pb-0.5">
          <TextField
            icon={SidebarSearchIcon}
            value={query}
            onChange={(next) => {
              // The mark goes back to the first entry, as the new list may be shorter: index 7
              // would point at nothing among 3 hits.
              setQuery(next);
              setActiveIndex(0);
              session.setQuery(next);
            }}
            onKeyDown={onKeyDown}
            placeholder={translate("Type to search this bullet's children...")}
            aria-label={translate("Search below this bullet")}
            className="flex-1"
          />
          {!query && choices.length > 0 && isInPortal(view) && (
            <Button onClick={() => onAddAll(choices[0].zibId)}>{translate("Add all")}</Button>
          )}
        </div>
        <div className="hierarchy-editor__hidden-children__list max-h-80 overflow-y-auto">
          {choices.length > 0 ? (
            <SuggestionList
              suggestions={choices}
              activeIndex={activeIndex}
              onActivate={setActiveIndex}
              onChoose={(index) => void onChoose(choices[index].zibId)}
            />
          ) : (
            <div className="px-3.5 py-3 zq-clr-content-tertiary">
              {isSearching ? "\u00a0" : query ? translate("No results") : translate("No children")}
            </div>
          )}
        </div>
      </div>
    </Popup>
  );
}

/** The hidden children, or what a search finds anywhere below the line. */
async function findChoices(view: PortalView, query: string): Promise<Choice[]> {
  if (query.trim() === "") {
    // Awaited for a portal too, because hiddenChildrenIn reads the children without waiting for
    // them.
    const children = await view.childrenZibAsync();
    // In a document all children that count as lines are listed, open or not. The cut comes after
    // the filter, so of 130 children with 10 that are no lines, 100 of the 120 are listed.
    return (isInPortal(view) ? hiddenChildrenIn(view) : children.filter(isLine)).slice(0, MOST_LISTED).map((child) => ({
      id: child._id,
      zibId: child._id,
      label: (
        <ZibTextView
          zib={child}
          className="font-normal"
          dontBold
          singleLine
          renderSmallImages
          preventClickingZibReferences
        />
      ),
    }));
  }
  const hits = await searchWhileTyping(query, {
    knowledgeBaseId: view.owner,
    parentContextId: view._id,
    numResults: 20,
  });
  // Hits of other kinds are dropped after the search has counted them: with 20 hits of which 3 are
  // no notes, 17 are listed.
  return hits
    .filter((hit): hit is ZibHit => hit.type === "zib")
    .map((hit) => ({ ...suggestionOfHit(hit), zibId: hit.zibId }));
}
