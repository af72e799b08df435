/*
 * Renders the controls of practice in the top bar: the progress toward the goal, back, skip and a
 * menu. QueueActions follows the list of open practices and passes the last one down, or renders
 * nothing if there is none. Below it each part reads what it needs from the practice in its own
 * reactive function. The menu joins the actions for the card, taken from cardActionGroups, with
 * entries for the queue as a whole.
 */
import type { ReactElement } from "react";
import { keyHintOf } from "#client/editor/keys/key_bindings.ts";
import { pages } from "#client/model/decks/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  CardConfigureIcon,
  CheckIcon,
  DailyStreakIcon,
  LayersIcon,
  PaletteIcon,
  ReplayIcon,
  SidebarEditLaterIcon,
  SidebarMoreIcon,
  SkipForwardOutlineIcon,
  SparklesOneIcon,
  TargetIcon,
  UndoIcon,
} from "#client/ui/icons/icons.ts";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { PopupWithTrigger } from "#client/ui/popups/popup_with_trigger.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { isBeautifulQueueDisplayMode, setQueueDisplayMode } from "../../display_mode.ts";
import { getReachableTarget } from "../../goal/goal_display.ts";
import { openBeautifulQueueBackgroundPopup } from "../../practice/background/background_setting.tsx";
import { openPractices } from "../../practice/open_practices.ts";
import type { Practice } from "../../practice/practice.ts";
import { cardActionGroups } from "./card_menu.ts";

/**
 * The import stands inside a function, so the top bar can load without the code of the progress
 * popup.
 */
const FlashcardProgress = lazyComponent(
  async () => (await import("../../overview/progress/flashcard_progress.tsx")).FlashcardProgressContent,
);

/** At the right end of the top bar: how far the user has come, the way back, and the menu of practice. */
export function QueueActions(): ReactElement | null {
  // Read reactively, so the controls come and go as practices are opened and closed.
  const practice = useReactive(() => openPractices.get().at(-1), [], "openPractice");
  return practice ? <ActionsOfPractice practice={practice} /> : null;
}

function ActionsOfPractice({ practice }: { practice: Practice }): ReactElement {
  // Both are off while the card is being edited, so a click up here can't take the card away from
  // under its editor. Skipping also needs a card, which is missing at the end of the queue.
  const { canGoBack, canSkip } = useReactive(
    () => ({ canGoBack: practice.canGoBack && !practice.isEditing, canSkip: !!practice.card && !practice.isEditing }),
    [practice],
    "queueActions",
  );
  return (
    <span className="contents" data-queue-actions>
      <Progress practice={practice} />
      <IconButton
        icon={UndoIcon}
        label={translate("Back to the last card")}
        shortcut={keyHintOf("QueueGoBackCard")}
        disabled={!canGoBack}
        onClick={() => practice.back()}
      />
      <IconButton
        icon={SkipForwardOutlineIcon}
        label={translate("Skip Card")}
        shortcut={keyHintOf("QueueSkip")}
        disabled={!canSkip}
        onClick={() => void practice.skip()}
      />
      <Menu placement="bottom-end" options={() => menuOf(practice)}>
        <IconButton icon={SidebarMoreIcon} label={translate("More")} />
      </Menu>
    </span>
  );
}

/**
 * Reads the practice as it is at the moment of the call. The options are passed to the menu as a
 * function for that reason, so switches and conditions are not frozen at the first render.
 */
function menuOf(practice: Practice): MenuEntry[] {
  const { card, isEditing, props, queue } = practice;
  // Without a card, or during editing, this is empty and the menu starts with the entries of the
  // queue. Otherwise a divider follows each group, and the last one parts the card from the queue.
  const ofCard = (card && !isEditing ? cardActionGroups(card, practice) : []).flatMap((group): MenuEntry[] => [
    ...group.map(({ icon, isOn, key, label, run }) => {
      // Undefined means an ordinary entry. False is a switch that is off, so a plain test for
      // truth would lose it.
      const state = isOn === undefined ? {} : { isSelected: isOn, isSwitch: true };
      return { label, artwork: icon, shortcut: key && keyHintOf(key), action: () => void run(), ...state };
    }),
    "divider",
  ]);
  const isBeautiful = isBeautifulQueueDisplayMode();
  const chooseTopic = async () => {
    // A falsy result means there was nothing to offer, and the toast says so instead of leaving
    // the click without effect.
    if (!(await practice.offerTopics())) toast.info(translate("There are no topics to choose from."));
  };
  // Conditional entries are false when they don't apply and are filtered out on return: the
  // background needs the beautiful mode, the next topic needs a card and a clusterer, and starting
  // over needs subQueueAllMode.
  const ofQueue: (MenuEntry | false)[] = [
    {
      label: translate("Grading buttons…"),
      artwork: CardConfigureIcon,
      action: async () =>
        (await import("../../practice/grading_choice/grading_mode_picker.tsx")).openGradingButtonsPanel(
          practice.gradedQueue,
        ),
    },
    {
      label: translate("Beautiful practice"),
      artwork: SparklesOneIcon,
      isSelected: isBeautiful,
      isSwitch: true,
      // Switches to the opposite of the mode that was read when the menu was built.
      action: () => setQueueDisplayMode(isBeautiful ? "compact" : "beautiful"),
    },
    isBeautiful && {
      label: translate("Background…"),
      artwork: PaletteIcon,
      action: () => void openBeautifulQueueBackgroundPopup({ origin: "queue" }),
    },
    !!card &&
      !!queue.chain.clusterer && {
        label: translate("Choose the next topic…"),
        artwork: TargetIcon,
        action: () => void chooseTopic(),
      },
    !!props.subQueueAllMode && {
      label: translate("Start over"),
      artwork: ReplayIcon,
      action: () => void practice.startOver(),
    },
    {
      label: translate("Lines to edit later…"),
      artwork: SidebarEditLaterIcon,
      action: async () => (await import("../../schedules/edit_later_list.tsx")).openEditLaterList(),
    },
    {
      label: translate("Flashcards home"),
      artwork: LayersIcon,
      action: () => pages().open("Flashcards.home", {}),
    },
    {
      label: translate("Streak and practice history"),
      artwork: DailyStreakIcon,
      action: () => pages().open("Flashcards.streak", {}),
    },
  ];
  return [...ofCard, ...ofQueue.filter((entry) => entry !== false)];
}

function Progress({ practice }: { practice: Practice }): ReactElement | null {
  // At the end of the queue there is no current card, which hides the progress below.
  const { goal, isAtEnd } = useReactive(
    () => ({ goal: practice.goal, isAtEnd: !practice.queue.currentCard }),
    [practice],
    "queueProgress",
  );
  const { goalKind, isFirstGoalDone, studiedToday: done } = goal;
  const total = getReachableTarget(goal);
  // A target of zero would read as "5 of 0", so nothing is shown for it.
  if (total === 0 || isAtEnd) return null;
  // With 5 cards done and a target of 20 this gives "5 of 20" for a goal of due cards and "5 of 20
  // today" for other kinds. Once the first goal is done the target is left out, and 23 cards read
  // "23 today" beside a check mark.
  const ofWhat = goalKind === "due" ? "of {{total, number}}" : "of {{total, number}} today";
  return (
    <PopupWithTrigger
      placement="bottom-end"
      renderContent={({ close }) => <FlashcardProgress practice={practice} close={close} />}
    >
      <button
        type="button"
        data-test="queue-progress"
        className="mr-1 flex h-7 items-center gap-1 whitespace-nowrap rounded-sm px-1.5 tabular-nums hover:zq-clr-background-tertiary"
      >
        {isFirstGoalDone && <CheckIcon size={16} className="zq-clr-content-success" />}
        <span className="font-semibold zq-clr-content-primary">{done}</span>{" "}
        {isFirstGoalDone ? translate("today") : translate(ofWhat, { total })}
      </button>
    </PopupWithTrigger>
  );
}
