/*
 * Shows a button that folds and unfolds the remaining lines below a card's note. The same test,
 * isFolded, decides whether the button appears and which lines LinesBelow is asked to show, so the
 * two agree. A click writes the flipped flag to the note, and the reactive read of that note
 * brings the new state back.
 */
import type { ReactElement } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronRightIcon } from "#client/ui/icons/icons.ts";
import { LinesBelow } from "./answer_lines_view.tsx";

const { IS_NOT_SHOWN_IN_EDITOR, QUEUE_IS_EXPANDED_RAW } = ZibFieldKeys;

/** Seen with every answer. */
export const isExtraDetail = (line: ZibObject) =>
  (line.getIsExtraCardDetail() || line.hasPowerup(BuiltInPowerupCode.QuizExplanation)) && !line.getIsCardItem();

/**
 * A line must pass all five tests. Extra details are ruled out because they come with the answer
 * anyway and would otherwise be listed a second time.
 */
const isFolded = (line: ZibObject) =>
  !isExtraDetail(line) &&
  !line.getIsCardItem() &&
  !line.getSlotThisRepresentsId() &&
  !line[IS_NOT_SHOWN_IN_EDITOR] &&
  !line.isTextEmpty();

/** What else stands below the note of a card, if the user wants to see it. Each note remembers that. */
export function FoldedLines({ zib }: { zib: ZibObject }): ReactElement | null {
  const { hasLines, isExpanded } = useReactive(
    () => ({
      hasLines: zib.childrenZibAsyncReactive().some(isFolded),
      isExpanded: (zib.reactOnUpdates() ?? zib).expandedInQueue(),
    }),
    [zib],
    "foldedLines",
  );
  // Without a line to fold there is no button, even if the note is still stored as expanded.
  if (!hasLines) return null;
  return (
    <div className="mt-3.5">
      <button
        type="button"
        aria-expanded={isExpanded}
        className="-ms-0.5 flex items-center gap-1.5 rounded-xs text-sm zq-clr-content-tertiary hover:zq-clr-content-primary"
        // The next key grades the card.
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => void zib.update({ [QUEUE_IS_EXPANDED_RAW]: !isExpanded }, { dontAddToUndoRedo: true })}
      >
        <ChevronRightIcon size={14} className={isExpanded ? "rotate-90" : "rtl:rotate-180"} />
        {translate("Notes below")}
      </button>
      {isExpanded && <LinesBelow zib={zib} isShown={isFolded} className="queue-details mt-1" />}
    </div>
  );
}
