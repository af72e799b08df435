/*
 * Interrupts practice at a card that keeps being forgotten, shows the card with its answer and
 * offers ways to deal with it. The slide passes its actions to QueueSlide, while the card face
 * below reads path and text reactively, so that they follow changes to the notes. In a read-only
 * queue the ways to change the card are left out, and going on, the settings and the help article
 * remain.
 */
import type { ReactElement } from "react";
import { isShared, sharedName, sharedText } from "#client/model/zib/shared_text.ts";
import { titleOrUntitledAsyncReactive } from "#client/model/zib/title_with_references.ts";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { settingsPage } from "#client/ui/needs.ts";
import { toggleCurrentCardPractice } from "../../practice/card/card_actions.ts";
import { ancestorsOf, hiddenAncestorOf } from "../../practice/card/card_hierarchy.ts";
import { plainLine } from "../../practice/card/card_text.ts";
import { clusterLine } from "../../practice/card/cluster_text.ts";
import { isReadOnlyQueue } from "../../practice/controller/queue_props.ts";
import { LinesBelow } from "../../practice/faces/answer_lines_view.tsx";
import { CardText } from "../../practice/faces/card_text_view.tsx";
import { LeechSuggestion } from "../../practice/leech/leech_suggestion.tsx";
import type { Practice } from "../../practice/practice.ts";
import type { CardItem, LeechItem } from "../../queue_items.ts";
import { wayToHelp } from "./help_pages.ts";
import { QueueSlide } from "./queue_slide.tsx";

/** A card that is forgotten again and again is mostly badly written. */
export function LeechSlide({ item: { card }, practice }: { item: LeechItem; practice: Practice }): ReactElement {
  const { queue } = practice;
  // Somebody else's notes can't be changed.
  const isReadOnly = isReadOnlyQueue(practice.props);
  // The slide is left before the toggle is called, and the toggle also gets the queue. Its result
  // is not awaited, so keep this order when adding steps.
  const stopPractising = () => {
    queue.leaveSlide();
    void toggleCurrentCardPractice(card, queue);
  };
  const title = translate("You keep forgetting this card");
  // The card is drawn as a child, which QueueSlide doesn't include in what it tells the tutor by
  // default, so title, name and text are joined here as three lines. An unshared card gives an
  // empty string, which also keeps the title and text from being used instead.
  const textForTutor = useReactive(
    () => (isShared(card.q) ? [title, sharedName(card.q), sharedText(card.q, card.q.value)].join("\n") : ""),
    [card],
    "leechForTutor",
  );
  return (
    <QueueSlide
      title={title}
      textForTutor={textForTutor}
      text={translate("It may ask for too much at once, or be too much like another one.")}
      onContinue={{ label: translate("Go on"), run: () => queue.leaveSlide() }}
      others={[
        ...(isReadOnly
          ? []
          : [
              { label: translate("Edit card"), run: () => practice.editCard(card) },
              { label: translate("Don't practice this card"), run: stopPractising },
            ]),
        {
          label: translate("Change when this appears"),
          // Doesn't leave the slide, so the user still has to decide about the card after looking
          // at the settings.
          run: () => settingsPage().open("Queue", undefined, "leech"),
        },
        ...wayToHelp(translate("About struggling cards"), "dealing-with-leech-cards"),
      ]}
    >
      <LeechCardFace item={card} />
      {!isReadOnly && <LeechSuggestion item={card} onAccepted={() => queue.leaveSlide()} />}
    </QueueSlide>
  );
}

/** Question and answer, and where they stand. */
function LeechCardFace({ item }: { item: CardItem }): ReactElement {
  const { q } = item;
  // Path and text come from one reactive read, so they are worked out together. Two ancestors
  // named A and B give "A  ›  B", in the order in which ancestorsOf returns them.
  const { path, text } = useReactive(
    () => {
      // If reactOnUpdates gives nothing, the q held by the item is used, so there is still a text
      // to show.
      const zib = q.reactOnUpdates() ?? q;
      // Used for clusterLine only. A card with a hidden ancestor takes the plain line of its own
      // key and value instead.
      const asked = { asked: item.cardType, later: [], isAnswerBelow: false };
      return {
        path: ancestorsOf(q).map(titleOrUntitledAsyncReactive).join("  ›  "),
        text: hiddenAncestorOf(item) ? plainLine(zib.key, zib.value) : clusterLine(zib, asked),
      };
    },
    [item],
    "leechCard",
  );
  // A card without ancestors has an empty path, and then the line above the text is left out
  // altogether.
  return (
    <div className="queue-cluster mt-6 w-full rounded-md border px-5 py-4 text-start zq-clr-background-elevated">
      {path && <div className="mb-1 whitespace-pre-wrap text-sm zq-clr-content-tertiary">{path}</div>}
      <CardText zib={q} text={text} revealed />
      <LinesBelow zib={q} />
    </div>
  );
}
