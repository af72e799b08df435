/*
 * Lists the notes tagged with the Edit Later powerup in a popup, from which the user can go to a
 * note or take the tag off. Opening loads the notes once, and the component then filters them
 * reactively, so a finished note leaves the list without a reload. Keyboard and pointer share one
 * active index and the same goTo.
 */
import { type KeyboardEvent, type ReactElement, useState } from "react";
import { isConcealedZib } from "#client/editor/note_views/note_texts.ts";
import { FullZibViewerWithStub } from "#client/editor/note_views/zib_text_view.tsx";
import { laterMessageOf } from "#client/editor/outline/notes/zib_look.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CheckIcon } from "#client/ui/icons/icons.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { moveActiveIndex, SuggestionList } from "#client/ui/popups/suggestion_list.tsx";

const { EditLater } = BuiltInPowerupCode;
/** Whoever has mended these gets the next ones. */
const MOST_LISTED = 200;

/** The lines that the user wants to come back to. Their cards rest until then. */
export async function openEditLaterList(): Promise<void> {
  const graph = await getTinyGraphAsync(currentKnowledgeBaseId());
  const ids = await graph.getZibIdsTaggedWithPowerupAsync(EditLater);
  // Only the first 200 notes are loaded, but the full count is passed along: of 450 tagged notes,
  // 200 are loaded and the footer says that 250 more exist.
  const zibs = await getZibCollection(currentKnowledgeBaseId()).findManyAsync(ids.slice(0, MOST_LISTED));
  setPopupContent(<EditLaterList zibs={zibs} total={ids.length} />, { title: translate("Edit Later") });
}

function EditLaterList({ zibs: found, total }: { zibs: readonly ZibObject[]; total: number }): ReactElement {
  const [activeIndex, setActiveIndex] = useState(0);
  // Drops notes that have lost the tag since opening, and those for which reactOnUpdates returns
  // nothing. The result can shrink but never gain notes that were tagged later.
  const zibs = useReactive(
    () => found.filter((zib) => zib.reactOnUpdates()?.isInEditLater()),
    [found],
    "editLaterList",
  );
  // Reached both when nothing was tagged at opening and when the last listed note has been
  // finished.
  if (zibs.length === 0) {
    return (
      <EmptyState title={translate("Nothing is left to edit")}>
        {translate("Bullets that you mark with “Edit Later”, while writing or practicing, wait here.")}
      </EmptyState>
    );
  }
  const goTo = async (index: number) => {
    // The popup is closed before the navigation starts, so the note does not open behind it.
    await closePopup();
    await zibs[index].goToZib();
  };
  // The handler sits on the focused wrapper, which receives key events for the list inside it. The
  // index for movement keys comes from moveActiveIndex, and undefined means that the key is not
  // one of them.
  const onKeyDown = (event: KeyboardEvent) => {
    const next = moveActiveIndex(event.key, activeIndex, zibs.length);
    if (event.key === "Enter") void goTo(activeIndex);
    else if (next === undefined) return;
    else setActiveIndex(next);
    // Unhandled keys have returned by now and keep their default behaviour.
    event.preventDefault();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it holds the focus for the list in it
    <div data-autofocus tabIndex={-1} onKeyDown={onKeyDown} className="-mx-3.5 text-ui outline-none">
      <SuggestionList
        aria-label={translate("Edit Later")}
        suggestions={zibs.map((zib) => ({
          id: zib._id,
          label: <FullZibViewerWithStub zib={zib} singleLine renderSmallImages preventClickingZibReferences />,
          description: messageOf(zib),
          end: (
            <IconButton
              icon={CheckIcon}
              size="small"
              label={translate("Nothing is left to edit here")}
              onClick={(event) => {
                // Without this the click would bubble up to the row around the button, which could
                // then be chosen as well.
                event.stopPropagation();
                void finishEditing(zib);
              }}
            />
          ),
        }))}
        activeIndex={activeIndex}
        onActivate={setActiveIndex}
        onChoose={goTo}
      />
      {total > MOST_LISTED && (
        <p className="px-3.5 zq-clr-content-tertiary">
          {translate("{{moreCount, number}} more...", { moreCount: total - MOST_LISTED })}
        </p>
      )}
    </div>
  );
}

/** Its cards are practised again. */
async function finishEditing(zib: ZibObject): Promise<void> {
  const question = translate("Remove from 'Edit Later' and delete your edit later message?");
  // The question is asked only if there is a message to lose; otherwise the tag goes at once.
  // Declining changes nothing.
  if (!laterMessageOf(zib) || (await confirmUser(question))) await zib.setEditLater(false);
}

/** What is to be done tells of the text, so it is as private as that. */
function messageOf(zib: ZibObject): string | undefined {
  // A concealed note still gets its row, but without the message.
  if (isConcealedZib(zib)) return undefined;
  return laterMessageOf(zib);
}
