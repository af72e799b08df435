/*
 * Draws suggestions in a box that scrolls once they outgrow its greatest height, with the progress
 * of the index below the scrolling part, where it stays in view.
 */
import type { ReactElement } from "react";
import { type Suggestion, SuggestionList } from "#client/ui/popups/suggestion_list.tsx";
import { IndexProgress } from "./index_progress.tsx";

interface HitListProps {
  label: string;
  /** Not all of them can be found while the index is made. */
  isOfNotes?: boolean;
  suggestions: readonly Suggestion[];
  activeIndex: number;
  onActivate(index: number): void;
  onChoose(index: number): void;
}

/**
 * What isn't taken out by name here goes on to SuggestionList as it is.
 */
export function HitList({ label, isOfNotes, ...list }: HitListProps): ReactElement {
  return (
    <div className="w-[400px]">
      <div className="max-h-[360px] overflow-y-auto">
        <SuggestionList aria-label={label} {...list} />
      </div>
      {isOfNotes && <IndexProgress className="px-4 pt-1 pb-3" />}
    </div>
  );
}
