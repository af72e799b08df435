/*
 * Shows the results of a run as a list of cards, with a footer whose message and buttons follow
 * the state of the writing. useCardResults turns the run into cards, problems, pictures and the
 * choice of what to keep, and the components here only display that and pass presses back. While
 * any section is waiting or being written, saving is disabled and the other actions give way to a
 * stop button.
 */
import { type ReactElement, useEffect, useRef } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { issueReports } from "#client/ui/needs.ts";
import { AppVersion } from "#libs/shared/app_version.ts";
import type { CardOptions } from "./card_options.ts";
import { canBeTriedAgain, type SectionResult } from "./card_run.ts";
import { type CardsToKeep, useCardResults } from "./use_card_results.ts";
import { WrittenCards } from "./written_cards.tsx";

/**
 * Takes all that useCardResults needs, and passes it on unchanged.
 */
interface ResultsProps extends CardsToKeep {
  /**
   * Gets undefined when no card is pointed at, or when the card has no sentence.
   */
  onPoint(sentence: string | undefined): void;
}

/** The cards as they come, of which people keep some. */
export function WrittenResults({ onPoint, ...toKeep }: ResultsProps): ReactElement {
  const { run, options } = toKeep;
  const { results, cards, kept, problems, isSaving, pictureSearch, ...chosen } = useCardResults(toKeep);
  const list = useRef<HTMLDivElement>(null);
  // An entry may hold an empty problem, so the values are looked at and not just the size of the
  // map.
  const hasProblems = [...problems.values()].some((problem) => problem);
  // Waiting counts too: otherwise the footer could offer saving while sections are still in the
  // queue.
  const isWriting = results.some(({ status }) => status === "waiting" || status === "writing");
  // True for failed sections, and for stopped ones without cards. It also keeps the footer from
  // saying that the text makes no cards when the writing merely broke off.
  const isIncomplete = results.some(canBeTriedAgain);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the button that began or stopped the writing has gone, with the focus
  useEffect(() => {
    // When a focused button is removed, the focus falls back to the body. Only then is it moved to
    // the list, so a focus that is elsewhere is not taken away.
    if (document.activeElement === document.body) list.current?.focus();
  }, [isWriting]);

  return (
    <>
      <div ref={list} tabIndex={-1} className="min-h-0 flex-1 overflow-y-auto px-6 pb-6 outline-none">
        <WrittenCards
          results={results}
          leftOut={chosen.leftOut}
          problems={problems}
          pictures={chosen.pictures}
          onRemovePicture={chosen.removePicture}
          onPress={chosen.press}
          onPoint={(id) => onPoint(cards.find((card) => card.id === id)?.sentence)}
        />
      </div>
      <footer className="flex h-16 shrink-0 items-center gap-2 border-t px-6 text-ui">
        <span role="status" className="flex-1 zq-clr-content-secondary">
          {isWriting
            ? translate("Writing cards")
            : hasProblems
              ? translate("Some cards may be wrong. Look at them before you save.")
              : cards.length === 0 && !isIncomplete && translate("Nothing in this text makes a card.")}
        </span>
        {!isWriting && (cards.length > 0 || results.some(({ unread }) => unread)) && issueReports().open && (
          <Button kind="quiet" onClick={() => giveFeedback(results, options)}>
            {translate("Give feedback")}
          </Button>
        )}
        {!isWriting && kept.some(({ isOfQuiz }) => !isOfQuiz) && (
          <Button kind="quiet" isLoading={pictureSearch.isLoading} onClick={() => void pictureSearch.run()}>
            {translate("Find pictures")}
          </Button>
        )}
        {isWriting && <Button onClick={() => run.stop()}>{translate("Stop")}</Button>}
        {!isWriting && isIncomplete && <Button onClick={() => run.tryAgain()}>{translate("Try again")}</Button>}
        <Button
          kind="primary"
          isLoading={isSaving}
          disabled={isWriting || kept.length === 0}
          onClick={() => void chosen.save()}
        >
          {kept.length === 1
            ? translate("Save 1 card")
            : translate("Save {{count, number}} cards", { count: kept.length })}
        </Button>
      </footer>
    </>
  );
}

/**
 * Opens a report with the version, the settings, the texts as they were sent and what was written.
 * The button that calls this is shown only when issueReports has an open function, which the
 * non-null assertion below relies on.
 */
function giveFeedback(results: readonly SectionResult[], options: CardOptions): void {
  const texts = results.map(({ section }) => section.text).join("\n\n");
  // A reply in which nothing could be found goes in as it came; otherwise the groups are written
  // out as JSON.
  const written = results.map(({ groups, unread }) => unread ?? JSON.stringify(groups, null, 2)).join("\n\n");
  const settings = JSON.stringify(options, null, 2);
  void issueReports().open!({
    anchor: "AICardGeneration",
    description: translate(
      "This feature is new. We're trying to make it really good. We'd really appreciate feedback here – please tell us why you didn't like these cards and how we can improve it!",
    ),
    enclosed: [translate("The text, and the cards made of it")],
    // The strings were made at the press of the button, so the report shows the cards as they were
    // then, even if the run goes on.
    prepare: () => `Version: ${AppVersion}\nSettings: ${settings}\n\n${texts}\n\n${written}\n\n`,
  });
}
