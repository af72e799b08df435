/*
 * Draws the page of all notes with its counts, filter and rows, and the button for a new document
 * in the top bar. The summaries come from one question to the graph. The page sorts them, gives
 * them to the filter and keeps in its state what the filter reports back. Each row then reads its
 * own note from the collection for the title, the icon and the folder. Without any notes the page
 * invites to write, or tells how the first fetch is going.
 */
import {
  type ReactElement,
  type KeyboardEvent as ReactKeyboardEvent,
  useEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { useKeyHint } from "#client/editor/keys/key_bindings.ts";
import { isListed, type NoteSummary } from "#client/import_export/backup/listed_notes.ts";
import type { RecordedWrite } from "#client/model/undo/undo_history.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { knowledgeBaseLoadingState, syncStatusOf } from "#client/storage/sync/sync_status.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { Page, PageTitle } from "#client/ui/display/page.tsx";
import { editedWhen } from "#client/ui/display/time_words.ts";
import { useDelayedFlag } from "#client/ui/hooks/use_delayed_flag.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ConceptIcon, FileIcon, PlusIcon, TagIcon } from "#client/ui/icons/icons.ts";
import { FolderWithCardsIllustration } from "#client/ui/illustrations/folder_with_cards.tsx";
import { usePageUndo } from "#client/ui/registries/page_undo.ts";
import { documentMenu } from "#client/window/documents/document_menu.ts";
import { startDocument } from "#client/window/documents/open_document.ts";
import { useGraphAnswer } from "#client/window/documents/use_graph_answer.ts";
import { iconOf } from "#client/window/looks/note_look.ts";
import { router } from "#client/window/routes/page_router.ts";
import { textOfSync } from "#client/window/sync_status/sync_words.ts";
import { noteSummaries } from "./note_summaries.ts";
import { NoteRow, RowList } from "./row_list.tsx";

/**
 * Until the code of the filter has arrived, an empty box of fixed height holds its place above the
 * rows.
 */
const NoteFilter = lazyComponent(async () => (await import("./note_filter.tsx")).NoteFilter, <div className="h-8" />);

/** Times are known to the minute, and an edit must not look older than it is. */
const END_OF_MINUTE_MS = 59_999;

/** All notes, the last edited first. */
export function NotesPage(): ReactElement {
  const notes = useGraphAnswer(noteSummaries);
  // filter makes a new array, so the sorting in place doesn't touch the answer, which other users
  // of the same question may hold.
  const listed = useMemo(() => notes?.filter(isListed).sort(byLastEdit), [notes]);
  const isFetching = useReactive(() => knowledgeBaseLoadingState().loading, [], "knowledgeBaseLoadingState");
  // Makes the same test as the filter does, on the same session values. With nothing to filter,
  // the page can show the full list without waiting for a report.
  const isFiltered = useReactive(
    () => FastSession.alzIvadoSearchQuery.get().trim() !== "" || FastSession.alzIvadoRequestedFilter.get() !== "",
    [],
    "isFiltered",
  );
  // Undefined until the filter has reported, and also when it reports that the names are still to
  // be read.
  const [found, setFound] = useState<readonly NoteSummary[]>();
  const list = useRef<HTMLDivElement>(null);
  usePageUndo(hasDeletedDocument);
  useEffect(() => {
    // Who comes here by a key has the focus nowhere.
    const enterList = (event: KeyboardEvent) => {
      // Only when nothing has the focus. An arrow pressed in a field or on a row belongs to that
      // element.
      if (event.key !== "ArrowDown" || event.target !== document.body) return;
      event.preventDefault();
      list.current?.querySelector("button")?.focus();
    };
    addEventListener("keydown", enterList);
    return () => removeEventListener("keydown", enterList);
  }, []);
  const leaveFilter = (event: ReactKeyboardEvent<HTMLInputElement>) => {
    // While an input method composes a word, Enter and the arrows serve to choose among its
    // suggestions and must not leave the field.
    if (event.nativeEvent.isComposing) return;
    // The rows are the buttons of the list. If there are none, the optional calls below do
    // nothing.
    const firstRow = list.current?.querySelector("button");
    if (event.key === "ArrowDown") {
      event.preventDefault();
      firstRow?.focus();
    } else if (event.key === "Enter" && event.currentTarget.value.trim() !== "") firstRow?.click();
  };
  // The returns stand below the hooks, since React needs the same hooks in the same order at each
  // render.
  if (!listed) return <div />;
  // Looks at the full list and not at the filtered one: a search without a match must not look
  // like having no notes.
  if (listed.length === 0) return isFetching ? <FirstFetch /> : <FirstNote />;
  // While a filter is on and its result is undefined, neither the rows nor "Nothing found" appear,
  // so the page doesn't claim too early that there is no match.
  const shown = isFiltered ? found : listed;
  return (
    <Page>
      <PageTitle>{translate("All notes")}</PageTitle>
      <p className="mt-1.5 mb-4 flex gap-3.5 text-ui leading-6 zq-clr-content-tertiary">
        <Counts notes={listed} />
      </p>
      <NoteFilter notes={listed} onFound={setFound} onKeyDown={leaveFilter} />
      <div className="mt-4">
        {shown?.length === 0 && <p className="text-ui zq-clr-content-tertiary">{translate("Nothing found")}</p>}
        {shown && shown.length > 0 && (
          <RowList
            ref={list}
            count={shown.length}
            renderRow={(index) => <Note key={shown[index].number_id} note={shown[index]} isFirst={index === 0} />}
          />
        )}
      </div>
    </Page>
  );
}

/** As many rows as most windows show. */
const FIRST_ROWS = 40;

/** So that the first rows, and those beside them in the sidebar, have their titles when they appear. */
export async function readFirstTitles(notes: readonly NoteSummary[], idsInSidebar: readonly string[]): Promise<void> {
  const collection = getZibCollection(currentKnowledgeBaseId());
  // Has the same filter and order as the page, or the notes read ahead would not be the ones in
  // its first rows.
  const first = notes.filter(isListed).sort(byLastEdit).slice(0, FIRST_ROWS);
  await Promise.all([
    collection.findManyFromNumberIdsAsync(first.map(({ number_id }) => number_id)),
    collection.findManyAsync(idsInSidebar.slice(0, FIRST_ROWS)),
  ]);
}

/** Lines that were deleted in a document would come back unseen. */
function hasDeletedDocument({ before, after }: RecordedWrite): boolean {
  // A write with nothing after it is a removal. It counts only if the removed record carried the
  // Document powerup, so the removal of a plain line gives false, and so does a write that merely
  // changes a document.
  const powerups = (before as ZibDocument | undefined)?.[ZibFieldKeys.APPLIED_POWERUPS];
  return !after && powerups?.[BuiltInPowerupCode.Document]?.v === true;
}

/** Tags, and notes that a reference has made, stand at the top level without being documents. */
function Counts({ notes }: { notes: NoteSummary[] }): ReactElement {
  // Of 12 notes with 9 documents this makes "9 documents" and "3 other notes". With no others,
  // their count and the link to the tags are both left out.
  const documents = notes.filter(({ is_document }) => is_document).length;
  const others = notes.length - documents;
  return (
    <>
      <span>
        {documents === 1 ? translate("1 document") : translate("{{count, number}} documents", { count: documents })}
      </span>
      {others > 0 && (
        <span>
          {others === 1 ? translate("1 other note") : translate("{{count, number}} other notes", { count: others })}
        </span>
      )}
      {others > 0 && (
        <button
          type="button"
          className="rounded-xs underline-offset-2 transition-colors hover:zq-clr-content-primary hover:underline"
          onClick={() => router.go("Tags")}
        >
          {translate("Tags")}
        </button>
      )}
    </>
  );
}

/**
 * One row of the list. For the time, the estimate is moved to the end of its minute: 600,000 ms is
 * shown as 659,999 ms, so an edit made late in that minute doesn't seem almost a minute older.
 */
function Note({ note, isFirst }: { note: NoteSummary; isFirst: boolean }): ReactElement {
  const { number_id, is_document, is_folder } = note;
  const { zib, folder, isTag } = useReactive(
    () => {
      // Undefined until the note has been read. The row then stands without a title and is drawn
      // again when the note is there.
      const [found] = getZibCollection(currentKnowledgeBaseId()).findManyFromNumberIdsAsyncReactive([number_id]);
      // Not always the parent: between them may stand a table, which has the name of its own first column.
      const folder = found?.firstAncestorMatchingPredicateAsyncReactive((zib) => zib.isTaggedAsDocument());
      // A document never counts as a tag, even if other notes are tagged with it. For the rest,
      // the flag in the summary or at least one note of this type is enough, but only once the
      // note itself has been read.
      const isTag = !is_document && !!found && (note.is_tag || found.numTypeChildrenZib() > 0);
      // If the nearest document above is a powerup, no folder is named.
      return { zib: found, folder: folder?.isPowerup() ? undefined : folder, isTag };
    },
    [note],
    "note",
  );
  const NoteIcon = is_document ? iconOf(zib, is_folder) : isTag ? TagIcon : ConceptIcon;
  return (
    <NoteRow zib={zib} isFirst={isFirst} menu={documentMenu}>
      <NoteIcon size={16} />
      <span className="min-w-0 flex-1 truncate font-medium">{zib && titleOrUntitled(zib)}</span>
      <span className="max-w-[30%] truncate text-sm zq-clr-content-tertiary @max-[400px]:hidden">
        {folder && titleOrUntitled(folder)}
      </span>
      <span className="min-w-[90px] shrink-0 text-end text-sm zq-clr-content-tertiary @max-[400px]:hidden">
        {editedWhen(note.updated_at_estimate + END_OF_MINUTE_MS)}
      </span>
    </NoteRow>
  );
}

/** Times are known to the minute; of notes with the same one the newer comes first. */
function byLastEdit(one: NoteSummary, other: NoteSummary): number {
  // Equal times give 0, which passes on to the ids: of notes 7 and 9 edited in the same minute, 9
  // comes first. The order is thus settled for any two different notes, and rows don't change
  // places between renders.
  return other.updated_at_estimate - one.updated_at_estimate || other.number_id - one.number_id;
}

/** The connection takes a moment at each start. */
const CONNECTS_MS = 4000;

/** On a new device: the notes are on their way, or what keeps them from coming. */
function FirstFetch(): ReactElement {
  const trouble = useReactive(() => syncStatusOf()?.trouble, [], "syncTrouble");
  // The hook must stand to the left of &&, or it would be skipped whenever there is no trouble,
  // and React would see a different number of hooks. Trouble in the first four seconds still shows
  // the spinner, and so does a long wait without trouble.
  const isStuck = useDelayedFlag(CONNECTS_MS) && trouble !== undefined;
  return (
    <EmptyState
      className="mt-[8vh]"
      picture={isStuck ? undefined : <Spinner className="zq-clr-content-accent" />}
      title={isStuck ? textOfSync(trouble) : translate("Getting your notes")}
      action={<NewDocumentButton shortcut={useKeyHint("AddDocument")} />}
    >
      {!isStuck
        ? translate("They appear here as they arrive. You can write meanwhile.")
        : trouble === "blocked"
          ? translate(
              "Your notes come here in another network, or once it lets Kessaro through. You can write meanwhile.",
            )
          : translate("Your notes come here once that is settled. You can write meanwhile.")}
    </EmptyState>
  );
}

/**
 * For an empty list with no fetch under way. The code for uploads is loaded only when its button
 * is pressed.
 */
function FirstNote(): ReactElement {
  return (
    <EmptyState
      className="mt-[8vh]"
      picture={<FolderWithCardsIllustration height={190} className="-mb-2" />}
      title={translate("Write your first note")}
      action={
        <>
          <NewDocumentButton shortcut={useKeyHint("AddDocument")} />
          <Button
            startEnhancer={FileIcon}
            onClick={async () => (await import("../landing/home_page_upload.tsx")).openHomePageUpload()}
          >
            {translate("Learn from a PDF or a link")}
          </Button>
          <div className="basis-full">
            <Button kind="quiet" onClick={() => router.go("Tutorials")}>
              {translate("See how it works")}
            </Button>
          </div>
        </>
      }
    >
      {translate("A document is an outline of lines, and every line can become a flashcard.")}
    </EmptyState>
  );
}

/** At the right end of the top bar, unless the page itself invites to write. */
export function NotesActions(): ReactElement | null {
  // In a narrow bar the tabs need the room.
  return useGraphAnswer(noteSummaries)?.some(isListed) ? <NewDocumentButton textClass="@max-[560px]:hidden" /> : null;
}

/**
 * The label is given to screen readers as well, because textClass can hide the visible one, as it
 * does in a narrow top bar.
 */
function NewDocumentButton({ shortcut, textClass }: { shortcut?: string; textClass?: string }): ReactElement {
  const label = translate("New document");
  return (
    <Button
      kind="primary"
      startEnhancer={PlusIcon}
      shortcut={shortcut}
      aria-label={label}
      // A double click means one document, too.
      onClick={({ detail }) => {
        // detail counts the clicks in a row: 1 for the first, 2 for the second of a double click,
        // and 0 when the button is pressed by key. So 0 and 1 start a document, and later clicks
        // do nothing.
        if (detail < 2) void startDocument();
      }}
    >
      <span className={textClass}>{label}</span>
    </Button>
  );
}
