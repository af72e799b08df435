/*
 * Tells the student what the tutor can see, as a sentence whose highlighted words open a list. The
 * ids of visible documents and registered contexts form a key, and a change of that key starts a
 * new search for the things behind them. The tooltip names the things found by that search, while
 * the popup's list runs a search of its own when it mounts. Entries that belong to a zib can be
 * opened or show a page; others are plain text.
 */
import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { PopupWithTrigger } from "#client/ui/popups/popup_with_trigger.tsx";
import { registeredContextIds } from "#client/ui/registries/agent_contexts.ts";
import { findVisibleThings, type VisibleThing, visibleDocumentIds } from "../contexts/page_contexts.ts";
import { PdfPageThumbnail } from "./pdf_page_thumbnail.tsx";

/** Below the composer: what goes along with a message. */
export function VisibleContext(): ReactElement {
  // Joined into one string, because a fresh array would differ at each run even with the same ids.
  // Ids "a" and "b" give "a,b", and the search below runs again only when that text changes.
  const key = useReactive(() => [...visibleDocumentIds(), ...registeredContextIds()].join(), [], "agentVisibleContext");
  const things = useAsync(findVisibleThings, [key], []);
  // Kept only to switch the tooltip off while the popup is open, since both tell the same.
  const [isOpen, setOpen] = useState(false);
  // The pattern matches the opening and the closing tag, so the sentence falls into three pieces:
  // before, inside and after. A translation has to keep one pair of tags, or the pieces land in
  // the wrong places.
  const [before, highlighted, after] = translate(
    "The AI tutor can see <highlight>your open documents and notes</highlight> and search your knowledge base.",
  ).split(/<\/?highlight>/);
  return (
    // Its room is there before anything is found: the field above must not move under the pointer.
    <p className={`px-5 pb-3 text-sm zq-clr-content-tertiary ${things.length === 0 ? "invisible" : ""}`}>
      {before}
      <PopupWithTrigger
        placement="top"
        className="w-80 p-2"
        aria-label={translate("What the tutor can see")}
        onOpen={() => setOpen(true)}
        onClose={() => setOpen(false)}
        renderContent={({ close }) => <VisibleThings close={close} />}
      >
        <Tooltip label={things.map(({ name }) => name).join(", ")} disabled={isOpen}>
          <button type="button" className="underline decoration-dotted underline-offset-2">
            {highlighted}
          </button>
        </Tooltip>
      </PopupWithTrigger>
      {after}
    </p>
  );
}

/** As it is now: somebody may have turned the page. */
function VisibleThings({ close }: { close(): void }): ReactElement {
  // The empty dependency list means one search for each mounting, and an empty list is shown until
  // it is done.
  const things = useAsync(findVisibleThings, [], []);
  return (
    <ul className="flex flex-col gap-1 text-ui">
      {things.map((thing) => (
        <li key={thing.zib?._id ?? thing.name}>
          <Thing thing={thing} close={close} />
        </li>
      ))}
    </ul>
  );
}

function Thing({ thing: { name, page, zib }, close }: { thing: VisibleThing; close(): void }): ReactElement {
  if (!zib) return <span className="line-clamp-3 px-2 py-1">{name}</span>;
  // Compared with undefined, so a page number of 0 would still count as a page.
  if (page !== undefined) return <PdfPageThumbnail zibId={zib._id} pageNumber={page} />;
  const open = () => {
    // The popup goes first, and the zib is opened without waiting for the result.
    close();
    void zib.zoomIntoZib();
  };
  return (
    <button
      type="button"
      className="w-full truncate rounded-sm px-2 py-1 text-start hover:zq-clr-background-tertiary"
      onClick={open}
    >
      {name}
    </button>
  );
}
