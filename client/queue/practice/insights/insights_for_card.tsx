/*
 * Puts an "Insights" button below a revealed card and opens the insights panel beneath it on
 * request. insightsOffered decides from the card's state, the user's setting and the AI permission
 * whether the button is there at all. A click takes the card's texts into state, which makes the
 * panel render, and scrollToInsights runs a frame later on the measured boxes. Further clicks take
 * the same path, so one button leads both down to the panel and back up to the card.
 */
import { type ReactElement, useRef, useState } from "react";
import { mayUseAi } from "#client/ai_calls/calls/may_use_ai.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { LightbulbOutlineIcon } from "#client/ui/icons/icons.ts";
import { queueSettings } from "../../queue_settings.ts";
import { ListCard } from "../card/list_card.ts";
import { MultipleChoiceCard } from "../card/multiple_choice_card.ts";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";
import { isRight } from "../card/typed_answer.ts";
import { sourcesOfCard } from "./card_places.tsx";
import type { InsightTexts } from "./insight_sections.ts";
import { computeInsightPanelGeometry, nextInsightScroll } from "./panel_geometry.ts";
import { textsOfCard } from "./texts_of_card.ts";

const InsightsPanel = lazyComponent(async () => (await import("./insights_panel.tsx")).InsightsPanel, null);

/** The way to what there is to know about the card, once it is revealed. No AI is asked before somebody wants it. */
export function InsightsForCard({ card }: { card: SpacedRepetitionBase }): ReactElement | null {
  const { hasAi, isOffered } = useReactive(() => insightsOffered(card), [card], "insights");
  const [texts, setTexts] = useState<InsightTexts>();
  const panel = useRef<HTMLElement>(null);
  // The hooks stand above this return because React needs them in the same order at each render,
  // offered or not.
  if (!isOffered) return null;
  const open = () => {
    // The texts are a snapshot from the moment of the click. Until there are some the panel isn't
    // mounted, so nothing in it runs.
    setTexts(textsOfCard(card));
    // The panel has its height only then.
    requestAnimationFrame(() => panel.current && scrollToInsights(panel.current));
  };
  return (
    <section ref={panel} aria-label={translate("Insights")} className="pb-6">
      <div className="flex justify-center">
        <Button kind="quiet" size="small" startEnhancer={LightbulbOutlineIcon} onClick={open}>
          {translate("Insights")}
        </Button>
      </div>
      {texts && (
        <div className="mt-2 flex min-h-[40vh] flex-col gap-5 rounded-lg border px-[34px] py-6 zq-clr-background-elevated">
          <InsightsPanel zib={card.item.q} texts={texts} hasAi={hasAi} />
        </div>
      )}
    </section>
  );
}

/** Reactive. Without AI there are the sources of the card, if it has any. */
function insightsOffered(card: SpacedRepetitionBase): { hasAi: boolean; isOffered: boolean } {
  const { card: stored, q } = card.item;
  const wanted = queueSettings.enableFlashcardInsightsInQueue.get();
  // A new card and one whose last score is AGAIN count alike: both get insights under
  // "enableForForgottenCards" alone.
  const isFresh = stored.isNew() || stored.history.at(-1)?.score === RepetitionScore.AGAIN;
  // One wrong typed line is enough. A card without a typed answer gives undefined here, which
  // counts as not missed.
  const isMissed = card.typedGrading.answer?.lines.some((line) => !isRight(line));
  const hasAi = mayUseAi([q], AiFeature.FlashcardInsightsCore);
  const isOffered =
    !(card instanceof MultipleChoiceCard) &&
    card.revealedAnswer &&
    !(card instanceof ListCard && card.canForgetAll) &&
    !card.inForgotModeScreen &&
    !isMissed &&
    wanted !== "disableForAll" &&
    (!isFresh || wanted === "enableForForgottenCards") &&
    (hasAi || isOfSource(q) || sourcesOfCard(q).length > 0);
  return { hasAi, isOffered };
}

const isOfSource = (zib: ZibObject): boolean =>
  !!zib[ZibFieldKeys.SOURCE_SENTENCE_ZIB_ID] || !!zib[ZibFieldKeys.LEARN_PDF_SOURCE_INFO];

/** Or back to the card. */
function scrollToInsights(panel: HTMLElement): void {
  const container = panel.closest<HTMLElement>("[data-queue-scroller]");
  if (!container) return;
  const { scrollTop } = container;
  // The property is text such as "56px", of which parseFloat keeps 56. Where it isn't set the
  // result is NaN, which computeInsightPanelGeometry counts as 0.
  const controlsHeight = Number.parseFloat(
    getComputedStyle(panel).getPropertyValue("--beautiful-queue-bottom-controls-height"),
  );
  // These boxes are measured against the window, so the scroll position has to be added. With the
  // container at 100, an unreached panel at 700 and scrollTop 50, the panel starts at 650 and the
  // target is 634, which leaves a gap of 16.
  const boxOf = (element: HTMLElement) => element.getBoundingClientRect();
  const { height, top } = boxOf(container);
  const geometry = computeInsightPanelGeometry({ height, top, scrollTop }, boxOf(panel), controlsHeight);
  const isCalm = matchMedia("(prefers-reduced-motion: reduce)").matches;
  const isCardAtTop = !!container.querySelector<HTMLElement>("[data-queue-card]")?.offsetTop;
  container.scrollTo({ top: nextInsightScroll(geometry, isCardAtTop), behavior: isCalm ? "instant" : "smooth" });
}
