/*
 * Shows learned cards against all cards as a bar, with the same numbers as its tooltip and its
 * accessible label.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import type { LearningProgress } from "./learning_content.ts";

interface LearnedCardsProgressBarProps {
  progress: LearningProgress;
  className?: string;
}

export function LearnedCardsProgressBar({ className, progress }: LearnedCardsProgressBarProps): ReactElement {
  const { learnedCardCount, totalCardCount } = progress;
  const label = translate("{{learnedCardCount, number}} / {{totalCardCount, number}} cards learned", {
    learnedCardCount,
    totalCardCount,
  });
  // The share is rounded: 1 of 3 gives 33. Dividing by at least 1 makes an empty list 0 percent,
  // where 0 / 0 would be NaN.
  return (
    <Tooltip label={label} openDelay={0}>
      <div className={className}>
        <ProgressBar
          percentage={Math.round((100 * learnedCardCount) / Math.max(1, totalCardCount))}
          aria-label={label}
        />
      </div>
    </Tooltip>
  );
}
