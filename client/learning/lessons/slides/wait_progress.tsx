import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { usePolling } from "#client/ui/hooks/use_polling.ts";
import { type WaitStage, WaitTimer } from "./wait_timer.ts";

/** How far something is that takes as long as it takes. It never goes back. */
export function WaitProgress({ stage, isIntro = false }: { stage: WaitStage; isIntro?: boolean }): ReactElement {
  const [timer] = useState(() => new WaitTimer(isIntro));
  const percentage = usePolling(() => timer.percentageAt(stage, performance.now()), 100) ?? 0;
  return (
    <ProgressBar
      aria-label={translate("Progress")}
      data-test="Interactive Learn Whiteboard Wait Progress"
      percentage={percentage}
    />
  );
}
