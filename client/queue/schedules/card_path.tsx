/*
 * Shows the chain of steps that leads from a card's note to a deck, and at most steps a control to
 * break it there. The chain comes from the graph index as ids, is joined with the notes, and is
 * drawn step by step, where the words for a step also need the one after it. When a switch or a
 * remove button has done its work, the step calls back to the list, which raises a counter and so
 * searches the path anew. If that finds nothing, the popup says that the card has left the deck.
 */
import { type ReactElement, useState } from "react";
import { changeExamDocuments, setExamDateForDeck } from "#client/cards/exams/exam_dates.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { clozesBackOn } from "#client/model/card_settings/clozes_back_on.ts";
import { titleOrUntitledAsyncReactive } from "#client/model/zib/title_with_references.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { Switch } from "#client/ui/controls/switch.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useAsync, useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { Menu } from "#client/ui/popups/menu.tsx";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { deckPriorities, priorityMenu } from "../deck_priority.ts";
import { untilCardsFollow } from "./card_switching.ts";

/** One step from a card's note to a deck. `type` says how it leads to the next one. */
interface CardPathItem {
  /**
   * Also decides which control the step gets, and what that does.
   */
  type: "zib" | "has_tag" | "source" | "in_portal" | "topic" | "deck";
  zib: ZibObject;
}

/** Why a card is practised with a deck, and how to end that at each step. Resolves when the user has looked. */
export function openCardPath(zib: ZibObject, deck: ZibObject): Promise<void> {
  // The closing of the popup is what resolves it, whether or not anything was changed. It carries
  // no result, so a caller has to look for itself.
  return new Promise((resolve) => {
    setPopupContent(<CardPath zib={zib} deck={deck} />, {
      title: translate("Why this card is here"),
      size: "md",
      onClose: () => resolve(),
    });
  });
}

/** In the graph index: a search that reads notes would ask the database thousands of times. */
async function findCardPathToDeck(zib: ZibObject, deck: ZibObject): Promise<CardPathItem[]> {
  const graph = await getTinyGraphAsync(zib.owner);
  const path = await graph.pathToDeck(zib[X_NUMBER_ID] ?? 0, deck[X_NUMBER_ID]);
  // The set keeps a note that occurs at two steps from being asked for twice.
  const zibs = await getZibCollection(zib.owner).findManyAsync([...new Set(path.map(({ zibId }) => zibId))]);
  // The order is taken from the path, not from the notes that came back. A step whose note was not
  // found drops out, and its neighbours move together: of A, B, C without B, A is then described
  // by its relation to C.
  return path.flatMap(({ type, zibId }) => {
    const found = zibs.find(({ _id }) => _id === zibId);
    return found ? { type, zib: found } : [];
  });
}

function CardPath({ deck, zib }: { deck: ZibObject; zib: ZibObject }): ReactElement {
  // Its value is shown nowhere. As a dependency of the search below, a higher number makes it run
  // again.
  const [version, setVersion] = useState(0);
  const path = useAsync(() => findCardPathToDeck(zib, deck), [zib, deck, version]);
  // No path yet means that the search is still running. An empty array is truthy, so it gets past
  // this line to the message below.
  if (!path) return <CenteredSpinner />;
  if (path.length === 0) {
    return <p className="zq-clr-content-secondary">{translate("It no longer belongs to this deck.")}</p>;
  }
  // The key joins type and id, so that a note which stands in the path in two roles gets two keys.
  return (
    <ol className="flex flex-col">
      {path.map((item, index) => (
        <Step
          key={`${item.type} ${item.zib._id}`}
          item={item}
          next={path[index + 1]}
          deck={deck}
          isOfCard={item.zib._id === zib._id}
          onChanged={() => setVersion((count) => count + 1)}
        />
      ))}
    </ol>
  );
}

interface StepProps {
  item: CardPathItem;
  /** Towards the deck. */
  next?: CardPathItem;
  deck: ZibObject;
  /**
   * Whether the step's note is the card's own. Its switch then acts on the card instead of on what
   * lies below.
   */
  isOfCard: boolean;
  /**
   * Also called when the change failed, or when the user said no to it.
   */
  onChanged(): void;
}

function Step(props: StepProps): ReactElement {
  const { item, next } = props;
  const name = useReactive(
    () => titleOrUntitledAsyncReactive(item.zib.reactOnUpdates() ?? item.zib),
    [item.zib],
    "cardPathStep",
  );
  return (
    <li className="flex min-h-12 items-center gap-3 border-t py-2 first:border-t-0">
      <div className="min-w-0 flex-1">
        <div className="truncate font-medium text-ui">{name}</div>
        <div className="text-sm zq-clr-content-tertiary">{relationOf(item, next)}</div>
      </div>
      <StepControl {...props} />
    </li>
  );
}

/**
 * All six phrases are built and one is picked. The last step has no next one, and the phrase for
 * the deck needs no name.
 */
function relationOf({ type }: CardPathItem, next: CardPathItem | undefined): string {
  const name = next ? titleOrUntitledAsyncReactive(next.zib) : "";
  return {
    zib: translate("stands in {{name}}", { name }),
    has_tag: translate("is tagged with {{name}}", { name }),
    source: translate("is a source of {{name}}", { name }),
    in_portal: translate("is shown in {{name}}", { name }),
    topic: translate("is a topic of {{name}}", { name }),
    deck: translate("the deck"),
  }[type];
}

const { DisableCards } = BuiltInPowerupCode;
const { FORGET } = ZibFieldKeys;

/**
 * The checks after the hooks choose one of four in this order: nothing, the menu of priorities, a
 * button that removes, a switch. The hooks have to stay above them, since React needs the same
 * ones on each draw.
 */
function StepControl({ deck, isOfCard, item, next, onChanged }: StepProps): ReactElement | null {
  const { type, zib } = item;
  const state = useReactive(
    () => {
      const current = zib.reactOnUpdates() ?? zib;
      const isDisabler = current.hasPowerup(DisableCards);
      // The first two exclude each other: a note that is switched off itself does not also count
      // as switched off from above. Its own switch therefore stays usable.
      return {
        isDisabler,
        isDisabledAbove: !isDisabler && current.hasRecursivePowerup(DisableCards),
        isForgotten: !!current[FORGET],
        priority: deck.getDeckStatus(),
      };
    },
    [zib, deck],
    "cardPathControl",
  );
  // What is done follows from the kind of step, tested from the special to the general. The card's
  // own note falls through to the last case when it carries the powerup itself, because then that
  // has to go before `FORGET` matters.
  const acting = useAsyncAction(async () => {
    try {
      if (type === "topic") await removeTopic(deck, zib);
      else if (type === "has_tag" && next) await zib.removeTypeParent(next.zib);
      else if (isOfCard && !state.isDisabler) {
        // Flips the field. On the way back on, the fields from `clozesBackOn` go into the same
        // update. On the way off, `false` is spread, which adds nothing.
        await zib.update({ [FORGET]: !state.isForgotten, ...(state.isForgotten && clozesBackOn(zib)) });
      } else await zib.toggleDisableDescendantCards();
      // Stands before `onChanged`, so that the new search does not start until this wait is over.
      await untilCardsFollow("cardPath");
    } catch (error) {
      captureException(error);
      toast.error(translate("The cards could not be changed."));
    }
    // Outside the `try`, so that the path is read again after an error too: a part of the change
    // may have been made.
    onChanged();
  });
  const isOff = state.isDisabler || state.isDisabledAbove;
  if (zib.type === ZibType.PORTAL || type === "source") return null;
  // A deck that is switched off gets no menu here. It goes on to the switch, with which it can be
  // turned on again.
  if (type === "deck" && !isOff) {
    const name = deckPriorities().find(({ status }) => status === state.priority)?.name;
    const entry = priorityMenu(deck);
    // The entry need not be an object with options. The menu is empty in that case.
    const options = typeof entry === "object" && "options" in entry ? (entry.options ?? []) : [];
    return (
      <Menu options={options} placement="bottom-end">
        <Button size="small">{name}</Button>
      </Menu>
    );
  }
  if (type === "topic" || type === "has_tag") {
    return (
      <Button size="small" isLoading={acting.isLoading} onClick={() => void acting.run()}>
        {type === "topic" ? translate("Remove Topic") : translate("Remove Tag")}
      </Button>
    );
  }
  const isCardSwitch = isOfCard && !state.isDisabler;
  // A card's own note that is forgotten but not disabled gives `isOff` false and `isOn` false, and
  // the label "Enable Card". With the powerup on the note itself, `isCardSwitch` is false and the
  // label reads "Enable Descendants".
  const isOn = !isOff && !(isCardSwitch && state.isForgotten);
  const label = isCardSwitch
    ? isOn
      ? translate("Disable Card")
      : translate("Enable Card")
    : translate("{{action}} Descendants", { action: isOn ? translate("Disable") : translate("Enable") });
  return (
    <Tooltip label={label}>
      <span>
        <Switch
          aria-label={label}
          checked={isOn}
          // What a folder above has switched off is switched on there.
          disabled={state.isDisabledAbove || acting.isLoading}
          onChange={() => void acting.run()}
        />
      </span>
    </Tooltip>
  );
}

/**
 * Saying no ends it without an error, so the step goes on as after a change and searches the path
 * again.
 */
async function removeTopic(deck: ZibObject, topic: ZibObject): Promise<void> {
  const count = await topic.countOfActiveCardsInDeckFromTinyGraphIncludePausedCards();
  const question = translate("Remove topic and stop practicing {{count}} cards?", { count });
  if (!(await confirmUser(question))) return;
  // The sources are written as a whole list, so the remaining ones are gathered first.
  const others = (await deck.getSourcesAsync()).filter(({ _id }) => _id !== topic._id);
  const config = deck.getExamConfig();
  // A deck without an exam needs no more than its new sources. `void` drops their result, but the
  // write is still waited for.
  if (!config) return void (await deck.setSources(others, true));
  // Its exam has moved the cards of the topic, and has time for others now.
  await changeExamDocuments(deck, others);
  // Has to follow the change of documents. The date and settings are those read before it, so the
  // exam keeps its day while the cards are spread again.
  await setExamDateForDeck(deck, config.examDate, config);
}
