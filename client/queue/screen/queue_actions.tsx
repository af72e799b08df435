/*
 * Draws the controls for the practice opened last: progress, the way back and a menu for the card.
 * QueueActions picks the last entry of openPractices, ActionsOfPractice follows that practice's
 * reactive state, and menuFor turns the actions of the current card into menu entries. With no
 * practice open, nothing is drawn.
 */
import type { ReactElement } from "react";
import { keyHintOf } from "#client/editor/keys/key_bindings.ts";
import { pages } from "#client/model/decks/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CheckIcon, FireStreakIcon, SidebarMoreIcon, UndoIcon } from "#client/ui/icons/icons.ts";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { cardActions } from "../card/card_actions.ts";
import type { GoalDisplayInfo } from "../goal/goal_display.ts";
import { type CardItem, isCardItem } from "../queue_items.ts";
import { queueSettings } from "../queue_settings.ts";
import { openPractices, type Practice } from "./practice.ts";

/** At the right end of the top bar: how far the user has come, the way back, and what can be done with the card. */
export function QueueActions(): ReactElement | null {
  // Practices are appended on opening and taken out on closing, so when the last one closes, the
  // one opened before it gets the controls back.
  const practice = useReactive(() => openPractices.get().at(-1), [], "openPractice");
  return practice ? <ActionsOfPractice practice={practice} /> : null;
}

function ActionsOfPractice({ practice }: { practice: Practice }): ReactElement {
  const { queue } = practice;
  // The item can be a card, a slide or undefined. Progress stands beside cards and slides alike,
  // while the menu needs a card to act on.
  const { canGoBack, goal, item } = useReactive(
    () => ({ canGoBack: queue.canGoBack.get(), goal: practice.goal, item: queue.currentCard }),
    [practice],
    "queueActions",
  );
  return (
    <>
      {item && <Progress goal={goal} />}
      <IconButton
        icon={UndoIcon}
        label={translate("Back to the last card")}
        shortcut={keyHintOf("QueueGoBackCard")}
        disabled={!canGoBack}
        onClick={() => queue.back()}
      />
      {isCardItem(item) && (
        <Menu placement="bottom-end" options={() => menuFor(item, practice)}>
          <IconButton icon={SidebarMoreIcon} label={translate("More")} />
        </Menu>
      )}
    </>
  );
}

function menuFor(item: CardItem, practice: Practice): MenuEntry[] {
  const { queueTypeAnswer } = queueSettings;
  // Read without subscribing, since the menu asks for its entries through a callback. The typing
  // entry below sets the opposite of the value read here.
  const isTyping = queueTypeAnswer.getNonReactive();
  const actions = cardActions(item, practice).map(({ icon, key, label, run }) => {
    return { label, artwork: icon, shortcut: key && keyHintOf(key), action: () => void run() };
  });
  return [
    ...actions,
    "divider",
    {
      label: translate("Streak and practice history"),
      artwork: FireStreakIcon,
      action: () => pages().open("Flashcards.streak", {}),
    },
    { label: translate("Type my answers"), isSelected: isTyping, action: () => void queueTypeAnswer.set(!isTyping) },
  ];
}

function Progress({ goal }: { goal: GoalDisplayInfo }): ReactElement | null {
  // With 3 studied and a target of 10 this reads "3 of 10" for the kind "due" and "3 of 10 today"
  // for another kind. Once the first goal is done the target is dropped: a check mark and "12
  // today".
  const { goalKind, goalTarget: total, isFirstGoalDone, studiedToday: done } = goal;
  if (total === 0) return null;
  const isOfOneDeck = goalKind === "due";
  return (
    <span className="mr-1 flex items-center gap-1 whitespace-nowrap tabular-nums">
      {isFirstGoalDone && <CheckIcon size={16} className="zq-clr-content-success" />}
      <span className="font-semibold zq-clr-content-primary">{done}</span>{" "}
      {isFirstGoalDone
        ? translate("today")
        : isOfOneDeck
          ? translate("of {{total, number}}", { total })
          : translate("of {{total, number}} today", { total })}
    </span>
  );
}
