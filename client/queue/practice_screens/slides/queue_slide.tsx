/*
 * Lays out a slide with picture, title, text, children and buttons, and connects it to its
 * surroundings while it is shown. Its words are published to the tutor under an id of its own and
 * withdrawn when it goes. Its continue and stop actions are put into the checkpoint ref from the
 * context as a handle, through which code outside the slide can run them. That handle also carries
 * a guard that refuses shortcuts for a moment after the slide has appeared.
 */
import { type ReactElement, type ReactNode, useContext, useEffect, useId, useState } from "react";
import { Button, type ButtonProps } from "#client/ui/controls/button.tsx";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { type CheckpointHandle, CheckpointRefContext } from "../../practice/checkpoint.ts";
import { queueTutor } from "../../practice/needs.ts";
import { Celebration, type CelebrationKind } from "../../practice/rewards/celebration.tsx";

export interface SlideAction {
  label: string;
  run(): void;
}

interface QueueSlideProps {
  title: ReactNode;
  text?: ReactNode;
  picture?: ReactNode;
  /** The first button. Also Enter and Space. */
  onContinue?: SlideAction;
  /** Also Escape, unless it is no way of stopping. */
  onStop?: SlideAction;
  /**
   * True unless set. Slides whose second button starts practice instead of ending it pass false,
   * or Escape would start what the user wanted to get away from.
   */
  escapeStopsLearning?: boolean;
  /** Further buttons, without keys. */
  others?: readonly SlideAction[];
  /** Between the text and the buttons. */
  children?: ReactNode;
  /** What the tutor is told of the slide, where that is not its title and text. Empty when it is private. */
  textForTutor?: string;
}

/** What stands in place of a card where the user decides how to go on. */
export function QueueSlide(props: QueueSlideProps): ReactElement {
  const { children, escapeStopsLearning = true, onContinue, onStop, others = [], picture, text, title } = props;
  // Title and text may be elements, which have no plain words to pass on, so only strings are
  // kept. A slide with an element as title and "B" as text tells the tutor just "B".
  const words = [title, text].filter((each) => typeof each === "string");
  // Uses ?? and not ||, because an empty textForTutor is an answer of its own: with || a private
  // slide would fall back to its title and text.
  useTutorOnSlide(props.textForTutor ?? words.join("\n"));
  useQueueCheckpointActions({ onContinueLearning: onContinue?.run, onStopLearning: onStop?.run, escapeStopsLearning });
  return (
    <section className="flex animate-appear flex-col items-center pb-6 text-center">
      {picture}
      <h1 className="text-balance font-[650] text-2xl">{title}</h1>
      {text && <p className="mt-2 max-w-[460px] text-balance text-base zq-clr-content-secondary">{text}</p>}
      {children}
      <div className="mt-7 flex w-full max-w-[320px] flex-col gap-2.5">
        {onContinue && <QueueSlideButton action={onContinue} kind="primary" shortcut="Enter" />}
        {onStop && <QueueSlideButton action={onStop} shortcut={escapeStopsLearning ? "Escape" : undefined} />}
        {others.map((action) => (
          <QueueSlideButton key={action.label} action={action} />
        ))}
      </div>
    </section>
  );
}

function useTutorOnSlide(text: string): void {
  const id = useId();
  // Publishing and withdrawing are separate effects. A changed text is published again under the
  // same id, without an undefined in between, and the withdrawal waits until the slide is gone.
  useEffect(() => queueTutor().publishSlide(id, text), [id, text]);
  useEffect(() => () => queueTutor().publishSlide(id, undefined), [id]);
}

/**
 * The remaining button props are spread last, so a caller that passes className, size or onClick
 * replaces the value set here instead of adding to it.
 */
export function QueueSlideButton({ action, ...button }: { action: SlideAction } & ButtonProps): ReactElement {
  return (
    <Button size="large" className="h-auto! min-h-11 rounded-md! py-2" onClick={() => action.run()} {...button}>
      <span className="line-clamp-2 whitespace-normal break-words">{action.label}</span>
    </Button>
  );
}

interface SlidePictureProps {
  /** An icon, or a number of cards. */
  of: Icon | number;
  isSuccess?: boolean;
  celebration?: CelebrationKind;
}

/**
 * Renamed to a capitalised Picture because JSX takes a lower-case tag for an HTML element. The
 * whole picture is hidden from screen readers, so a number shown here has to be said in the title
 * or text as well.
 */
export function SlidePicture({ celebration, isSuccess, of: Picture }: SlidePictureProps): ReactElement {
  const look = isSuccess
    ? "zq-clr-background-success zq-clr-content-success"
    : "zq-clr-background-tertiary zq-clr-content-secondary";
  return (
    <span
      aria-hidden
      className={`relative mb-5 grid size-14 place-items-center rounded-full font-semibold text-xl ${look}`}
    >
      {typeof Picture === "number" ? Picture : <Picture size={26} />}
      {celebration && <Celebration kind={celebration} />}
    </span>
  );
}

interface CheckpointActions {
  onContinueLearning?(): void;
  onStopLearning?(): void;
  escapeStopsLearning: boolean;
}

/** For as long as the slide is shown, the handle of the queue calls its latest actions. */
function useQueueCheckpointActions(actions: CheckpointActions): void {
  const checkpointRef = useContext(CheckpointRefContext);
  // Callers build their actions anew in each render. Reading them through a ref lets one handle
  // stay in place and still call the latest ones; an action that isn't given makes the call do
  // nothing.
  const latest = useLatestRef(actions);
  const canRunShortcut = useSlideShortcutGuard();
  // A plain value on the handle and not read through the ref, so it has to be a dependency: when
  // it changes, a new handle is put in place.
  const { escapeStopsLearning } = actions;
  useEffect(() => {
    const handle: CheckpointHandle = {
      onContinueLearning: () => latest.current.onContinueLearning?.(),
      onStopLearning: () => latest.current.onStopLearning?.(),
      canRunShortcut,
      escapeStopsLearning,
    };
    checkpointRef.current = handle;
    return () => {
      // Clears the ref only while it still holds this handle. Otherwise the cleanup of one slide
      // could remove the handle that another has already set.
      if (checkpointRef.current === handle) checkpointRef.current = undefined;
    };
  }, [canRunShortcut, checkpointRef, escapeStopsLearning, latest]);
}

/**
 * How long shortcuts are refused after a slide appears, so that a key pressed for what stood there
 * before doesn't answer the slide. Shown at 1000 ms, it refuses at 1399 and accepts at 1400.
 */
const DEAF_MS = 400;

function useSlideShortcutGuard(): () => boolean {
  // The initialiser of useState runs once per mount, which fixes the start time and keeps the
  // function the same between renders. A function made in each render would restart the time and
  // replace the handle each time.
  const [guard] = useState(() => {
    const shownAt = performance.now();
    return () => performance.now() - shownAt >= DEAF_MS;
  });
  return guard;
}
