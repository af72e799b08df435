/*
 * Covers the wait for cards and the case that loading them has failed. The waiting message goes
 * through stages driven by three delays that run side by side: nothing, then for a first load a
 * skeleton, then the message, and at last a button for debug info. The failure slide offers that
 * same button next to its retry, which the caller supplies.
 */
import type { ReactElement } from "react";
import { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { featureCommands } from "#client/editor/commands/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { SkeletonBar } from "#client/ui/controls/skeleton.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { useDelayedFlag } from "#client/ui/hooks/use_delayed_flag.ts";
import { AlertTriangleIcon } from "#client/ui/icons/icons.ts";
import { QueueSlide, QueueSlideButton, type SlideAction, SlidePicture } from "./queue_slide.tsx";

/** Most waits are over before anybody could read what they are for. */
const SHOWN_AFTER_MS = 300;
/**
 * How long a first load may show the skeleton before the message takes over. Counted from the
 * start of the wait, not from when the skeleton appears, so the skeleton is seen for about 4.7
 * seconds at most.
 */
const SKELETON_MS = 5000;
const DEBUG_INFO_AFTER_MS = 15_000;

interface LoadingSlideProps {
  message: string;
  /** A card is about to come where none has been. */
  isInitialLoading?: boolean;
}

/** Says more the longer it takes. */
export function QueueLoadingCardsMessage({ isInitialLoading, message }: LoadingSlideProps): ReactElement | null {
  // The three hooks have to run before the early returns, as React needs the same hooks in each
  // render. After 2 seconds a first load shows the skeleton and another wait the message; after 6
  // seconds both show the message, and after 15 the debug button joins it.
  const isSlow = useDelayedFlag(SHOWN_AFTER_MS);
  const isVerySlow = useDelayedFlag(SKELETON_MS);
  const showDebugInfo = useDelayedFlag(DEBUG_INFO_AFTER_MS);
  if (!isSlow) return null;
  if (isInitialLoading && !isVerySlow) return <QueueLoadingSkeleton />;
  return (
    <div className="mt-[10vh] flex flex-col items-center gap-6">
      <div role="status" className="flex max-w-full items-center gap-2.5 text-md zq-clr-content-secondary">
        <Spinner size={16} />
        <span className="truncate">{message}</span>
      </div>
      {showDebugInfo && <QueueSlideButton action={copyDebugInfo()} />}
    </div>
  );
}

export function LoadingFailedSlide({ onRetry }: { onRetry(): void }): ReactElement {
  return (
    <QueueSlide
      picture={<SlidePicture of={AlertTriangleIcon} />}
      title={translate("The cards could not be loaded")}
      onContinue={{ label: translate("Try again"), run: onRetry }}
      others={[copyDebugInfo()]}
    />
  );
}

/**
 * The bars carry no text, so the label on the status role is what a screen reader has to go by.
 */
function QueueLoadingSkeleton(): ReactElement {
  return (
    <div role="status" aria-label={translate("Loading cards")}>
      <div className="flex flex-col gap-5 rounded-lg border px-[34px] pt-[30px] pb-9 zq-clr-background-elevated">
        <SkeletonBar width="25%" height={12} />
        <SkeletonBar width="67%" height={22} />
        <SkeletonBar width="50%" height={18} className="mt-6" />
      </div>
      <SkeletonBar height={55} className="mt-[18px] rounded-md!" />
    </div>
  );
}

/**
 * A function rather than a constant, so that the label is translated when a slide is drawn and not
 * when the module loads.
 */
const copyDebugInfo = (): SlideAction => ({
  label: translate("Copy debug info"),
  // The command is optional: where it isn't provided, run does nothing. Otherwise it gets a new
  // CommandLookup for each press.
  run: () => void featureCommands().actions.copyDebugInfo?.run(new CommandLookup()),
});
