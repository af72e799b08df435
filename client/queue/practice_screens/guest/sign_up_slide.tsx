/*
 * Offers an account to somebody who practises without one, and keeps the way back to the current
 * page. The slide's main button and other callers go through the same function, which stores the
 * path and then opens the sign-up.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { localStorageIfAny } from "#libs/shared/local_storage.ts";
import { currentRoute, signUp } from "../../needs.ts";
import { QueueSlide, SlidePicture } from "../slides/queue_slide.tsx";

/** Whoever makes an account comes back to this page with it. */
export function signUpAndComeBack(source: string): void {
  // Stored before the sign-up opens, while the route is still this page. An empty path becomes
  // "/". Without local storage this step is skipped and the sign-up opens all the same.
  localStorageIfAny()?.setItem("redirectPathAfterSignUp", currentRoute().path() || "/");
  signUp().open(source);
}

interface SignUpSlideProps {
  cardsToday: number;
  onAskLater(): void;
}

export function SignUpSlide({ cardsToday, onAskLater }: SignUpSlideProps): ReactElement {
  const bold = (text: string) => <strong className="font-semibold zq-clr-content-primary">{text}</strong>;
  // With 0 cards the second sentence is dropped along with the space before it. The comparison
  // yields false, which React leaves out, whereas a bare 0 would be printed.
  return (
    <QueueSlide
      picture={<SlidePicture of={cardsToday} isSuccess />}
      title={translate("Sign up to save your progress!")}
      text={
        <>
          {translate<ReactElement>(
            "You've practiced <cardCount>{{cardsToday, number}} cards</cardCount> so far today.",
            { cardsToday, cardCount: bold },
          )}
          {cardsToday > 0 && " "}
          {cardsToday > 0 &&
            translate<ReactElement>("Review these flashcards again in <days>2 days</days> for optimal retention!", {
              days: bold,
            })}
        </>
      }
      onContinue={{
        label: translate("Sign Up for Free"),
        run: () => signUpAndComeBack("SignUpToSaveFlashcardProgress"),
      }}
      onStop={{ label: translate("Ask Me Later"), run: onAskLater }}
    />
  );
}
