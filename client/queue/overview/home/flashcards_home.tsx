/*
 * Draws the flashcards page: a header with the tabs, and below it the body of the open tab. The
 * tab comes in as a prop, and choosing another opens a page by its route name instead of setting
 * state here. Cards has a layout of its own that fills the height, while the other tabs share one
 * scrolling column. Home and ExamsAndGoals each get the decks from useHomeDecks and hold back what
 * depends on them until they are there. Parts taken from flashcardScreens, such as StudyWarnings
 * and ExamChart, are left out where it has none.
 */
import { type ReactElement, useState } from "react";
import { getCurrentStreakDays } from "#client/cards/streaks/streak_credit.ts";
import { pages } from "#client/model/decks/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { coreUserSettings, getActiveDailyTargetMode } from "#client/settings/core_user_settings.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { NumberField } from "#client/ui/controls/number_field.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FireStreakIcon, LayersIcon } from "#client/ui/icons/icons.ts";
import { settingsPage } from "#client/ui/needs.ts";
import { DailyGoalScope, DailyTargetModes } from "../../goal/daily_goal_choices.tsx";
import { type FlashcardHomeTab, type FlashcardsHomeProps, flashcardScreens } from "../../needs.ts";
import { CardTable, StatisticsPageCardFilterBar } from "../lazy_card_table.tsx";
import { daysOf } from "../progress/ladder_rows.ts";
import { PracticeStatistics } from "../streaks/practice_statistics.tsx";
import { StreakHistory } from "../streaks/streak_history_page.tsx";
import { DeckList, ExamsSection, FolderLine } from "./deck_sections.tsx";
import { NewExamContent, useLearnNewItems } from "./new_exam_content.tsx";
import { Section } from "./section.tsx";
import { TodaysGoal } from "./todays_goal.tsx";
import { type DecksOfHome, useHomeDecks } from "./use_home_decks.ts";

/**
 * As a Record over FlashcardHomeTab, this stops compiling when a tab is added without a route. The
 * list of tabs in FlashcardsHome has no such check and must be extended by hand.
 */
const routes: Record<FlashcardHomeTab, string> = {
  HOME: "Flashcards.home",
  CARDS: "Cards",
  STATISTICS: "Flashcards.statistics",
  EXAMS_AND_GOALS: "Flashcards.examsAndGoals",
};

/** Where people see what there is to practise, and how it goes. */
export function FlashcardsHome({ tab }: FlashcardsHomeProps): ReactElement {
  // State and not a ref, because the div in the header exists only after it was first drawn.
  // Setting it renders again, and so CardTable gets the element after a first render with null.
  // When another tab is opened, React calls the setter with null.
  const [figuresPlace, setFiguresPlace] = useState<HTMLElement | null>(null);
  const tabs = [
    { value: "HOME" as const, label: translate("Home") },
    { value: "CARDS" as const, label: translate("Cards") },
    { value: "STATISTICS" as const, label: translate("Statistics") },
    { value: "EXAMS_AND_GOALS" as const, label: translate("Exams and goals") },
  ];
  // The tabs have one place. The table of cards begins there and goes on to the edge, and so does what stands above it.
  const width = tab === "CARDS" ? "ms-[max(0px,calc((100%-720px)/2))] max-w-[1240px]" : "mx-auto w-full max-w-[720px]";
  // Both widths let the tabs begin at the same place. In a row 1600px wide, mx-auto leaves (1600 -
  // 720) / 2 = 440px before them, and Cards gets the same 440px as its start margin. In a row
  // narrower than 720px, max keeps that margin from going below 0.
  const header = (
    <header className={`@container ${width} flex flex-wrap items-center justify-between gap-x-4 gap-y-3 pt-6`}>
      <div className="max-w-full overflow-x-auto [scrollbar-width:none] @max-[360px]:[&_button]:px-2">
        <SegmentedControl
          theme="pill"
          segments={tabs}
          value={tab}
          onSelect={(next) => pages().open(routes[next], {})}
        />
      </div>
      {tab === "CARDS" ? <div ref={setFiguresPlace} className="-my-1 flex shrink-0 gap-4" /> : <Streak />}
    </header>
  );
  // The table takes the height that the header leaves. Without min-h-0 a flex child does not
  // shrink below its content, and a long table would push past the page.
  if (tab === "CARDS") {
    return (
      <div className="flex h-full flex-col">
        {/* With the same gutter as the other tabs, or the row would move. */}
        <div className="-mb-1 shrink-0 overflow-hidden px-6 pb-1 [scrollbar-gutter:stable] max-sm:px-4">{header}</div>
        <div className="min-h-0 flex-1">
          <CardTable figuresPlace={figuresPlace} />
        </div>
      </div>
    );
  }
  return (
    <div className="h-full overflow-y-auto px-6 max-sm:px-4 [scrollbar-gutter:stable]">
      {header}
      <div className="@container mx-auto max-w-[720px] pt-8 pb-10">
        {tab === "STATISTICS" ? <Statistics /> : tab === "EXAMS_AND_GOALS" ? <ExamsAndGoals /> : <Home />}
      </div>
    </div>
  );
}

function Streak(): ReactElement | null {
  // A streak of 0 days draws nothing, and the header then holds the tabs alone.
  const dayCount = useReactive(() => getCurrentStreakDays(), [], "streakOfHome");
  if (dayCount === 0) return null;
  return (
    <button
      type="button"
      className="flex shrink-0 items-center gap-1.5 whitespace-nowrap font-medium text-ui zq-clr-content-secondary hover:zq-clr-content-primary"
      onClick={() => pages().open("Flashcards.statistics", {})}
    >
      <FireStreakIcon size={16} />
      {daysOf(dayCount)}
    </button>
  );
}

function Home(): ReactElement {
  const decks = useHomeDecks();
  const newContent = useLearnNewItems();
  const { StudyWarnings } = flashcardScreens();
  // There are no decks until they are loaded, and only loaded ones are asked whether they are
  // empty. Otherwise people with many cards would be told that they have none while they wait.
  if (decks && isEmpty(decks)) {
    return (
      <EmptyState
        icon={LayersIcon}
        title={translate("You have no flashcards yet")}
        action={<Button onClick={() => pages().open("Notes", {})}>{translate("Back to my notes")}</Button>}
      >
        {translate("In any note, write a question, then >> and its answer.")}
      </EmptyState>
    );
  }
  // The goal and the warnings do not wait for the decks. newContent may still be undefined when
  // the decks are there: NewExamContent then draws nothing, and the rows of exams go by an empty
  // list.
  return (
    <>
      <TodaysGoal />
      {StudyWarnings && (
        <div className="flex flex-col gap-3 not-empty:pb-6">
          <StudyWarnings />
        </div>
      )}
      {decks && (
        <>
          <NewExamContent items={newContent} />
          <ExamsSection decks={decks} newContent={newContent} />
          <Decks decks={decks} />
        </>
      )}
    </>
  );
}

function Statistics(): ReactElement {
  return (
    <>
      <Section title={translate("Practice")}>
        <PracticeStatistics />
      </Section>
      <Section title={translate("Cards")}>
        <StatisticsPageCardFilterBar />
      </Section>
      <StreakHistory />
    </>
  );
}

function NewSemester({ decks }: { decks: DecksOfHome }): ReactElement | null {
  const { openSemesterPrioritiesPopup: open } = flashcardScreens();
  if (!open) return null;
  // The zibs are looked up at the click and not on each render. Only the top rows of active are
  // handed over, without the decks nested in them, and a row without a zib is skipped.
  const folders = () => decks.active.flatMap(({ zibId }) => decks.zibs.get(zibId) ?? []);
  return (
    <Button size="small" kind="quiet" isInLine onClick={() => open(folders())}>
      {translate("New semester…")}
    </Button>
  );
}

/**
 * Documents with cards but without a priority count as well, so somebody who has nothing but those
 * still gets the whole page.
 */
const isEmpty = ({ active, exams, maintaining, numOthers, paused }: DecksOfHome): boolean =>
  active.length + exams.length + maintaining.length + paused.length + numOthers === 0;

function Decks({ decks }: { decks: DecksOfHome }): ReactElement {
  // Currently Studying is drawn even without decks, with a hint in their place. The other sections
  // go when they have nothing to show. For recent the test is whether one of the ids has a zib:
  // FolderLine drops the rest, and the heading would otherwise stand above an empty line.
  const { active, maintaining, numOthers, others, paused, recent } = decks;
  return (
    <>
      <Section title={translate("Currently Studying")} action={<NewSemester decks={decks} />}>
        {active.length > 0 ? (
          <DeckList decks={decks} rows={active} />
        ) : (
          <p className="flex min-h-8 items-center text-ui zq-clr-content-tertiary">
            {translate("What you are studying now comes first in your practice.")}
          </p>
        )}
      </Section>
      {maintaining.length > 0 && (
        <Section title={translate("Maintaining")}>
          <DeckList decks={decks} rows={maintaining} />
        </Section>
      )}
      {paused.length > 0 && (
        <Section title={translate("Paused")}>
          <FolderLine decks={decks} zibIds={paused} />
        </Section>
      )}
      {numOthers > 0 && (
        <Section title={translate("No Priority")}>
          <FolderLine decks={decks} zibIds={others} count={numOthers} />
        </Section>
      )}
      {recent.some((id) => decks.zibs.has(id)) && (
        <Section title={translate("Practiced lately")}>
          <FolderLine decks={decks} zibIds={recent} />
        </Section>
      )}
    </>
  );
}

/** Only where the day has one. */
function DailyLimit(): ReactElement | null {
  // Both hooks stand above the return, because the mode can change while this is mounted and React
  // needs the same hooks each time.
  const mode = useReactive(() => getActiveDailyTargetMode(), [], "dailyTargetMode");
  const [limit, setLimit] = coreUserSettings.maxDailyTarget.useAsState();
  if (mode !== "include_in_global_cap") return null;
  return (
    <div className="flex items-center justify-between gap-4 border-t px-4 py-3 text-ui">
      <span id="daily-limit" className="font-medium">
        {translate("Cards a day")}
      </span>
      <NumberField value={limit} onChange={setLimit} min={1} max={9999} aria-labelledby="daily-limit" />
    </div>
  );
}

function ExamsAndGoals(): ReactElement {
  const decks = useHomeDecks();
  const { ExamChart } = flashcardScreens();
  // Empty until the decks are loaded. The charts keep the order of decks.exams, while ExamsSection
  // sorts a copy of its own by date.
  const exams = decks?.exams.flatMap(({ zibId }) => decks.zibs.get(zibId) ?? []) ?? [];
  return (
    <>
      <div className="mb-6 rounded-md border">
        <DailyGoalScope />
        <div className="border-t">
          <DailyTargetModes />
        </div>
        <DailyLimit />
      </div>
      <Button className="mb-6" onClick={() => settingsPage().open("Queue")}>
        {translate("More about the goal…")}
      </Button>
      {decks && <ExamsSection decks={decks} />}
      {ExamChart &&
        exams.map((exam) => (
          // On the day of the exam there is no chart, and then no heading either.
          <section key={exam._id} className="border-t py-6 has-[>h2:only-child]:hidden" aria-label={exam.getExamName()}>
            <h2 className="mb-4 font-semibold text-ui">{exam.getExamName()}</h2>
            <ExamChart deck={exam} />
          </section>
        ))}
    </>
  );
}
