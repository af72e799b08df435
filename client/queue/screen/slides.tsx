/*
 * Shows the screens that stand between cards: loading, goal reached and cards held back. Slide
 * chooses by QueueType, and the chosen slide hands its texts and actions to QueueSlide, which
 * draws them and listens for Enter and Space. The actions call back into the queue, which then
 * decides what comes next. A loading slide stays blank for a short time and offers an action only
 * after a failure.
 */
import { type ReactElement, type ReactNode, useEffect, useRef, useState } from "react";
import { getCurrentStreakDays } from "#client/cards/practice.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { LayersIcon, TrophyIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import type { LoadingItem, SlideItem } from "../queue_items.ts";
import type { Practice } from "./practice.ts";

/** What stands in place of a card while the queue waits for something, or for somebody. */
export function Slide({ item, practice }: { item: SlideItem; practice: Practice }): ReactElement {
  // The key gives a loading item with another id a fresh component, so its delay starts from the
  // beginning.
  if (item.QueueType === "Loading") return <LoadingSlide key={item.id} item={item} practice={practice} />;
  if (item.QueueType === "GoalReached") return <GoalReachedSlide practice={practice} />;
  // Loading and GoalReached have returned above, so the item left is the one that carries
  // numBuriedCards.
  const { numBuriedCards: count } = item;
  return (
    <QueueSlide
      picture={<SlidePicture icon={LayersIcon} />}
      title={
        count === 1
          ? translate("One card is left whose answer you have just seen")
          : translate("{{count, number}} cards are left whose answers you have just seen", { count })
      }
      text={translate("Remembering helps more after a while: later today or tomorrow.")}
      onContinue={{ label: translate("Leave for later"), run: () => practice.queue.finish() }}
      onOther={{ label: translate("Practise now"), run: () => practice.queue.practiceBuriedCards() }}
    />
  );
}

function GoalReachedSlide({ practice }: { practice: Practice }): ReactElement {
  // Both values are followed while the slide stands, the streak for the knowledge base of this
  // practice.
  const { goal, streakDays } = useReactive(
    () => ({ goal: practice.goal, streakDays: getCurrentStreakDays(practice.scope.knowledgeBaseId) }),
    [practice],
    "goalReached",
  );
  // A streak of 0 or 1 gets no line of its own; from 2 on the days are named.
  return (
    <QueueSlide
      picture={<SlidePicture icon={TrophyIcon} isSuccess />}
      title={translate("Today's goal is reached: {{count, number}} cards", { count: goal.firstGoalTarget })}
      text={streakDays > 1 ? translate("{{days, number}} days in a row.", { days: streakDays }) : undefined}
      onContinue={{ label: translate("Go on"), run: () => practice.queue.leaveSlide() }}
      onOther={{ label: translate("Enough for today"), run: () => practice.queue.finish() }}
    />
  );
}

export function SlidePicture({ icon: Picture, isSuccess }: { icon: Icon; isSuccess?: boolean }): ReactElement {
  const look = isSuccess
    ? "zq-clr-background-success zq-clr-content-success"
    : "zq-clr-background-tertiary zq-clr-content-secondary";
  return (
    <span className={`mb-5 grid size-14 place-items-center rounded-full ${look}`}>
      <Picture size={26} />
    </span>
  );
}

/** Most waits are over before anybody could read what they are for. */
const SHOWN_AFTER_MS = 300;

function LoadingSlide({ item, practice }: { item: LoadingItem; practice: Practice }): ReactElement | null {
  const [isSlow, setSlow] = useState(false);
  // Runs once per mount. The cleanup stops the timer when loading ends sooner, so a slide that has
  // gone sets no state.
  useEffect(() => {
    const timer = setTimeout(() => setSlow(true), SHOWN_AFTER_MS);
    return () => clearTimeout(timer);
  }, []);
  // Checked before the delay, so a failure shows at once, even within the first 300 ms.
  if (item.hasFailed) {
    return (
      <QueueSlide
        title={translate("The cards could not be loaded")}
        onContinue={{ label: translate("Try again"), run: () => practice.queue.leaveSlide() }}
      />
    );
  }
  // A load that ends after 200 ms never shows the spinner; one that takes 500 ms shows it for
  // about the last 200.
  if (!isSlow) return null;
  return (
    <div role="status" className="mt-[10vh] flex items-center justify-center gap-2.5 text-md zq-clr-content-secondary">
      <Spinner size={16} />
      {item.message}
    </div>
  );
}

export interface SlideAction {
  label: string;
  run(): void;
}

interface QueueSlideProps {
  title: ReactNode;
  text?: ReactNode;
  picture?: ReactNode;
  /** Also Enter and Space. */
  onContinue: SlideAction;
  /**
   * Reached by its button alone; the key listener runs onContinue.
   */
  onOther?: SlideAction;
}

/** So long after it appeared, a slide takes no key: it was meant for the card before. */
const DEAF_MS = 400;

export function QueueSlide({ onContinue, onOther, picture, text, title }: QueueSlideProps): ReactElement {
  // Later renders keep the first value, so the deaf time counts from when the slide was mounted,
  // not from its last update.
  const shownAt = useRef(performance.now());
  // Callers pass a new object with each render. Reading it through a ref lets the listener stay
  // registered and still run the newest action.
  const latestContinue = useLatestRef(onContinue);
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const { target } = event;
      // A focused button is pressed by the browser itself, so running the action here too would do
      // it twice. Fields and dialogs need these keys for themselves.
      const isElsewhere =
        target instanceof HTMLElement && target.closest("button, input, textarea, [contenteditable], [role=dialog]");
      const isKey = (event.key === "Enter" || event.key === " ") && !event.repeat && !event.defaultPrevented;
      // A Space 150 ms after the slide appeared does nothing; one after 400 ms continues. A key
      // held down since the last card is kept out by the repeat check, however long it lasts.
      if (!isKey || isElsewhere || performance.now() - shownAt.current < DEAF_MS) return;
      // Keeps Space from scrolling the page as well.
      event.preventDefault();
      latestContinue.current.run();
    };
    document.addEventListener("keydown", onKeyDown);
    return () => document.removeEventListener("keydown", onKeyDown);
  }, [latestContinue]);
  return (
    <div className="flex animate-appear flex-col items-center text-center">
      {picture}
      <h1 className="text-balance font-semibold text-2xl">{title}</h1>
      {text && <p className="mt-2 max-w-[440px] text-balance text-base zq-clr-content-secondary">{text}</p>}
      <div className="mt-6 flex flex-wrap justify-center gap-2.5">
        {onOther && (
          <Button size="large" onClick={onOther.run}>
            {onOther.label}
          </Button>
        )}
        <Button kind="primary" size="large" shortcut="Enter" onClick={onContinue.run}>
          {onContinue.label}
        </Button>
      </div>
    </div>
  );
}
