/*
 * Shows the pause after a round of multiple-choice cards: the cards with their answers, a button
 * to go on and, where AI may be used, a field for asking the tutor. The parent owns the flow and
 * hears of each step through callbacks; the draft question is the only state kept here. A question
 * leaves as one chat prompt that holds all cards of the round, so the tutor knows what was just
 * asked. Each card's question is drawn by its own cell, which follows the card's ancestors
 * reactively and so draws again when they change.
 */
import { Fragment, type ReactElement, useState } from "react";
import { withQuote } from "#client/ai_agent/controller/quotes.ts";
import { openAIChatWithPrompt } from "#client/ai_agent/open_chat.ts";
import { mayUseAi } from "#client/ai_calls/calls/may_use_ai.ts";
import { RichTextViewer } from "#client/editor/line/rich_text_viewer.tsx";
import { sharedName, sharedText } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { LearnMCQCard } from "./learn_cards.ts";

interface LearnMCQRoundSummaryProps {
  cards: readonly LearnMCQCard[];
  /**
   * Changes the label of the main button only. onContinue is called in both cases, so the caller
   * has to tell finishing from going on.
   */
  isLastRound: boolean;
  onContinue(): void;
  /**
   * Shown as it comes, with nothing added. A caller that counts rounds from 0 must add the 1
   * itself.
   */
  roundNumber: number;
  title: string;
  /** From which the cards were written. */
  source?: ZibObject;
  onReadSummary(): void;
}

/** Between two rounds: what was asked, and time to think about it. */
export function LearnMCQRoundSummary(props: LearnMCQRoundSummaryProps): ReactElement {
  const { cards, isLastRound, onContinue, onReadSummary, roundNumber, source, title } = props;
  const [question, setQuestion] = useState("");
  const zibs = cards.map(({ zib }) => zib);
  // The tutor gets the text of every card, so the permission is asked for all of them together.
  // The dependency is cards, because zibs is a new array on each render.
  const hasTutor = useReactive(() => mayUseAi(zibs, AiFeature.AiTutor), [cards], "LearnMCQRoundSummary");
  // Asked about the source, not the cards, and under another feature than the tutor. One button
  // can therefore show without the other, and without a source there is no summary to read.
  const hasSummary = useReactive(() => !!source && mayUseAi([source], AiFeature.LearnPDF), [source], "hasSummary");
  const ask = () => {
    // The same test disables the button, so a question of blanks such as "   " neither enables it
    // nor gets past this line.
    if (!question.trim()) return;
    openAIChatWithPrompt({ prompt: followUpPrompt(cards, question.trim()), submitImmediately: true });
    // Emptied right after the hand-over, which disables the button again, so a second click cannot
    // send the same question twice.
    setQuestion("");
  };
  return (
    <div className="h-full overflow-y-auto">
      <div className="mx-auto flex max-w-[1100px] flex-wrap items-start gap-10 px-6 py-12">
        <section className="flex min-w-[280px] max-w-[430px] flex-1 flex-col gap-5">
          <div>
            <div className="font-medium text-sm uppercase zq-clr-content-secondary">
              {translate("Round {{round,number}} Complete", { round: roundNumber })}
            </div>
            <h1 className="font-[650] text-2xl">{translate("Reflect on {{title}}", { title })}</h1>
            <p className="mt-1 text-base zq-clr-content-secondary">
              {translate(
                "Before moving on, pause for a moment and check whether these answers feel connected or only memorized.",
              )}
            </p>
          </div>
          {hasTutor && (
            <div className="flex flex-col items-start gap-2">
              <TextArea
                className="w-full"
                aria-label={translate("Ask about these cards")}
                placeholder={translate("Ask about these cards")}
                value={question}
                onChange={setQuestion}
              />
              <Button disabled={!question.trim()} onClick={ask}>
                {translate("Ask the tutor")}
              </Button>
            </div>
          )}
          <div className="flex flex-wrap gap-2">
            <Button kind="primary" size="large" onClick={onContinue}>
              {isLastRound ? translate("Finish") : translate("Next round")}
            </Button>
            {hasSummary && (
              <Button size="large" onClick={onReadSummary}>
                {translate("Read Summary")}
              </Button>
            )}
          </div>
        </section>
        <section className="min-w-[300px] flex-[1.4]">
          <h2 className="mb-2 font-semibold text-ui">{translate("Cards Reviewed")}</h2>
          <div className="max-h-[calc(100vh-188px)] overflow-y-auto">
            {cards.map((card) => (
              <div key={card.id} className="flex flex-wrap gap-x-6 gap-y-1 border-t py-3 text-base">
                <div className="line-clamp-2 min-w-[140px] flex-[0.42] font-medium">
                  <LearnMCQQuestionCell card={card} />
                </div>
                <RichTextViewer richText={card.answer} className="min-w-[140px] flex-[0.58]" />
              </div>
            ))}
          </div>
        </section>
      </div>
    </div>
  );
}

/** The question behind what it stands in. */
export function LearnMCQQuestionCell({ card }: { card: LearnMCQCard }): ReactElement {
  // The card's own entry is taken out by its id, so the card is not named in front of its own
  // question.
  const above = useReactive(
    () => card.zib.getAncestorsAsyncReactive().filter(({ _id }) => _id !== card.zib._id),
    [card],
    "LearnMCQQuestionCell",
  );
  // The deck has its name on the page.
  const belowDeck = above.slice(above.findIndex(({ _id }) => _id === card.deckId) + 1);
  // With ancestors Root, Deck, Topic the deck is found at 1, the slice starts at 2 and only "Topic
  // / " is shown. Where the deck is not among them, findIndex gives -1, the slice starts at 0 and
  // all names are shown.
  const context = belowDeck.map((zib) => zib.getKeyAsString());
  return (
    <>
      {context.map((name, n) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two may have one name
        <Fragment key={n}>
          <span className="zq-clr-content-tertiary">{`${name} / `}</span>
        </Fragment>
      ))}
      {card.questionText ? (
        <RichTextViewer richText={card.question} className="inline-block" />
      ) : (
        translate("No question text")
      )}
    </>
  );
}

/**
 * Puts the cards in as blocks numbered from 1, then hands them to withQuote apart from the
 * student's own words.
 */
function followUpPrompt(cards: readonly LearnMCQCard[], request: string): string {
  const blocks = cards.map(
    ({ answer, question, zib }, n) =>
      `${n + 1}. Question: ${sharedText(zib, question).trim()}\nAnswer: ${sharedText(zib, answer).trim()}`,
  );
  // The first card speaks for the whole round: its deck gives the title. The list must not be
  // empty, since taking deckId from undefined would throw.
  const [{ deckId, zib }] = cards as [LearnMCQCard];
  // Read once, without reactivity, because this runs on a click and not while rendering. If no
  // deck is found, the title is left empty and the prompt is still sent.
  const deck = getZibCollection(zib.owner).findOne(deckId, { reactive: false });
  const title = deck ? sharedName(deck) : "";
  const round = [
    `I just finished a Learn MCQ round in the deck "${title}".`,
    `Round: ${title}`,
    `Cards:\n${blocks.join("\n\n")}`,
  ];
  return withQuote(round.join("\n\n"), `My follow-up question:\n${request}`);
}
