/*
 * Offers to play a slide's narration again, through the clock that played it. The button is there
 * only while the clock's status is "done", so a replay that changes the status takes it away until
 * the end.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ReplayIcon } from "#client/ui/icons/icons.ts";
import type { NarrationClock } from "./narration_clock.ts";

const LABEL = "Interactive Learn Whiteboard Replay Explanation";

/** Once the tutor has said all that belongs to a slide. */
export function ReplayButton({ clock }: { clock: NarrationClock }): ReactElement | null {
  const isOver = useReactive(() => clock.state.get().status === "done", [clock], "ReplayButton");
  // A clock of length 0 has nothing to replay, even when its status is "done".
  if (!isOver || clock.length === 0) return null;
  return (
    <Button
      kind="quiet"
      isInLine
      startEnhancer={ReplayIcon}
      data-test={LABEL}
      onClick={trackClick("whiteboard", "WhiteboardReplayExplanationRow", LABEL, () => clock.play())}
    >
      {translate("Replay slide")}
    </Button>
  );
}
