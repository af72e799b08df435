/*
 * Lays out one feature slide from its content: an optional mark, the title, the text and the
 * picture. The picture is framed in one of three ways, tested in this order: `isFaded` wins even
 * if there is an `alt`, then an `alt` alone gives a `Picture`, and otherwise the picture stands
 * bare. The two workflow slides fill the same layout from the quiz source chosen earlier.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { useOnboardingStep } from "../onboarding_step.ts";
import { type FeatureSlideContent, quizSlide } from "./feature_slides.tsx";
import { BottomFadeImage, OnboardingSlideText, OnboardingSlideTitle, Picture } from "./slide_parts.tsx";

/** Shows one thing that the application does, and asks nothing. */
export function FeatureSlide({ alt, isFaded, mark, picture, text, title }: FeatureSlideContent): ReactElement {
  return (
    <div className={`flex flex-col gap-3 ${mark ? "items-center text-center" : ""}`}>
      {mark && <Picture alt={mark.alt}>{mark.picture}</Picture>}
      <OnboardingSlideTitle text={title} />
      <OnboardingSlideText>{translate(text)}</OnboardingSlideText>
      {isFaded ? (
        <BottomFadeImage alt={alt}>{picture}</BottomFadeImage>
      ) : alt ? (
        <Picture alt={alt} className="my-auto w-full py-3">
          {picture}
        </Picture>
      ) : (
        picture
      )}
    </div>
  );
}

/**
 * Reads the choice anew at each rendering, so another answer changes the slide without any state
 * here.
 */
export function WorkflowPreviewSlide(): ReactElement {
  return <FeatureSlide {...quizSlide(useOnboardingStep().selectionState.selectedGenQuizzesSubflow, "preview")} />;
}

export function WorkflowResultSlide(): ReactElement {
  return <FeatureSlide {...quizSlide(useOnboardingStep().selectionState.selectedGenQuizzesSubflow, "result")} />;
}
