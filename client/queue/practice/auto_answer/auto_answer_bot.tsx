/*
 * Offers a rabbit that types the answers and, while it is switched on and its day lasts, fills the
 * answer fields of the current card letter by letter. AutoAnswerBot picks between offer, rabbit
 * and nothing from two settings and the date. The buttons of the offer and of the rabbit do not
 * change the view themselves: they write those settings, and the reactive choice follows. Typing
 * begins anew with each card and works directly on the fields in the page, stopping as soon as
 * their content no longer fits the answer.
 */
import { type ReactElement, useEffect, useState } from "react";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { queueSettings } from "../../queue_settings.ts";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";
import { isRight } from "../card/typed_answer.ts";
import type { Practice } from "../practice.ts";
import { tutorCardOf } from "../tutor/tutor_card.ts";
import { isAutoAnswering } from "./auto_answer.ts";

const { aprilFoolsAutoTypeAnswer: isOn, aprilFoolsAutoTypeAnswerAcknowledgedPrompt: isAcknowledged } = queueSettings;
const PAUSE_MS = 600;
const LETTER_MS = 70;

interface BotProps {
  card: SpacedRepetitionBase;
  practice: Practice;
}

/** Offers to do the work, and then does a part of it: the user still grades. */
export function AutoAnswerBot(props: BotProps): ReactElement | null {
  // The bot must be asked for first. Enabling it also marks the prompt as acknowledged, so the
  // other order would show nothing while the bot is on.
  const shown = useReactive(
    () => (isAutoAnswering() ? "bot" : isAcknowledged.get() ? "nothing" : "offer"),
    [],
    "autoAnswerBot",
  );
  if (shown === "nothing") return null;
  return shown === "bot" ? <BotAtDesk {...props} /> : <Offer />;
}

function Offer(): ReactElement {
  return (
    <section className="mb-6 flex items-center gap-4 rounded-lg border px-5 py-4 zq-clr-background-elevated">
      <Rabbit does="waving" />
      <p className="flex-1 text-base">
        {translate<ReactElement>("Let <b>Hoppy</b> do your flashcards for you, automatically!", {
          b: (text) => <b>{text}</b>,
        })}
      </p>
      <Button
        kind="primary"
        className="bg-(--success)!"
        onClick={() => {
          // Acknowledged as well as switched on, so that the offer does not come back when the
          // rabbit's day is over.
          void isAcknowledged.set(true);
          void isOn.set(true);
        }}
      >
        {translate("Enable")}
      </Button>
      <Button onClick={() => void isAcknowledged.set(true)}>{translate("Not Now")}</Button>
    </section>
  );
}

function BotAtDesk({ card, practice }: BotProps): ReactElement {
  const [isTyping, setTyping] = useState(false);
  // True as soon as one typed line is not right. Without a typed answer it is undefined, and the
  // rabbit just waits.
  const isWrong = useReactive(() => card.typedAnswer?.lines.some((line) => !isRight(line)), [card], "rabbitIsWrong");
  // The effect hands React the stop function as its cleanup. It runs before the next card's effect
  // and when the rabbit leaves the page, so no timer goes on typing for an old card.
  useEffect(() => typeAnswer(card, setTyping), [card]);
  return (
    <section className="mb-6 flex items-center gap-3">
      <Rabbit does={isTyping ? "typing" : isWrong ? "throwing" : "waiting"} />
      <Tooltip label={translate("Do you want to answer yourself? Then switch the bot off.")} openDelay={0}>
        <Button size="small" onClick={() => void fire(practice)}>
          {translate("Fire Hoppy")}
        </Button>
      </Tooltip>
    </section>
  );
}

/** At its desk. It throws its carrot when an answer was wrong. */
function Rabbit({ does }: { does: "waving" | "typing" | "waiting" | "throwing" }): ReactElement {
  const isBusy = does === "waving" || does === "typing";
  return (
    <svg
      aria-hidden
      width="72"
      height="56"
      viewBox="0 0 72 56"
      className="shrink-0 overflow-visible zq-clr-content-secondary"
    >
      <g className={isBusy ? "animate-bounce" : ""} fill="currentColor">
        <ellipse cx="16" cy="12" rx="4" ry="12" transform="rotate(-10 16 12)" />
        <ellipse cx="27" cy="12" rx="4" ry="12" transform="rotate(10 27 12)" />
        <circle cx="21" cy="29" r="11" />
        <ellipse cx="21" cy="47" rx="14" ry="12" />
        <g fill="var(--background-elevated)">
          <circle cx="17" cy="27" r="1.6" />
          <circle cx="26" cy="27" r="1.6" />
          <circle cx="21.5" cy="32" r="1.4" />
        </g>
      </g>
      {does !== "waving" && <path d="M34 46h36v4H34zM38 50h3v6h-3zM63 50h3v6h-3z" fill="var(--border-strong)" />}
      <path
        d="M0 0l16-4-16-4q-4 4 0 8z"
        fill="#e8702e"
        className="transition-transform duration-500"
        style={{ transform: does === "throwing" ? "translate(52px, 16px) rotate(40deg)" : "translate(42px, 45px)" }}
      />
    </svg>
  );
}

/** Letter by letter, until the user takes over. Answers a function that stops it. */
function typeAnswer(card: SpacedRepetitionBase, setTyping: (isTyping: boolean) => void): () => void {
  // One expected answer for each line, matched with the fields by position.
  const answers = tutorCardOf(card).answer.split("\n");
  let timer: ReturnType<typeof setTimeout>;
  // Serves both as the end of the typing and as the cleanup of the effect. Clearing a timer that
  // has already fired does nothing, so it may run more than once.
  const stop = () => {
    clearTimeout(timer);
    setTyping(false);
  };
  const typeNext = () => {
    // Looked up again for each letter, so fields that were rendered anew in the meantime are
    // found.
    const fields = [...document.querySelectorAll<HTMLInputElement>("[data-typed-answer]")];
    // The first field that is shorter than its answer. With answers "cat" and "dog" and fields
    // "cat" and "d", place is 1 and the field becomes "do".
    const place = fields.findIndex(({ value }, i) => value.length < (answers[i]?.length ?? 0));
    const [field, answer] = [fields[place], answers[place]];
    // When every field is long enough, place is -1, both values are undefined and typing ends. It
    // also ends when the field holds text that the answer does not begin with, so what the user
    // typed is not overwritten. An empty field passes, since every string starts with the empty
    // one.
    if (!field || !answer?.startsWith(field.value)) return stop();
    // Setting the value from a script fires no input event, so listeners for typing do not hear of
    // these letters.
    field.value = answer.slice(0, field.value.length + 1);
    setTyping(true);
    timer = setTimeout(typeNext, LETTER_MS);
  };
  timer = setTimeout(typeNext, PAUSE_MS);
  return stop;
}

async function fire({ queue }: Practice): Promise<void> {
  const isMeant = await confirmUser(translate("Hoppy has worked so hard. Do you really want to let him go?"), {
    acceptButtonLabel: translate("Fire Hoppy"),
  });
  if (!isMeant) return;
  // Acknowledging matters here too: with the bot off and the prompt unacknowledged, the offer
  // would appear again at once. Both writes are awaited before the card is moved, so that the
  // rabbit is switched off before another card comes up.
  await Promise.all([isOn.set(false), isAcknowledged.set(true)]);
  queue.moveCurrentCardToBackOfQueue({ score: RepetitionScore.TOO_EARLY }, { countAsPracticedCard: false });
  setPopupContent(
    <div className="text-base">
      <p className="mb-3 font-semibold">{translate("Thank you for practicing with Hoppy!")}</p>
      <p>
        {translate(
          "Nobody can learn for you. But you can type your answers, and have them graded by AI: open the “...” menu at the top right of the queue and enable “Type in Answer”.",
        )}
      </p>
    </div>,
    { size: "sm", title: translate("April Fools!") },
  );
}
