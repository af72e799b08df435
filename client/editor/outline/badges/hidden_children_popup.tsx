import { type KeyboardEvent, type ReactElement, useEffect, useState } from "react";
import type { PortalView } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { searchRows } from "#client/search/search.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { SidebarSearchIcon } from "#client/ui/icons/icons.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import { moveActiveIndex, type Suggestion, SuggestionList } from "#client/ui/popups/suggestion_list.tsx";
import { suggestionOfHit } from "../../references/note_hits.tsx";
import { hiddenChildrenIn } from "./hidden_children.ts";

interface HiddenChildrenPopupProps {
  anchor: Element;
  /** The line as the portal shows it. */
  view: PortalView;
  onClose(): void;
  onChoose(zibId: string): void;
  onAddAll(firstId: string): void;
}

interface Choice {
  zibId: string;
  suggestion: Suggestion;
}

export function HiddenChildrenPopup({
  anchor,
  view,
  onClose,
  onChoose,
  onAddAll,
}: HiddenChildrenPopupProps): ReactElement {
  const [query, setQuery] = useState("");
  const [activeIndex, setActiveIndex] = useState(0);
  const choices = useChoices(view, query);

  const onKeyDown = (event: KeyboardEvent) => {
    const next = moveActiveIndex(event.key, activeIndex, choices.length);
    if (next !== undefined) setActiveIndex(next);
    else if (event.key === "Enter" && choices[activeIndex]) onChoose(choices[activeIndex].zibId);
    else return;
    event.preventDefault();
  };

  return (
    <Popup
      anchor={anchor}
      onClose={onClose}
      placement="bottom-end"
      data-test="Hidden Children Popup"
      onKeyDown={onKeyDown}
    >
      <div className="w-[500px] max-w-full">
        <div className="flex items-center gap-2 p-2">
          <TextField
            icon={SidebarSearchIcon}
            value={query}
            onChange={setQuery}
            placeholder={translate("Type to search this bullet's children...")}
            aria-label={translate("Search below this bullet")}
            className="flex-1"
          />
          {!query && choices.length > 0 && (
            <Button onClick={() => onAddAll(choices[0].zibId)}>{translate("Add all")}</Button>
          )}
        </div>
        <SuggestionList
          suggestions={choices.map(({ suggestion }) => suggestion)}
          activeIndex={activeIndex}
          onActivate={setActiveIndex}
          onChoose={(index) => onChoose(choices[index].zibId)}
        />
      </div>
    </Popup>
  );
}

/** The hidden children, or what a search finds anywhere below the line. */
function useChoices(view: PortalView, query: string): readonly Choice[] {
  const [found, setFound] = useState<readonly Choice[]>([]);
  useEffect(() => {
    let isLatest = true;
    const search = async () => {
      const hits = await searchRows(query, { knowledgeBaseId: view.owner, parentContextId: view._id, numResults: 20 });
      const choices = hits.flatMap((hit) =>
        hit.type === "zib" ? [{ zibId: hit.zibId, suggestion: suggestionOfHit(hit) }] : [],
      );
      if (isLatest) setFound(choices);
    };
    if (query.trim()) void search();
    return () => {
      isLatest = false;
    };
  }, [view, query]);
  if (query.trim()) return found;
  return hiddenChildrenIn(view).map((child) => ({
    zibId: child._id,
    suggestion: { id: child._id, label: child.getKeyAsString() || translate("Untitled") },
  }));
}
