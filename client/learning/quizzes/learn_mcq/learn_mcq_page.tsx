/*
 * Asks the cards of a deck round by round until each was answered right. The page loads the cards
 * and checks that there are enough to choose from; Rounds then shows one of three views: a
 * question, the summary of a finished round, or the closing message. Where the person stands is
 * kept as a text in a draft, and round and remaining cards are read from it at each render, so
 * progress is made by writing a new text.
 */
import { type ReactElement, useMemo, useState } from "react";
import { RichTextViewer } from "#client/editor/line/rich_text_viewer.tsx";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useAsyncWithLoader } from "#client/ui/hooks/use_async.ts";
import { useKeptDraft } from "#client/ui/hooks/use_kept_draft.ts";
import { navigateToLearnSummary } from "../../plan/summaries/open_summary.ts";
import { letterOf, QuestionFrame } from "../questions/question_frame.tsx";
import { AnswerOption } from "../screen/question_view.tsx";
import { type LearnMCQCard, loadLearnMCQCards, type OriginOfDeck } from "./learn_cards.ts";
import { LearnMCQQuestionCell, LearnMCQRoundSummary } from "./round_summary.tsx";
import { canChoose, choicesFor, placeFromText, placeToText, roundsOf } from "./rounds.ts";

interface LearnMCQPageProps {
  deckId: string;
  /**
   * Without them the whole deck is asked.
   */
  cardIds?: readonly string[];
}

/** The cards of a deck in rounds, each with its answer to be chosen among those of other cards. Schedules stay as they are. */
export function LearnMCQPage({ cardIds, deckId }: LearnMCQPageProps): ReactElement {
  // The ids are joined to one text, so a new array with the same ids doesn't count as a change.
  const { loading, state } = useAsyncWithLoader(() => loadLearnMCQCards(deckId, cardIds), [deckId, cardIds?.join()]);
  // The spinner is for the first load only: cards that are already there stay in view during
  // another.
  if (loading && !state) return <CenteredSpinner />;
  if (!state || !canChoose(state.cards)) {
    return (
      <LearnMCQMessage
        title={translate("There are too few cards here to choose from")}
        subtitle={translate("It takes three cards with different answers. Write them as “question >> answer”.")}
      />
    );
  }
  const readSummary = ({ section, source }: OriginOfDeck) =>
    navigateToLearnSummary(source, section, { afterReadAction: { documentZibId: deckId, cardIds } });
  // Another deck mounts Rounds anew, so no chosen answer is carried over. The name holds the card
  // ids too: a selection such as "deck,a,b" keeps its place apart from that of the whole deck.
  return <Rounds key={deckId} name={[deckId, ...(cardIds ?? [])].join()} {...state} onReadSummary={readSummary} />;
}

interface RoundsProps {
  /** Under which the place in them is kept. */
  name: string;
  cards: readonly LearnMCQCard[];
  deckName: string;
  /**
   * Missing where the cards don't lead back to a section. The summary of a round then has no
   * source, and onReadSummary does nothing.
   */
  origin?: OriginOfDeck;
  /** Which leads back here. */
  onReadSummary(origin: OriginOfDeck): void;
}

function Rounds({ cards, deckName, name, onReadSummary, origin }: RoundsProps): ReactElement {
  const rounds = useMemo(() => roundsOf(cards), [cards]);
  const [kept, keep] = useKeptDraft(`choices.${name}`);
  const { left, round } = placeFromText(kept, rounds);
  // Not kept with the place: whoever leaves between choosing and "Next" is asked the same card
  // again.
  const [chosenId, setChosenId] = useState<string>();
  // The first of the remaining cards is the one asked; none is left once the round is done.
  const [card] = left;

  const [isOver, setOver] = useState(false);
  // Also ends the quiz: behind the last round there are no cards, so the kept place is emptied and
  // the closing message shows. With 3 rounds, startRound(3) does that, and startRound(0) begins
  // again.
  const startRound = (next: number) => {
    const cardsOfNext = rounds[next];
    setOver(!cardsOfNext);
    keep(cardsOfNext ? placeToText({ round: next, left: cardsOfNext }) : "");
    setChosenId(undefined);
  };
  if (isOver) {
    return (
      <LearnMCQMessage
        title={translate("All cards were asked")}
        subtitle={translate("Practice them as flashcards next, without the answers in sight.")}
      >
        <Button onClick={() => startRound(0)}>{translate("Start again")}</Button>
      </LearnMCQMessage>
    );
  }
  // Has to stand below the check of isOver and above all that reads the card. The kept place stays
  // at this finished round until onContinue starts the next.
  if (!card) {
    return (
      <LearnMCQRoundSummary
        cards={rounds[round]!}
        title={deckName}
        roundNumber={round + 1}
        isLastRound={round === rounds.length - 1}
        onContinue={() => startRound(round + 1)}
        source={origin?.source}
        onReadSummary={() => origin && onReadSummary(origin)}
      />
    );
  }
  const isAnswered = chosenId !== undefined;
  // Moves the first card out or to the back. Of A, B, C a right answer to A leaves B, C, and a
  // wrong one B, C, A. A last card that was missed comes back at once, so a round can't end with a
  // miss.
  const goOn = () => {
    // What was wrong comes again at the end of the round.
    keep(placeToText({ round, left: chosenId === card.id ? left.slice(1) : [...left.slice(1), card] }));
    setChosenId(undefined);
  };
  // The bar counts cards answered right: with 7 in the round and 5 left it stands at 2 / 7, about
  // 29%. A wrong answer keeps the number left, so the bar doesn't move.
  const total = rounds[round]!.length;
  // Other answers come from the whole deck, not just from this round. This runs again when an
  // answer is chosen, so the order must be the same for the same card, or the options would jump
  // as they are revealed.
  const choices = choicesFor(card, cards);
  // The first choice stands: once it is made, the frame gets no option ids and onSelect does
  // nothing. Only then is there an onNext, and the button is enabled.
  return (
    <QuestionFrame
      name={kept}
      optionIds={isAnswered ? [] : choices.map(({ id }) => id)}
      onChoose={setChosenId}
      onNext={isAnswered ? goOn : undefined}
      className="@container h-full overflow-y-auto zq-clr-background-secondary"
    >
      <div className="mx-auto max-w-[720px] px-4 pt-14 pb-10">
        <ProgressBar
          percentage={((total - left.length) / total) * 100}
          aria-label={translate("Round {{round,number}}", { round: round + 1 })}
          className="mb-4"
        />
        <div className="rounded-lg border px-9 pt-7 pb-6 shadow-10 zq-clr-background-primary">
          <div className="font-semibold text-xl">
            <LearnMCQQuestionCell card={card} />
          </div>
          <div role="radiogroup" aria-label={translate("Answers")} className="-mx-4 mt-6 flex flex-col">
            {choices.map((choice, n) => (
              <AnswerOption
                key={choice.id}
                letter={letterOf(n)}
                isSelected={choice.id === chosenId}
                isRevealed={isAnswered}
                isCorrect={choice.id === card.id}
                onSelect={() => !isAnswered && setChosenId(choice.id)}
              >
                <RichTextViewer richText={choice.answer} className="pointer-events-none" />
              </AnswerOption>
            ))}
          </div>
        </div>
        <div className="mt-4 flex justify-end">
          <Button kind="primary" size="large" shortcut="Enter" disabled={!isAnswered} onClick={goOn}>
            {translate("Next")}
          </Button>
        </div>
      </div>
    </QuestionFrame>
  );
}

interface LearnMCQMessageProps {
  title: string;
  subtitle: string;
  /**
   * What can be done next, below the words. The message about too few cards has nothing here.
   */
  children?: ReactElement;
}

function LearnMCQMessage({ children, subtitle, title }: LearnMCQMessageProps): ReactElement {
  return (
    <div className="flex h-full flex-col items-center justify-center gap-3 px-4 text-center">
      <h1 className="font-semibold text-xl">{title}</h1>
      <p className="max-w-[560px] text-base zq-clr-content-secondary">{subtitle}</p>
      {children}
    </div>
  );
}
