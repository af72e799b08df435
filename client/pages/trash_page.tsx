/*
 * Draws the trash: deleted notes, grouped into events by time, are listed on one side, and the
 * notes of the chosen event stand on the other as a read-only outline with a button that restores
 * them. DeletedNotes holds the pages read so far, the search words, the chosen time and a count of
 * restores. The rows and the choice are derived from these at each drawing, so a read, a search or
 * a restore need only change the state. The preview opens its notes asynchronously and has to
 * close them again when it goes.
 */
import { type ReactElement, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { mountOutline } from "#client/editor/outline/mount_outline.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { FindBarPlace } from "#client/finder/find/find_bar_place.tsx";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { type DeletedZib, fetchTrashPages, type TrashPages } from "#client/model/trash/deleted_zibs.ts";
import { previewDeletedZibs } from "#client/model/trash/preview.ts";
import { restoreDeletedZibs } from "#client/model/trash/restoring.ts";
import {
  deletedWithin,
  groupZibByDeletedDate,
  type TrashEvent,
  type TrashScope,
  trashScopeOf,
  zibsToRestore,
} from "#client/model/trash/trash_events.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { Page, PageTitle } from "#client/ui/display/page.tsx";
import { dayAndTime, timeOfDay, weekdayAndDate } from "#client/ui/display/time_words.ts";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { moveBetweenRows } from "#client/ui/focus/row_keys.ts";
import { useAsync, useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { SidebarSearchIcon, TrashIcon } from "#client/ui/icons/icons.ts";
import { contactSupport, isSupportOffered } from "#client/ui/popups/contact_support.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { messageOf } from "#client/window/errors/error_kinds.ts";
import { findZib } from "#client/window/looks/note_look.ts";
import { router } from "#client/window/routes/page_router.ts";

/**
 * Used both to mount the outline and to ask, when it closes, whether the focus is inside. The two
 * must be the same, or a focus in the preview would go unnoticed and stay.
 */
const focusId = [{ type: FocusContext.Document }, { type: FocusContext.HierarchyEditorTree }];

/** What was deleted. With a note, only that one, or what was deleted from it. */
export function Trash({ zibId }: { zibId?: string }): ReactElement {
  // The key makes a new component when the note changes, so that pages, search words and choice of
  // one note are not carried over to the next.
  return zibId ? <TrashOf key={zibId} zibId={zibId} /> : <DeletedNotes />;
}

function TrashOf({ zibId }: { zibId: string }): ReactElement {
  const scope = useAsync(() => trashScopeOf(zibId), [zibId]);
  // DeletedNotes does its first read as soon as it is mounted, and does not repeat it for a new
  // scope. It therefore waits for the scope: without one, any deleted note would count as enough
  // for that read.
  return scope ? <DeletedNotes scope={scope} about={findZib(zibId)} /> : <div />;
}

interface DeletedNotesProps {
  /**
   * Without it nothing is filtered out, and there is no button to show everything.
   */
  scope?: TrashScope;
  /** From which they were deleted. */
  about?: ZibObject;
}

/** By the minute in which they were. They can be looked at and brought back. */
function DeletedNotes({ scope, about }: DeletedNotesProps): ReactElement {
  // Undefined until a read has succeeded. Later reads add to its notes; a failed one leaves it as
  // it was.
  const [trash, setTrash] = useState<TrashPages>();
  const [failure, setFailure] = useState<unknown>();
  const [searchQuery, setSearchQuery] = useState("");
  // A time and not the event itself: events are grouped anew after a read, a search or a restore,
  // and the time finds the right one among the new groups.
  const [chosenTime, setChosenTime] = useState<number>();
  // The number is shown nowhere. It changes so that the days are grouped again, because a restore
  // leaves the trash state itself untouched.
  const [numRestored, setNumRestored] = useState(0);

  // Serves both the list and the test of whether enough has been read, so that the two agree on
  // which notes count.
  const wanted = (zibs: DeletedZib[]) => (scope ? deletedWithin(zibs, scope) : zibs);
  const { isLoading, run: readMore } = useAsyncAction(async () => {
    setFailure(undefined);
    // Enough means that at least one event would be listed under the search and the scope. If none
    // of the given notes matches the search words, there are no groups and the answer is no.
    const isEnough = (zibs: DeletedZib[]) => groupZibByDeletedDate(wanted(zibs), { searchQuery }).length > 0;
    try {
      const next = await fetchTrashPages(currentKnowledgeBaseId(), trash, isEnough);
      // The result is taken to hold the newly read notes alone, so they go behind the earlier
      // ones: 40 that were there and 25 new ones make 65. The rest, such as hasMore, comes from
      // the latest read.
      setTrash({ ...next, deletedZib: [...(trash?.deletedZib ?? []), ...next.deletedZib] });
    } catch (error) {
      // Kept as state and not thrown on, so that what was read before stays listed and the button
      // can try again with the same pages.
      setFailure(error);
    }
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: once
  useEffect(() => void readMore(), []);

  // What has been restored is listed no longer.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  const days = useMemo(
    () => groupZibByDeletedDate(wanted(trash?.deletedZib ?? []), { searchQuery }),
    [trash, searchQuery, numRestored],
  );
  const events = days.flatMap((day) => day.events);
  // Falls back to the first row when nothing is chosen yet, or when the chosen event has been
  // restored or filtered out by the search. With events at 300, 200 and 100 and 200 chosen,
  // restoring that one moves the choice to 300.
  const chosen = events.find(({ time }) => time === chosenTime) ?? events[0];

  // A first read that failed goes past this: the page below has the message and the button to try
  // again.
  if (!trash && !failure) return <Spinner className="mx-auto mt-32" />;
  // Either no notes were read at all, or none of them is left to list and there is no more to
  // fetch. The second case leaves out a search and a scope, because the page must then stay for
  // its text field and for the button that leads out of the scope.
  if (
    trash?.deletedZib.length === 0 ||
    (events.length === 0 && !searchQuery && !scope && !trash?.hasMore && !failure)
  ) {
    return (
      <EmptyState icon={TrashIcon} title={translate("The trash is empty")} className="pt-32">
        {translate("What you delete can be found and restored here.")}
      </EmptyState>
    );
  }
  return (
    <Page isWide hasScrollingParts>
      <div className="flex flex-wrap items-center gap-x-6 gap-y-3">
        <PageTitle className="min-w-40 flex-1 truncate">
          {about ? translate("Deleted from “{{title}}”", { title: titleOrUntitled(about) }) : translate("Trash")}
        </PageTitle>
        {scope && <Button onClick={() => router.go("Trash")}>{translate("Show everything")}</Button>}
        <TextField
          className="w-60 min-w-0"
          icon={SidebarSearchIcon}
          aria-label={translate("Find in the trash")}
          placeholder={translate("Find in the trash")}
          value={searchQuery}
          onChange={setSearchQuery}
        />
      </div>
      <div className="mt-6 flex min-h-0 flex-1 gap-6 @max-[600px]:mt-3 @max-[600px]:flex-col @max-[600px]:gap-3">
        {/* biome-ignore lint/a11y/noStaticElementInteractions: its rows have the focus */}
        <div
          className="w-60 shrink-0 overflow-y-auto pb-10 text-ui @max-[600px]:max-h-2/5 @max-[600px]:w-full @max-[600px]:pb-0"
          onKeyDown={moveBetweenRows}
        >
          {days.map(({ day, events }) => (
            <section key={day} className="mb-4">
              <h2 className="px-2 pb-1 font-semibold text-xs zq-clr-content-tertiary">
                {weekdayAndDate(events[0].time)}
              </h2>
              {events.map((event) => (
                <EventRow
                  key={event.time}
                  event={event}
                  isChosen={event === chosen}
                  onChoose={() => setChosenTime(event.time)}
                />
              ))}
            </section>
          ))}
          {events.length === 0 && !failure && (
            <p className="px-2 pb-3 zq-clr-content-tertiary">{translate("Nothing found")}</p>
          )}
          {failure !== undefined && (
            <p className="px-2 pb-3">
              {translate("The trash could not be read: {{reason}}", { reason: messageOf(failure) })}
            </p>
          )}
          {(trash?.hasMore || failure !== undefined) && (
            <Button isLoading={isLoading} onClick={readMore}>
              {failure === undefined ? translate("Look further back") : translate("Try again")}
            </Button>
          )}
          {failure !== undefined && isSupportOffered() && (
            <Button kind="quiet" className="ms-2" onClick={contactSupport}>
              {translate("Contact support")}
            </Button>
          )}
        </div>
        {chosen && <Preview key={chosen.time} event={chosen} onRestored={() => setNumRestored((count) => count + 1)} />}
      </div>
    </Page>
  );
}

/** The topmost notes, or those that were searched for. */
function namesOfEvent({ zibs, matching }: TrashEvent): string[] {
  // Only the ids of this event: a note whose parent is not part of it counts as topmost here.
  const ids = new Set(zibs.map(({ _id }) => _id));
  const isTop = ({ parent }: DeletedZib) => !parent || !ids.has(parent);
  // Fewer matches than notes means that a search picked some out, and these are named however deep
  // they lie. Otherwise the topmost stand for the rest: of A, B under A, and C under a note
  // outside the event, A and C are named.
  const named = matching.length < zibs.length ? matching : zibs.filter(isTop);
  // A note whose text is blank without its media gives no name and is left out.
  const names = named.map(({ key }) => RichTextStore.toStringWithoutMedia(key).trim()).filter(Boolean);
  // The list is never empty, so a row always has something to read.
  return names.length > 0 ? names : [translate("Untitled")];
}

/** Of the event that is looked at, and of the others. */
const MOST_NAMES = 50;
const FEW_NAMES = 3;

interface EventRowProps {
  event: TrashEvent;
  isChosen: boolean;
  onChoose(): void;
}

function EventRow({ event, isChosen, onChoose }: EventRowProps): ReactElement {
  const names = namesOfEvent(event);
  const shown = names.slice(0, isChosen ? MOST_NAMES : FEW_NAMES);
  // Names that the row leaves out. Of 8 names, a row that is not chosen shows 3 and counts 5 more;
  // the chosen one shows all 8 and no count. With 51, even the chosen row has 1 left over.
  const zibCount = names.length - shown.length;
  return (
    <button
      type="button"
      data-row
      aria-current={isChosen || undefined}
      className={`flex w-full items-baseline gap-2 rounded-sm px-2 py-1.5 text-start transition-colors focus-visible:-outline-offset-2 ${isChosen ? "zq-clr-background-tertiary" : "hover:zq-clr-background-secondary"}`}
      onClick={onChoose}
    >
      <span className="flex min-w-0 flex-1 flex-col gap-0.5">
        {shown.map((name, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: names can be the same
          <span key={i} className={`truncate ${i === 0 ? "font-medium" : "zq-clr-content-secondary"}`}>
            {name}
          </span>
        ))}
        {zibCount > 0 && (
          <span className="text-sm zq-clr-content-tertiary">
            {zibCount === 1
              ? translate("1 more bullet deleted")
              : translate("{{zibCount,number}} more bullets deleted", { zibCount })}
          </span>
        )}
      </span>
      <span className="shrink-0 text-sm zq-clr-content-tertiary">{timeOfDay(event.time)}</span>
    </button>
  );
}

/** The notes as they stood, to read. */
function Preview({ event, onRestored }: { event: TrashEvent; onRestored(): void }): ReactElement {
  // The effect below depends on this array. If a new one were made at each drawing, the preview
  // would be closed and opened again every time.
  const zibs = useMemo(() => zibsToRestore(event), [event]);
  const scroller = useRef<HTMLDivElement>(null);
  const outline = useRef<HTMLDivElement>(null);
  // State and not a ref, so that the find bar is drawn once the outline has been mounted.
  const [shown, setShown] = useState<HierarchyEditorTreeController>();
  useLayoutEffect(() => {
    let isShown = true;
    // Does nothing until the outline is mounted; then it is replaced by what takes the outline
    // down.
    let end = () => {};
    void previewDeletedZibs(zibs).then(({ portal, close }) => {
      // The cleanup ran before the notes were ready, when end still did nothing. So the preview
      // has to be closed here, or it would stay open.
      if (!isShown) return close();
      // The portal gives both the root and the owner whose notes are read. The refs are set by
      // now, since React fills them before it runs layout effects.
      const mounted = mountOutline(outline.current!, {
        notes: getZibNotes(portal.owner),
        rootId: portal._id,
        scroller: scroller.current!,
        focusId,
        documentId: null,
        readOnly: true,
      });
      setShown(mounted.controller);
      end = () => {
        setShown(undefined);
        // Whoever asks for the note with the focus would look for one that is gone.
        if (FocusManager.isInFocusOrHasChildInFocus(focusId)) FocusManager.blurFocusedElement();
        // After the focus has left and before close: the outline must be gone when the notes that
        // it draws are closed.
        mounted.dispose();
        close();
      };
    });
    return () => {
      isShown = false;
      end();
    };
  }, [zibs]);

  const restore = useAsyncAction(async () => {
    try {
      // The same array that the preview was opened with, so what comes back is what could be read
      // there.
      const restored = await restoreDeletedZibs(zibs);
      // The first whose parent did not come back with it. If B under A is followed by A under P, B
      // is passed over and the button leads to A. If nothing came back, there is no top and the
      // message has no button.
      const top = restored.find(({ parent }) => !restored.some(({ _id }) => _id === parent));
      toast.success(
        translate("Restored"),
        top && { action: { label: translate("Show"), run: () => void top.goToZib() } },
      );
      // Makes the page group its events again, which moves the choice on from this one.
      onRestored();
    } catch (error) {
      // The page is not told of a restore, so the event stays listed and the button can be pressed
      // again.
      toast.error(translate("This could not be restored: {{reason}}", { reason: messageOf(error) }));
    }
  });
  return (
    <section
      aria-label={translate("Preview")}
      className="mb-6 flex min-h-0 min-w-0 flex-1 flex-col self-start rounded-md border @max-[600px]:mb-3 @max-[600px]:self-stretch"
    >
      <div className="flex items-center gap-4 border-b py-2 ps-4 pe-2 text-ui zq-clr-content-tertiary">
        <span className="flex-1">{dayAndTime(event.time)}</span>
        <Button kind="primary" isLoading={restore.isLoading} onClick={restore.run}>
          {zibs.length === 1
            ? translate("Restore 1 bullet")
            : translate("Restore {{zibCount, number}} bullets", { zibCount: zibs.length })}
        </Button>
      </div>
      <div ref={scroller} className="max-h-[calc(100vh-220px)] min-h-0 overflow-y-auto px-4 py-3">
        {shown && <FindBarPlace outline={shown} />}
        <div ref={outline} className="outline" />
      </div>
    </section>
  );
}
