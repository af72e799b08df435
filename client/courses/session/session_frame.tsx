import type { ReactElement, ReactNode } from "react";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { CloseIcon } from "#client/ui/icons/icons.ts";
import { TopBarPomodoro } from "../timer/top_bar_pomodoro.tsx";

interface LearningSessionFrameProps {
  /** Without it there is no way out but through the steps. */
  onClose?(): void;
  left?: ReactNode;
  center?: ReactNode;
  right?: ReactNode;
  /** What is said to the learner above the step. */
  bubble?: ReactNode;
  children: ReactNode;
  /** More room than a column of text needs. */
  wide?: boolean;
  "data-test"?: string;
}

/** Around each step of a learning session: a bar with the study timer, and the step as a card below it. */
export function LearningSessionFrame({
  bubble,
  center,
  children,
  left,
  onClose,
  right,
  wide = false,
  ...rest
}: LearningSessionFrameProps): ReactElement {
  return (
    <div className="flex h-full flex-col" {...rest}>
      <div className="grid min-h-16 shrink-0 grid-cols-[minmax(48px,1fr)_minmax(0,4fr)_minmax(max-content,1fr)] items-center px-4">
        <div className="flex items-center gap-2">{left}</div>
        <div className="flex justify-center overflow-x-auto">{center}</div>
        <div className="flex items-center justify-end gap-2">
          {right}
          <TopBarPomodoro withXP />
          {onClose && (
            <IconButton
              icon={CloseIcon}
              label={translate("Leave the session")}
              data-test="Learning Session Close Button"
              onClick={trackClick("session", "LearningSessionFrame", "Learning Session Close Button", onClose)}
            />
          )}
        </div>
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto px-6 pb-10">
        <div className={`mx-auto flex flex-col gap-6 pt-6 ${wide ? "max-w-[min(1280px,100%-48px)]" : "max-w-[560px]"}`}>
          {bubble && (
            <div
              data-test="Learning Session Speech Bubble"
              className="self-center rounded-lg px-5 py-3 text-center font-medium text-lg zq-clr-background-secondary"
            >
              {bubble}
            </div>
          )}
          {children}
        </div>
      </div>
    </div>
  );
}
