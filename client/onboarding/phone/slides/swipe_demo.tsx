/*
 * Lets a newcomer try out grading on a sample card that follows the finger. Each movement goes two
 * ways: straight into the style of the card, and through state into the opacity of the coloured
 * strips at the two edges. A swipe to the left or right puts the card back and leads on to the
 * next page. The listening begins at mount, and its signal is aborted at unmount.
 */
import { type ReactElement, type ReactNode, useEffect, useEffectEvent, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { followFinger } from "#client/ui/swiping/follow_finger.ts";
import { leaningOf, type SwipeDirection } from "#client/ui/swiping/swipe_direction.ts";
import { useOnboardingStep } from "../onboarding_step.ts";
import { Paper } from "../pictures/sketch_parts.tsx";
import { OnboardingSlideText, OnboardingSlideTitle } from "./slide_parts.tsx";

export function SwipeDemoStep(): ReactElement {
  return (
    <div className="flex flex-col gap-3">
      <OnboardingSlideTitle text="Swipe to <bold>grade a card</bold>" />
      <OnboardingSlideText>
        {translate("Did you know it? Then swipe to the right. If not, to the left: it comes back soon.")}
      </OnboardingSlideText>
      <SwipeDemoCard>
        <Paper className="flex h-[320px] flex-col justify-center gap-6 px-6 text-center shadow-50">
          <span className="text-balance font-semibold text-2xl">{translate("What is the capital of Australia?")}</span>
          <span className="border-t pt-6 text-xl zq-clr-content-secondary">{translate("Canberra")}</span>
        </Paper>
      </SwipeDemoCard>
    </div>
  );
}

/** As in practice: a finger takes the card to one of two sides, and the next page comes. */
function SwipeDemoCard({ children }: { children: ReactNode }): ReactElement {
  const { advanceOnboardingPage } = useOnboardingStep();
  const card = useRef<HTMLDivElement>(null);
  const [leaning, setLeaning] = useState<{ direction: SwipeDirection; progress: number }>();
  // The effect below runs once, at mount. Going through an effect event, a later swipe still calls
  // the function of the latest render.
  const onSwipe = useEffectEvent(advanceOnboardingPage);
  useEffect(() => {
    const element = card.current!;
    const closed = new AbortController();
    const reset = () => {
      element.style.translate = "";
      setLeaning(undefined);
    };
    followFinger(element, closed.signal, {
      isOn: () => true,
      show(movement) {
        // Written past React, which sets no translate on this element, so the render that
        // setLeaning causes leaves the position alone.
        element.style.translate = `${movement.x}px ${movement.y}px`;
        setLeaning(leaningOf(movement));
      },
      swipe(direction) {
        reset();
        // Both sides lead on alike, as nothing is graded here. A swipe in another direction just
        // puts the card back.
        if (direction === "left" || direction === "right") onSwipe();
      },
      reset,
    });
    return () => closed.abort();
  }, []);
  // At most one strip shows at a time, and neither does once reset has cleared the leaning.
  const opacityOf = (side: SwipeDirection) => (leaning?.direction === side ? leaning.progress : 0);
  const edge = "pointer-events-none fixed inset-y-0 z-10 grid w-28 place-items-center font-bold text-[64px]";
  // The transition is off while a leaning is set, so that the card keeps up with the finger. After
  // a reset it is on again, and the card glides back in 200 ms.
  return (
    <div className="my-auto py-6">
      <div ref={card} className={leaning ? "" : "transition-[translate] duration-200"}>
        {children}
      </div>
      <div
        className={`${edge} left-0 zq-clr-background-danger zq-clr-content-danger`}
        style={{ opacity: opacityOf("left") }}
      >
        <span className="-rotate-90">{translate("Forgot")}</span>
      </div>
      <div
        className={`${edge} right-0 zq-clr-background-warning zq-clr-content-warning`}
        style={{ opacity: opacityOf("right") }}
      >
        <span className="rotate-90">{translate("Solid")}</span>
      </div>
    </div>
  );
}
