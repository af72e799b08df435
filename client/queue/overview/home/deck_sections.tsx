/*
 * Draws the deck lists of the flashcards home: nested rows with what is due, lines of mere names,
 * and the section of exams. Rows carry only ids and counts. The zib behind each is looked up in
 * decks.zibs, and an id without one there is left out. A DeckList draws DeckRows, and an expanded
 * row draws a further DeckList for the decks below it, down to rows that have none. Clicking a
 * deck opens its menu, while a name on a FolderLine opens its document at once.
 */
import { type ReactElement, useCallback, useState } from "react";
import { formatExamCountdown } from "#client/cards/exams/exam_countdown.ts";
import { getExamLabel } from "#client/cards/exams/exam_labels.ts";
import { getExamIdsLeftForToday } from "#client/cards/goals/daily_goal.ts";
import { getLearnedByExam, type LearnNewItem } from "#client/cards/learning_plan/exam_content.ts";
import { titleOrUntitledAsyncReactive } from "#client/model/zib/title_with_references.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  ChevronRightIcon,
  ExamPadFilledIcon,
  FolderOneIcon,
  PlusIcon,
  TextDocumentIcon,
  TrashIcon,
} from "#client/ui/icons/icons.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { getQueueCountBadge, isScopeGoalReached } from "../../goal/goal_display.ts";
import { getQueueGoalDisplay } from "../../goal/queue_goal.ts";
import { flashcardScreens } from "../../needs.ts";
import { practiceMenu } from "../practice_menu.ts";
import type { HomeDeck } from "./home_decks.ts";
import { Section } from "./section.tsx";
import type { DecksOfHome } from "./use_home_decks.ts";

const { COLLAPSED_ON_FLASHCARDS_HOME } = ZibFieldKeys;
const ROWS_AT_FIRST = 20;
const FOLDERS_ON_A_LINE = 3;

interface DeckListProps {
  decks: DecksOfHome;
  rows: readonly HomeDeck[];
  /** What exams ask to be learnt for the first time. */
  newContent?: readonly LearnNewItem[];
}

/** Decks with what is due in them. */
export function DeckList({ decks, newContent, rows }: DeckListProps): ReactElement {
  const [isWhole, setWhole] = useState(false);
  // Each list, a nested one too, starts short and keeps its own isWhole until it unmounts. With 53
  // rows it shows 20 and offers "and 33 more". With 20 or fewer there is no such button.
  const shown = isWhole ? rows : rows.slice(0, ROWS_AT_FIRST);
  return (
    <ul>
      {shown.map((row) => (
        <DeckRow key={row.zibId} {...{ decks, newContent, row }} />
      ))}
      {shown.length < rows.length && (
        <li>
          <button
            type="button"
            className="h-8 text-ui zq-clr-content-accent hover:underline"
            onClick={() => setWhole(true)}
          >
            {translate("and {{count, number}} more", { count: rows.length - shown.length })}
          </button>
        </li>
      )}
    </ul>
  );
}

type DeckRowProps = Omit<DeckListProps, "rows"> & { row: HomeDeck };

function DeckRow({ decks, newContent, row }: DeckRowProps): ReactElement | null {
  const zib = decks.zibs.get(row.zibId);
  // Stands before the early return because React needs the same hooks on each render, hence the ?.
  // on a zib that may be absent.
  const isExpanded = useReactive(() => zib?.refind()?.isExpandedOnFlashcardHome(), [zib], "isDeckExpanded");
  if (!zib) return null;
  // The arrow writes the current isExpanded into the collapsed field: an open row stores true and
  // closes, a closed one stores false and opens. The list below is given no newContent, so
  // DeckButton falls back to an empty list there.
  return (
    <li className="relative">
      {row.rows.length > 0 && (
        <button
          type="button"
          aria-label={translate("Decks in {{name}}", { name: titleOrUntitledAsyncReactive(zib) })}
          aria-expanded={isExpanded}
          className="absolute -start-4 top-2 rounded-xs py-0.5 zq-clr-content-tertiary hover:zq-clr-content-primary"
          onClick={() => void zib.update({ [COLLAPSED_ON_FLASHCARDS_HOME]: isExpanded }, { dontAddToUndoRedo: true })}
        >
          <ChevronRightIcon size={12} className={isExpanded ? "rotate-90" : "rtl:rotate-180"} />
        </button>
      )}
      <DeckButton zib={zib} row={row} newContent={newContent} />
      {row.rows.length > 0 && isExpanded && (
        <div className="ms-6.5">
          <DeckList decks={decks} rows={row.rows} />
        </div>
      )}
    </li>
  );
}

interface DeckButtonProps {
  row: HomeDeck;
  zib: ZibObject;
  newContent?: readonly LearnNewItem[];
}

/**
 * A goal is computed just for a zib with an exam date. Without one, countdown, exam and goal stay
 * empty, isDoneForToday is false and the badge is the plain due count. With one,
 * getQueueCountBadge picks number and kind from the due count and the goal.
 */
function DeckButton({ newContent = [], row, zib }: DeckButtonProps): ReactElement {
  const { badge, countdown, exam, examDate, isDoneForToday, isFolder, isLeftForToday, name } = useReactive(
    () => {
      const examDate = zib.getExamDate();
      // The due count comes from the row, which is a prop and not a reactive source. That is why
      // row.due stands among the dependencies: without it the button would go on showing an old
      // number.
      const queue = { knowledgeBaseId: zib.owner, numberOfCards: row.due, subQueueId: zib._id };
      const goal = examDate && getQueueGoalDisplay(queue);
      const today = { due: row.due, remaining: goal?.displayCount ?? 0 };
      return {
        examDate,
        countdown: examDate && formatExamCountdown(examDate),
        isFolder: zib.isExplicitFolder(),
        name: examDate ? zib.getExamName() || titleOrUntitledAsyncReactive(zib) : titleOrUntitledAsyncReactive(zib),
        exam: examDate && getExamLabel(zib, today, newContent, getLearnedByExam(zib.owner)),
        // An exam has its share of the day. What is due beyond that is nobody's duty.
        isDoneForToday: !!goal && isScopeGoalReached(goal),
        isLeftForToday: getExamIdsLeftForToday(zib.owner).has(zib._id),
        badge: goal ? getQueueCountBadge(row.due, goal) : { count: row.due, kind: "due" as const },
      };
    },
    [zib, row.due, newContent],
    "deckOfHome",
  );
  // useCallback keeps this ref the same between renders. A new function each time would make React
  // detach and attach it on each render, and the check would run again and again.
  const focusWhereUserWas = useCallback(
    (button: HTMLElement | null) => {
      // React passes null when the button goes away. Of the mounted rows only the one with the
      // remembered id gets past this check. The id is cleared before the focus moves, so the same
      // row does not take the focus again when it is next mounted.
      if (!button || FastSession.currentFocusedZibId.getNonReactive() !== zib._id) return;
      FastSession.currentFocusedZibId.set(null);
      button.focus();
    },
    [zib],
  );
  const { count } = badge;
  // The first case that fits wins. An exam still left for today gets words without a number,
  // whatever the badge holds. Otherwise a count of 0 gives false, and no label is drawn. With a
  // count of 5, the kind for_today reads "5 for today". Another kind reads "5 more, if you like"
  // once the goal of the exam is reached, and "5 due" before that or for a deck without an exam.
  const countOfToday = isLeftForToday
    ? translate("Left for today")
    : count > 0 &&
      (badge.kind === "for_today"
        ? translate("{{count, number}} for today", { count })
        : isDoneForToday
          ? translate("{{count, number}} more, if you like", { count })
          : translate("{{count, number}} due", { count }));
  // The exam date is asked first, so a folder with an exam shows the exam pad and not the folder.
  const DeckIcon = examDate ? ExamPadFilledIcon : isFolder ? FolderOneIcon : TextDocumentIcon;
  return (
    <button
      type="button"
      ref={focusWhereUserWas}
      data-test={`Flashcards Home ${name} Title Menu Trigger`}
      className="-mx-2 flex min-h-8 w-[calc(100%+16px)] items-center rounded-sm px-2 py-1 text-start text-ui hover:zq-clr-background-tertiary"
      onClick={({ currentTarget }) => showMenu(currentTarget, deckMenu(zib, row, !!examDate))}
    >
      <span className="flex w-full gap-2.5">
        <DeckIcon size={16} className="mt-px shrink-0 zq-clr-content-secondary" />
        {/* Where both have no room in one line, all else stands below the name. */}
        <span className="flex min-w-0 flex-1 flex-wrap items-baseline gap-x-2.5">
          <span className="max-w-full truncate font-medium">{name}</span>
          <span className="flex flex-auto flex-wrap items-baseline gap-x-2.5 zq-clr-content-tertiary">
            {countdown && <span className="text-sm">{countdown}</span>}
            {exam && !isLeftForToday && (
              <span className={`text-sm ${exam.isWarning ? "zq-clr-content-warning" : "zq-clr-content-success"}`}>
                {exam.statusLabel}
              </span>
            )}
          </span>
        </span>
        {countOfToday && (
          <span className="shrink-0 tabular-nums zq-clr-content-tertiary @max-[640px]:text-sm">{countOfToday}</span>
        )}
        {exam && (
          <ProgressBar
            className="mt-[7px] w-[54px]! shrink-0"
            percentage={exam.percent}
            aria-label={translate("{{percent, number}}% of the way to the exam", { percent: exam.percent })}
          />
        )}
      </span>
    </button>
  );
}

function deckMenu(zib: ZibObject, { all, due }: HomeDeck, hasExam: boolean): MenuEntry[] {
  // May be absent. Its divider is spread in together with the entry, so that a menu without Delete
  // does not end in a bare line.
  const { deleteDeck } = flashcardScreens();
  return [
    ...practiceMenu(zib, { all, due }),
    "divider",
    { label: translate("Open Document"), artwork: TextDocumentIcon, action: () => void zib.zoomIntoZib() },
    ...(hasExam
      ? [
          {
            label: translate("Open Exam Zib"),
            dataTest: "Deck List Open Exam Zib Menu Item",
            artwork: ExamPadFilledIcon,
            // The same zib as in "Open Document", but with the option that skips special pages.
            action: () => void zib.zoomIntoZib({ skipSpecialPageNavigation: true }),
          },
        ]
      : []),
    ...(deleteDeck
      ? [
          "divider" as const,
          { label: translate("Delete"), artwork: TrashIcon, isDangerous: true, action: () => deleteDeck(zib) },
        ]
      : []),
  ];
}

interface FolderLineProps {
  decks: DecksOfHome;
  zibIds: readonly string[];
  /** Where only some of them are named here. */
  count?: number;
}

/** Some names side by side. Each opens its document. */
export function FolderLine({ count, decks, zibIds }: FolderLineProps): ReactElement {
  // Ids without a zib drop out before the first three are taken, so a gap does not cost a name its
  // place.
  const zibs = zibIds.flatMap((id) => decks.zibs.get(id) ?? []);
  // count is the full number where zibIds holds just the beginning. With 20 zibs and a count of
  // 1500, three are named and 1497 are left to mention. With 2 zibs and no count it is 2 - 2 = 0,
  // and nothing follows the names.
  const numMore = (count ?? zibs.length) - Math.min(zibs.length, FOLDERS_ON_A_LINE);
  return (
    <div className="flex min-h-8 flex-wrap items-center gap-x-4 text-ui zq-clr-content-secondary @max-[640px]:flex-col @max-[640px]:items-start">
      {zibs.slice(0, FOLDERS_ON_A_LINE).map((zib) => (
        <NamedFolder key={zib._id} zib={zib} />
      ))}
      {numMore > 0 && (
        <span className="zq-clr-content-tertiary">{translate("and {{count, number}} more", { count: numMore })}</span>
      )}
    </div>
  );
}

/**
 * A component of its own because it needs a hook for each name, and hooks cannot be called in the
 * map of FolderLine, where the number of names may change.
 */
function NamedFolder({ zib }: { zib: ZibObject }): ReactElement {
  const { isFolder, name } = useReactive(
    () => ({ isFolder: zib.isExplicitFolder(), name: titleOrUntitledAsyncReactive(zib) }),
    [zib],
    "folderOfHome",
  );
  const FolderIcon = isFolder ? FolderOneIcon : TextDocumentIcon;
  return (
    <button
      type="button"
      className="flex min-w-0 max-w-full items-center gap-2.5 hover:zq-clr-content-primary @max-[640px]:min-h-8"
      onClick={() => void zib.zoomIntoZib()}
    >
      <FolderIcon size={16} className="shrink-0" />
      <span className="truncate">{name}</span>
    </button>
  );
}

/** The exams, and a way to prepare for another one. */
export function ExamsSection({ decks, newContent }: Omit<DeckListProps, "rows">): ReactElement | null {
  const { exams, zibs } = decks;
  const { openExamSetup } = flashcardScreens();
  // With exams the section is drawn even where no setup can be opened. Without exams it is there
  // only to offer the setup.
  if (exams.length === 0 && !openExamSetup) return null;
  // Puts the soonest exam first, whatever order decks.exams came in. An exam without a zib or a
  // date counts as 0 and goes to the front. toSorted makes a copy, so the list inside decks, which
  // others read too, keeps its order.
  const timeOf = ({ zibId }: HomeDeck) => zibs.get(zibId)?.getExamDate()?.getTime() ?? 0;
  return (
    <Section
      title={translate("Exams")}
      action={
        openExamSetup && (
          <Button
            size="small"
            startEnhancer={PlusIcon}
            data-test="Exams Create Exam Button"
            onClick={() => openExamSetup()}
          >
            {translate("Create Exam")}
          </Button>
        )
      }
    >
      {exams.length > 0 ? (
        <DeckList
          decks={decks}
          newContent={newContent}
          rows={exams.toSorted((one, other) => timeOf(one) - timeOf(other))}
        />
      ) : (
        <p className="flex min-h-8 items-center text-ui zq-clr-content-tertiary">
          {translate("Name a date, and its cards are spread over the days until then.")}
        </p>
      )}
    </Section>
  );
}
