/*
 * Opens a one-time welcome popup where the user previews card sketches, picks a background and
 * chooses two or four grading buttons. openBeautifulQueueIntroPopup first records that the popup
 * was seen, then turns the given cards into sketches and shows IntroPopup. Inside, the choices are
 * stored as soon as they are made, so the final button just closes the popup. The sketches are
 * built once at opening; the look and the grading mode are read reactively.
 */
import { type ReactElement, useState } from "react";
import { setShowFourGradingButtons, shouldShowFourGradeButtons } from "#client/cards/grading_buttons.ts";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { Accounts } from "#client/settings/account/accounts.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import type { CardItem } from "../../queue_items.ts";
import { queueSettings } from "../../queue_settings.ts";
import { BackgroundPresetPicker } from "../background/background_choice.tsx";
import { BackgroundPreviewNavButton } from "../background/background_controls.tsx";
import { AskedCardSketch, CardSketch } from "../background/card_sketch.tsx";
import { getPageLook } from "../background/page_background.ts";
import { askedFaceOf } from "../card/asked_face.ts";
import type { CardFace } from "../card/card_text.ts";
import { SelectionDot } from "./grading_mode_picker.tsx";

const MOST_CARDS = 4;

/** Greets whoever comes to the beautiful practice, once. `cards`: the one on screen and those behind it. */
export function openBeautifulQueueIntroPopup(cards: readonly CardItem[]): void {
  const { beautifulIntroPopupPendingForUser } = LocalReactiveDataStore.queue;
  // Marked as seen when the popup opens, not when it is closed, so leaving halfway doesn't bring
  // it back. The write is not awaited.
  void queueSettings.hasSeenBeautifulQueueIntroPopup.set(true);
  // The pending mark names one user and is cleared just for that one; a mark left for another
  // account stays. A missing user id is turned into null so that it can equal a stored null.
  if (beautifulIntroPopupPendingForUser.get() === (Accounts.userId() ?? null)) {
    beautifulIntroPopupPendingForUser.set(null);
  }
  // Clicking outside and the close button are both switched off, which leaves "Start practicing"
  // to call closePopup.
  setPopupContent(<IntroPopup sketches={sketchesOf(cards)} />, {
    title: translate("Practice, one card at a time"),
    size: "content",
    maxWidth: "calc(100vw - 32px)",
    allowClickOutsideToCancel: false,
    allowCloseButtonToCancel: false,
  });
}

/** Two made-up ones where the user's own have no words, or nobody else should see them. */
function sketchesOf(cards: readonly CardItem[]): readonly ReactElement[] {
  // The order counts. Private cards go first, before their text is read. Next, questions that hold
  // nothing but "…" and white space are dropped: "… …" goes, "Capital of …" stays. Slicing last
  // means that unusable cards don't use up the four places.
  const questions = cards
    .filter(({ q }) => !q.getHasAncestorWithPrivatePowerup())
    .map((card) => questionInWords(askedFaceOf(card)))
    .filter((question) => /[^…\s]/.test(question))
    .slice(0, MOST_CARDS);
  return questions.length > 0
    ? questions.map((question) => <AskedCardSketch key={question} question={question} />)
    : [<CardSketch key="focused" />, <CardSketch key="outline" isOutline />];
}

/**
 * Typed as plain strings because includes on a narrower list would refuse kinds that are not in
 * it.
 */
const hiddenKinds: readonly string[] = ["answer", "blank", "hiddenCloze", "picture"];

/**
 * Replaces hidden or pictorial parts by "…" and joins the rest as plain text. The text "Capital of
 * " followed by a blank becomes "Capital of …", which doesn't give the answer away.
 */
const questionInWords = ({ question }: CardFace): string =>
  question
    .map(({ kind, text }) => (hiddenKinds.includes(kind) ? "…" : richTextToString(text)))
    .join("")
    .trim();

/**
 * The index stays within the sketches because turn wraps it, and sketchesOf gives at least two
 * made-up ones when no question is usable. With a single sketch the arrows are left out.
 */
function IntroPopup({ sketches }: { sketches: readonly ReactElement[] }): ReactElement {
  const [index, setIndex] = useState(0);
  // No particular queue is meant here, so both queue flags are false. The look is asked for as a
  // preview and may be missing, in which case the frame has no style and no dark class.
  const { isFour, look } = useReactive(
    () => ({
      isFour: shouldShowFourGradeButtons({ isCompactQueue: false, subQueueAllMode: false }),
      look: getPageLook({ isPreview: true }),
    }),
    [],
    "beautifulQueueIntro",
  );
  // Adding the length keeps the sum from going negative, since % keeps the sign in JavaScript.
  // With 4 sketches, back from 0 gives (0 - 1 + 4) % 4 = 3, and on from 3 gives (3 + 1 + 4) % 4 =
  // 0.
  const turn = (by: number) => () => setIndex((index + by + sketches.length) % sketches.length);
  return (
    <div className="flex w-[420px] max-w-full flex-col gap-5">
      <div
        style={look?.style}
        className={`relative grid h-[220px] place-items-center rounded-md pb-8 ${look?.isDark ? "dark" : ""}`}
      >
        {sketches[index]}
        {sketches.length > 1 && (
          <div className="absolute inset-x-0 bottom-3 flex justify-center gap-2">
            <BackgroundPreviewNavButton direction="previous" onClick={turn(-1)} />
            <BackgroundPreviewNavButton direction="next" onClick={turn(1)} />
          </div>
        )}
      </div>
      <div className="flex items-center justify-between gap-4">
        <span id="intro-background" className="font-medium text-base">
          {translate("Background")}
        </span>
        <BackgroundPresetPicker titleId="intro-background" />
      </div>
      <div className="flex flex-col gap-2">
        <GradingButtonsOption fourButtons={false} selected={!isFour} />
        <GradingButtonsOption fourButtons selected={isFour} />
      </div>
      <Button kind="primary" size="large" autoFocus onClick={() => void closePopup()}>
        {translate("Start practicing")}
      </Button>
    </div>
  );
}

/**
 * Stores the choice on click but doesn't mark itself: selected comes from the parent, which reads
 * the setting again. The two options get opposite values, so exactly one is marked.
 */
function GradingButtonsOption({ fourButtons, selected }: { fourButtons: boolean; selected: boolean }): ReactElement {
  return (
    <button
      type="button"
      aria-pressed={selected}
      className={`flex w-full items-center gap-3 rounded-md border px-3 py-2 text-start ${selected ? "zq-clr-border-accent" : "hover:zq-clr-border-strong"}`}
      onClick={() => void setShowFourGradingButtons(fourButtons)}
    >
      <SelectionDot selected={selected} />
      <span>
        <span className="block font-medium text-base">
          {fourButtons ? translate("Four buttons") : translate("Two buttons")}
        </span>
        <span className="block text-ui zq-clr-content-secondary">
          {fourButtons ? translate("More control over your schedule") : translate("Quick and simple")}
        </span>
      </span>
    </button>
  );
}
