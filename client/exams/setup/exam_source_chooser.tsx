/*
 * Lets the user find a document or folder by typing and hands the chosen one to the caller. Text
 * goes to one lookup session, whose hits come back through reactive state and fill the list. Arrow
 * keys or the pointer move the active place; Enter or a click loads the note behind a hit and
 * passes it to onChoose.
 */
import { type KeyboardEvent, type ReactElement, useEffect, useState } from "react";
import { whenRecentWritingCanBeFound } from "#client/editor/menus/recent_writing.ts";
import { suggestionOfHit } from "#client/editor/references/note_hits.tsx";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import type { ZibHit } from "#client/search/search_hits.ts";
import type { ZibSearchInfo } from "#client/search/search_info.ts";
import { LookupSession, searchWhileTyping } from "#client/search/search_session.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { moveActiveIndex, SuggestionList } from "#client/ui/popups/suggestion_list.tsx";

const NUM_RESULTS = 20;
const isDocumentOrFolder = ({ IS_DOCUMENT, IS_FOLDER }: ZibSearchInfo): boolean => IS_DOCUMENT || IS_FOLDER;

/** The document or folder that an exam is on. */
export function ExamSourceChooser({ onChoose }: { onChoose(source: ZibObject): void }): ReactElement {
  const [query, setQuery] = useState("");
  const [activeIndex, setActiveIndex] = useState(0);
  // Kept in state so that one session lasts as long as the component. One made in each render
  // would lose its hits with every letter.
  const [session] = useState(
    () =>
      new LookupSession(async (text) => {
        const hits = await searchWhileTyping(text, { numResults: NUM_RESULTS, filterFn: isDocumentOrFolder });
        // This runs after the limit on results, so the list can be shorter than that limit.
        return hits.filter((hit) => hit.type === "zib");
      }, whenRecentWritingCanBeFound()),
  );
  useEffect(() => () => session.dispose(), [session]);
  const { hits, isSearching, query: answered } = useReactive(() => session.state.get(), [session], "ExamSourceChooser");
  const choose = async (hit: ZibHit | undefined) => {
    // Where there is no hit, or its note is not found, nothing is chosen and the chooser stays as
    // it is.
    const source = hit && (await getZibCollection(currentKnowledgeBaseId()).findOneAsync(hit.zibId));
    if (source) onChoose(source);
  };
  // Enter may come before the hits for the latest letters. So this waits for the session and takes
  // the place from its answer, not from the list on screen. A place past the end gives undefined,
  // which choose ignores.
  const chooseWhenFound = async () => choose((await session.settled())[activeIndex]);
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes a word, Enter and the arrows belong to it.
    if (event.nativeEvent.isComposing) return;
    const next = moveActiveIndex(event.key, activeIndex, hits.length);
    // Keys that neither move nor choose keep their default effect, or nobody could type.
    if (next === undefined && event.key !== "Enter") return;
    event.preventDefault();
    if (next !== undefined) setActiveIndex(next);
    // The next keys would ask for something else.
    else if (query.trim() !== "") void holdingKeys(chooseWhenFound);
  };
  const isEmpty = query.trim() === "";
  const label = translate("Find a document or folder");
  return (
    <div className="flex h-[360px] max-h-[calc(100vh-180px)] flex-col gap-2">
      <TextField
        autoFocus
        aria-label={label}
        placeholder={label}
        value={query}
        onChange={(text) => {
          setQuery(text);
          // New text brings other hits, so an old place would point at an unrelated one.
          setActiveIndex(0);
          // Blank text is not sent, so the session may still hold earlier hits. The view therefore
          // tests isEmpty before it looks at them.
          if (text.trim() !== "") session.setQuery(text);
        }}
        onKeyDown={onKeyDown}
      />
      <div className="min-h-0 flex-1 overflow-y-auto">
        {isEmpty ? (
          <EmptyState title={label}>{translate("Search your notes to choose exam content.")}</EmptyState>
        ) : hits.length > 0 ? (
          <SuggestionList
            aria-label={translate("Results")}
            suggestions={hits.map((hit, index) => ({
              ...suggestionOfHit(hit),
              shortcut: index === activeIndex ? "Enter" : undefined,
            }))}
            activeIndex={activeIndex}
            onActivate={setActiveIndex}
            onChoose={(index) => void choose(hits[index])}
          />
        ) : (
          answered !== "" &&
          !isSearching && (
            <EmptyState title={translate("No matching documents or folders")}>
              {translate("Try a different search.")}
            </EmptyState>
          )
        )}
      </div>
    </div>
  );
}
