/*
 * Narrows a list of notes by kind and by words in their names, and hands the result to the parent
 * through onFound. The query and the kind live in FastSession, so they outlast the component.
 * Names are not taken from the summaries: they are read from the collection once there is
 * something to search for, and until they are there a search gives undefined, which is not the
 * same as an empty list.
 */
import { type KeyboardEventHandler, type ReactElement, useEffect, useMemo, useRef } from "react";
import type { NoteSummary } from "#client/import_export/backup/listed_notes.ts";
import { namesOf } from "#client/model/merging/aliases.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { toSearchable } from "#client/runtime/values/remove_diacritics.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Select } from "#client/ui/controls/select.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { SidebarSearchIcon } from "#client/ui/icons/icons.ts";
import { isNewTab } from "#client/window/tabs/window_tabs.ts";

const { alzIvadoRequestedFilter, alzIvadoSearchQuery } = FastSession;

interface NoteFilterProps {
  notes: readonly NoteSummary[];
  /** Nothing until the names have been read. */
  onFound(notes: readonly NoteSummary[] | undefined): void;
  /** In the field for the name. */
  onKeyDown: KeyboardEventHandler<HTMLInputElement>;
}

/** Leaves the notes of one kind, or with these words in their names. Both are still there when one comes back. */
export function NoteFilter({ notes, onFound, onKeyDown }: NoteFilterProps): ReactElement {
  const query = alzIvadoSearchQuery.useHook();
  const kind = alzIvadoRequestedFilter.useHook() as Kind | "";
  const isSearching = query.trim() !== "";
  // Depends on whether there is a query, not on its text, so further letters don't read the names
  // again. A new list of notes does.
  const names = useAsync(async () => (isSearching ? readNames(notes) : undefined), [isSearching, notes]);
  const found = useMemo(() => {
    // The kind is itself the name of a field in the summary, so it serves directly as the key to
    // test.
    const ofKind = kind ? notes.filter((note) => note[kind]) : notes;
    if (!isSearching) return ofKind;
    const words = wordsOf(query);
    // Each word must occur somewhere in the names, in any order and also inside a longer word:
    // "bio cell" finds "cell biology". A note whose names were not found doesn't match.
    return names && ofKind.filter(({ number_id }) => words.every((word) => names.get(number_id)?.includes(word)));
  }, [notes, kind, names, isSearching, query]);
  // The parent must pass a function that stays the same between renders, as a state setter does. A
  // new one each time would run this after every render.
  useEffect(() => onFound(found), [found, onFound]);
  const field = useRef<HTMLInputElement>(null);
  const isNew = useReactive(() => isNewTab.get(), [], "isNewTab");
  useEffect(() => {
    if (isNew) field.current?.focus();
  }, [isNew]);
  const kinds = Object.entries(namesOfKinds()) as [Kind, string][];
  // One that all of them have chooses nothing. Looking through thousands of notes must not hold up the keys.
  const choosing = useMemo(() => {
    const names = Object.keys(namesOfKinds()) as Kind[];
    // With ten notes of which three are pinned, "Pinned" is a choice. With none or all ten pinned
    // it is not.
    return new Set(names.filter((each) => notes.some((n) => n[each]) && !notes.every((n) => n[each])));
  }, [notes]);
  // The kind in use stays on offer even if it no longer divides the notes, so that the user sees
  // it and can take it back.
  const offered = kinds.filter(([each]) => each === kind || choosing.has(each));
  return (
    <div className="flex items-center gap-3">
      <TextField
        ref={field}
        className="min-w-0 flex-1"
        icon={SidebarSearchIcon}
        aria-label={translate("Search by name")}
        placeholder={translate("Search by name")}
        value={query}
        onChange={(next) => alzIvadoSearchQuery.set(next)}
        onKeyDown={onKeyDown}
      />
      {offered.length > 0 && (
        <Select<Kind | "">
          aria-label={translate("Kind")}
          className="shrink-0"
          value={kind}
          onChange={(next) => alzIvadoRequestedFilter.set(next)}
          options={[
            { value: "", label: translate("All kinds") },
            ...offered.map(([value, label]) => ({ value, label })),
          ]}
        />
      )}
    </div>
  );
}

type Kind = Extract<keyof NoteSummary, `is_${string}`>;

/**
 * A function, so that the labels are translated when they are needed and not once at loading. A
 * kind that has no label here is not offered.
 */
const namesOfKinds = (): Partial<Record<Kind, string>> => ({
  is_folder: translate("Folders"),
  is_document: translate("Documents"),
  is_daily_doc: translate("Pages of days"),
  is_pdf: translate("PDFs and files"),
  is_audio_recording: translate("Recordings"),
  is_video: translate("Videos"),
  is_link: translate("Web pages"),
  is_tag: translate("Tags"),
  is_concept: translate("Concepts"),
  is_pinned: translate("Pinned"),
  is_empty: translate("Empty"),
});

const wordsOf = (query: string) => toSearchable(query).split(/\s+/).filter(Boolean);

async function readNames(notes: readonly NoteSummary[]): Promise<ReadonlyMap<number, string>> {
  const ids = notes.map(({ number_id }) => number_id);
  const zibs = await getZibCollection(currentKnowledgeBaseId()).findManyFromNumberIdsAsync(ids);
  // The line break keeps names apart: a searched word has no white space in it, so it can't match
  // the end of one name together with the start of the next.
  return new Map(zibs.map((zib) => [zib[X_NUMBER_ID]!, toSearchable(namesOf(zib).join("\n"))]));
}
