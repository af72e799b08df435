import type { ReactElement } from "react";
import { type Suggestion, SuggestionList } from "#client/ui/popups/suggestion_list.tsx";

interface HitListProps {
  label: string;
  suggestions: readonly Suggestion[];
  activeIndex: number;
  onActivate(index: number): void;
  onChoose(index: number): void;
}

export function HitList({ label, ...list }: HitListProps): ReactElement {
  return (
    <div className="max-h-[360px] w-[400px] overflow-y-auto">
      <SuggestionList aria-label={label} {...list} />
    </div>
  );
}
