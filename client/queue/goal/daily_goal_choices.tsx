/*
 * Draws two choices about the daily goal: which cards it takes in, with a count of each sort, and
 * how the work is spread over the days, with a small bar chart for each mode. Both read the
 * present value reactively and write a click straight to the user settings, so it is the changed
 * setting that moves the selection, not state held here. The counts are loaded apart from that,
 * and the choice of cards only decides which of them are shown.
 */
import type { ReactElement, ReactNode } from "react";
import { getUpcomingExamDecks } from "#client/cards/decks/exam_decks.ts";
import { pages } from "#client/model/decks/needs.ts";
import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import {
  coreUserSettings,
  getActiveDailyTargetMode,
  getIncludeAllCardsInDailyGoal,
} from "#client/settings/core_user_settings.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { RadioButton, RadioGroup } from "#client/ui/controls/radio.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  CheckCircleActiveIcon,
  CircleIcon,
  ExamPadFilledIcon,
  RefreshIcon,
  RenameIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { settingsPage } from "#client/ui/needs.ts";
import { flashcardScreens } from "../needs.ts";

/** Which cards make up the goal, and how many of each sort there are. */
export function DailyGoalScope(): ReactElement {
  const includeAllCards = useReactive(() => getIncludeAllCardsInDailyGoal(), [], "includeAllCards");
  // Does not depend on the choice: the figures cover both answers, and `Summary` picks from them.
  // Until they arrive the column beside the radio buttons stays empty.
  const counts = useAsync(countCards, []);
  const choose = (isAll: boolean) => void coreUserSettings.includeAllCardsInDailyGoal.set(isAll, NOT_FOR_UNDO);
  return (
    <div className="grid grid-cols-[1fr_2fr] gap-x-4 gap-y-2 px-4 py-3 text-ui max-sm:grid-cols-1">
      <RadioGroup.Group value={includeAllCards} onChange={choose} aria-label={translate("Include cards from:")}>
        <div className="font-medium">{translate("Include cards from:")}</div>
        <RadioGroup.Button value={true} label={translate("All my notes")} />
        <RadioGroup.Button value={false} label={translate("What I study now")} />
      </RadioGroup.Group>
      <div className="zq-clr-content-secondary sm:min-h-24">
        {counts && <Summary {...{ includeAllCards, ...counts }} />}
      </div>
    </div>
  );
}

interface GoalCounts {
  activeExamCount: number;
  currentlyStudyingCardCount: number;
  maintainingCardCount: number;
  noPriorityCardCount: number;
}

async function countCards(): Promise<GoalCounts> {
  const graph = await getTinyGraphAsync(currentKnowledgeBaseId());
  // The exam count comes after the spread, so it would win over a field of the same name in the
  // graph's data.
  return { ...graph.getDailyGoalScopeData(), activeExamCount: (await getUpcomingExamDecks()).length };
}

/**
 * Exams are left out at zero, while the cards being studied have their line even then. The other
 * two sorts need a count above zero and the choice of all notes. With 0 exams, 12 studying, 5
 * maintaining and 3 without priority, the narrow choice gives one line and the wide one three.
 */
function Summary({ includeAllCards, ...counts }: GoalCounts & { includeAllCards: boolean }): ReactElement {
  const { activeExamCount, currentlyStudyingCardCount, maintainingCardCount, noPriorityCardCount } = counts;
  return (
    <>
      {activeExamCount > 0 && (
        <StatusLine
          icon={ExamPadFilledIcon}
          color="text-(--hue-purple)"
          editLabel={translate("Edit Active Exams")}
          editRoute="Flashcards.examsAndGoals"
        >
          {activeExamCount === 1
            ? translate("{{examCount, number}} Active Exam", { examCount: activeExamCount })
            : translate("{{examCount, number}} Active Exams", { examCount: activeExamCount })}
        </StatusLine>
      )}
      <StatusLine
        icon={CheckCircleActiveIcon}
        editLabel={translate("Edit Currently Studying Cards")}
        editRoute="Flashcards.home"
      >
        {translate("{{cardCount, number}} Currently Studying Cards", { cardCount: currentlyStudyingCardCount })}
      </StatusLine>
      {includeAllCards && maintainingCardCount > 0 && (
        <StatusLine icon={RefreshIcon}>
          {translate("{{cardCount, number}} Maintaining Cards", { cardCount: maintainingCardCount })}
        </StatusLine>
      )}
      {includeAllCards && noPriorityCardCount > 0 && (
        <StatusLine icon={CircleIcon}>
          {translate("{{cardCount, number}} No Priority Cards", { cardCount: noPriorityCardCount })}
        </StatusLine>
      )}
    </>
  );
}

interface StatusLineProps {
  icon: Icon;
  color?: string;
  /** Of what leads to where it can be changed. */
  editLabel?: string;
  /**
   * Has no effect without `editLabel`, since the button that opens it is drawn only with a label.
   */
  editRoute?: string;
  children: ReactNode;
}

function StatusLine({ icon: StatusIcon, color = "", editLabel, editRoute, children }: StatusLineProps): ReactElement {
  const edit = async () => {
    // Awaited, so that the other page opens only after the closing of the settings has finished.
    await settingsPage().close();
    // The given route is used only where the screens have a `FlashcardsHome`; otherwise the
    // general "Flashcards" page opens.
    pages().open(flashcardScreens().FlashcardsHome && editRoute ? editRoute : "Flashcards", {});
  };
  return (
    <div className="flex min-h-6 items-center gap-2">
      <StatusIcon size={16} className={color} />
      {children}
      {editLabel && <IconButton icon={RenameIcon} size="small" label={editLabel} className="-ml-1" onClick={edit} />}
    </div>
  );
}

interface TargetMode {
  /**
   * Written to the setting as it is, and compared with it to find the chosen card.
   */
  value: string;
  title: string;
  description: string;
  /** Of the same week. */
  heights: readonly number[];
  /**
   * In the units of `heights`. It has to lie above 0 and below `BOX.height`, or the dashed line
   * leaves the picture.
   */
  cap?: number;
}

/**
 * Adds up to 160, so the even mode draws seven bars of 160 / 7, about 22.9 each. The highest, 36,
 * still fits into the box height of 40.
 */
const week = [20, 32, 12, 36, 24, 8, 28];
/**
 * The seventh bar starts at 6 × 12 = 72 and ends at 79, just inside the width of 80. A change to
 * `step` or `bar` has to keep that sum within `width`.
 */
const BOX = { width: 80, height: 40, step: 12, bar: 7 };

export function DailyTargetModes(): ReactElement {
  // A stored mode that is none of the three below leaves each card unchosen.
  const chosen = useReactive(() => getActiveDailyTargetMode(), [], "activeDailyTargetMode");
  const modes: TargetMode[] = [
    {
      value: "empty_each_week",
      title: translate("Even days"),
      description: translate("A week’s cards, in seven equal parts"),
      heights: week.map(() => week.reduce((sum, height) => sum + height, 0) / week.length),
    },
    {
      value: "empty_all_due_each_day",
      title: translate("All that is due"),
      description: translate("Nothing is left over, so some days are long"),
      heights: week,
    },
    {
      value: "include_in_global_cap",
      title: translate("Up to a limit"),
      description: translate("The rest waits for a day with room"),
      heights: week,
      cap: 20,
    },
  ];
  return (
    <div className="@container">
      <div
        role="radiogroup"
        aria-label={translate("Cards of a day")}
        className="grid grid-cols-3 @max-[420px]:grid-cols-1"
      >
        {modes.map((mode) => (
          <ModeCard key={mode.value} mode={mode} isChosen={mode.value === chosen} />
        ))}
      </div>
    </div>
  );
}

/**
 * The outer button is the radio that takes the click and writes the setting. The `RadioButton`
 * inside is read-only and just mirrors `isChosen`.
 */
function ModeCard({ mode, isChosen }: { mode: TargetMode; isChosen: boolean }): ReactElement {
  const { description, title, value } = mode;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a whole card with a picture
    <button
      type="button"
      role="radio"
      aria-checked={isChosen}
      onClick={() => void coreUserSettings.activeDailyTargetMode.set(value, NOT_FOR_UNDO)}
      className="relative flex flex-col items-start border-s py-4 ps-4 pe-2 text-start first:border-s-0 hover:zq-clr-background-secondary focus-visible:-outline-offset-2 @max-[420px]:border-s-0 @max-[420px]:border-t @max-[420px]:first:border-t-0"
    >
      <WeekGlyph mode={mode} isChosen={isChosen} />
      <RadioButton readOnly checked={isChosen} className="absolute end-4 top-4" />
      <span className="mt-3 block font-medium text-ui">{title}</span>
      <span className="block text-sm zq-clr-content-tertiary">{description}</span>
    </button>
  );
}

function WeekGlyph({ mode: { cap, heights }, isChosen }: { mode: TargetMode; isChosen: boolean }): ReactElement {
  // Cuts each bar off at `limit`. SVG counts y downwards from the top, so a bar stands on the
  // ground only if it starts at the box height minus its own: the second day, 32 high, becomes 20
  // under a limit of 20 and is placed at x = 12, y = 20.
  const bars = (limit: number) =>
    heights.map((height, day) => {
      const shown = Math.min(height, limit);
      const place = { x: day * BOX.step, y: BOX.height - shown };
      // biome-ignore lint/suspicious/noArrayIndexKey: the days of a week
      return <rect key={day} {...place} width={BOX.bar} height={shown} rx={2} />;
    });
  // Later SVG shapes paint over earlier ones, so with a cap the full bars have to come first: the
  // cut bars then cover their lower parts, and what stays visible above is the work put off. The
  // dashed line for a cap of 20 lies at 40 - 20 - 0.5 = 19.5, where a stroke one unit wide fills
  // the row right above the cut bars.
  return (
    <svg
      aria-hidden
      width={BOX.width}
      height={BOX.height}
      className={isChosen ? "fill-(--content-accent)" : "fill-(--border-strong)"}
    >
      {cap && <g className="fill-(--background-tertiary)">{bars(BOX.height)}</g>}
      {bars(cap ?? BOX.height)}
      {cap && (
        <path
          d={`M0 ${BOX.height - cap - 0.5}h${BOX.width - 1}`}
          className="stroke-(--content-tertiary)"
          strokeDasharray="3 2"
        />
      )}
    </svg>
  );
}
