/*
 * Shows below a document how many notes refer to it and, when unfolded, those lines as an outline.
 * `Backlinks` follows the count and decides whether the section is there and open. `BacklinkLines`
 * exists only while it is open, and mounts the outline from an effect into an element that React
 * leaves empty. Both take the focus id of the lines from `focusIdOfLines`, which is how the
 * section knows that somebody is in them.
 */
import { type ReactElement, type RefObject, useEffect, useRef, useState } from "react";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { FocusContext, type FocusId } from "#client/ui/focus/focus_id.ts";
import { useIsInFocusOrHasChildInFocus } from "#client/ui/focus/use_focus.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronRightIcon } from "#client/ui/icons/icons.ts";
import { heldByFoundLines } from "../line/text_place.ts";
import { type MountOutlineOptions, mountOutline } from "../outline/mount_outline.ts";
import { getZibNotes } from "../outline/notes/zib_notes.ts";
import { BacklinkNotes, backlinkIds } from "./backlink_notes.ts";

/** More of them are a list to search, not to read: they start folded. */
const MOST_UNFOLDED = 100;

interface BacklinksProps {
  zibId: string;
  /** Of the place that shows the document. */
  focusId: FocusId;
  /**
   * Has to be filled by the time the lines are mounted, since the effect takes it without a check.
   */
  scroller: RefObject<HTMLElement | null>;
  readOnly?: boolean;
  openZib: MountOutlineOptions["openZib"];
  /** The last one was removed, and somebody has to take the caret. */
  onEmptied(): void;
}

/** Scrolls the document around an element down to what refers to it. */
export function showBacklinks(inDocument: Element): void {
  // Searches only the tile around the element, as other tiles may have such a section too. Without
  // one nothing happens.
  const section = inDocument.closest(".tile__document")?.querySelector("[data-test=Backlinks]");
  const behavior = matchMedia("(prefers-reduced-motion: reduce)").matches ? "instant" : "smooth";
  section?.scrollIntoView({ block: "start", behavior });
}

/** The lines of other documents that name this one, below its own. */
export function Backlinks(props: BacklinksProps): ReactElement | null {
  const { zibId } = props;
  const count = useReactive(
    () => backlinkIds(getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(zibId)).length,
    [zibId],
    "Backlinks",
  );
  // Undefined until the button is pressed, and until then the count decides: 100 references start
  // open, 101 folded. After that the choice holds, however the count changes.
  const [isUnfolded, setUnfolded] = useState<boolean>();
  // Stands before the early return because React needs the same hooks in each render.
  const isWritten = useIsInFocusOrHasChildInFocus(focusIdOfLines(props.focusId));
  // When the last reference goes while the focus is in the lines, the section stays, or the
  // outline would vanish from under the caret.
  if (count === 0 && !isWritten) return null;
  const isOpen = isUnfolded ?? count <= MOST_UNFOLDED;
  return (
    <section data-test="Backlinks" aria-label={translate("References")} className="mt-12 border-t zq-clr-border pt-3">
      <button
        type="button"
        aria-expanded={isOpen}
        className="-ml-0.5 flex h-7 items-center gap-1.5 rounded-xs text-ui zq-clr-content-tertiary hover:zq-clr-content-primary"
        onClick={() => setUnfolded(!isOpen)}
      >
        <ChevronRightIcon size={14} className={isOpen ? "rotate-90" : ""} />
        {count === 1 ? translate("1 reference") : translate("{{count, number}} references", { count })}
      </button>
      {isOpen && <BacklinkLines key={zibId} {...props} />}
    </section>
  );
}

/**
 * The outline must be mounted with the same id that `Backlinks` asks about, or `isWritten` would
 * miss the focus in it.
 */
function focusIdOfLines(focusId: FocusId): FocusId {
  return [...focusId, { type: FocusContext.ZibHierarchyEditorTree }];
}

function BacklinkLines({ zibId, focusId, scroller, readOnly, openZib, onEmptied }: BacklinksProps): ReactElement {
  const element = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the rest are names of the same place
  useEffect(() => {
    // What was opened or kept in view lives in this object, so folding the section or changing
    // `readOnly` starts afresh.
    const notes = new BacklinkNotes(getZibNotes(currentKnowledgeBaseId()), zibId);
    const mounted = mountOutline(element.current!, {
      notes: notes.port,
      rootId: notes.rootId,
      documentId: zibId,
      holds: heldByFoundLines,
      scroller: scroller.current!,
      focusId: focusIdOfLines(focusId),
      readOnly,
      isPart: true,
      openZib,
      onEmptied,
    });
    // Also runs before the effect starts again. Both have to be disposed of, since `notes` follows
    // the references by itself, apart from the outline.
    return () => {
      notes.dispose();
      mounted.dispose();
    };
  }, [zibId, readOnly]);
  return <div ref={element} className="outline -ml-6" />;
}
