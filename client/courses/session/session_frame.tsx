/*
 * Draws the layout that the steps of a learning session share: a bar with today's points and the
 * study timer, and below it the mascot with a speech bubble above the content of the step. It
 * keeps no state of its own, so what it shows besides the points and the timer comes from the
 * props. The bar stays in place while the part below scrolls.
 */
import type { ReactElement, ReactNode } from "react";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { CloseIcon } from "#client/ui/icons/icons.ts";
import { GraduationCapMascot, type MascotPose } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { PointsOfToday, TopBarPomodoro } from "../timer/top_bar_pomodoro.tsx";

interface LearningSessionFrameProps {
  /** Without it there is no way out but through the steps. */
  onClose?(): void;
  /** What Zibby says to the learner above the step. */
  bubble: string;
  /**
   * A step that names no pose gets "hello".
   */
  pose?: MascotPose;
  children: ReactNode;
  "data-test"?: string;
}

/** Around each step of a learning session: a bar with the study timer, and the step below it. */
export function LearningSessionFrame(props: LearningSessionFrameProps): ReactElement {
  // What remains in the rest is the test name, which goes on the outermost element so that tests
  // can tell the steps apart.
  const { bubble, children, onClose, pose = "hello", ...rest } = props;
  return (
    <div className="flex h-full flex-col zq-clr-background-secondary" {...rest}>
      <div className="flex min-h-16 shrink-0 items-center justify-end gap-2 px-4">
        <div className="flex items-center gap-2">
          <PointsOfToday />
          <TopBarPomodoro isOutlined />
        </div>
        {onClose && (
          <IconButton
            icon={CloseIcon}
            label={translate("Leave the session")}
            data-test="Learning Session Close Button"
            onClick={trackClick("session", "LearningSessionFrame", "Learning Session Close Button", onClose)}
          />
        )}
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto px-6 pb-10">
        <div className="mx-auto flex max-w-[560px] flex-col gap-6 pt-6">
          <div className="flex items-end justify-center gap-3">
            <GraduationCapMascot pose={pose} size={72} decorative className="shrink-0" />
            <div
              data-test="Learning Session Speech Bubble"
              className="mb-6 rounded-lg rounded-es-[4px] border px-5 py-3 font-medium text-lg zq-clr-background-elevated"
            >
              {bubble}
            </div>
          </div>
          {children}
        </div>
      </div>
    </div>
  );
}
