/*
 * Shows how a folder or a document with an exam is being studied. FolderStatusBars collects the
 * coming exams and draws a heading and a bar for each; without exams, an active deck gets a single
 * bar that says so. Both kinds go through StatusBar, which adds the practice button and the menu
 * of study options for the deck it is given. The exam screens come from examScreens, and a control
 * whose screen is not there is hidden or disabled.
 */
import type { ReactElement, ReactNode } from "react";
import { getDaysFromToday } from "#client/cards/learning_days.ts";
import { pages } from "#client/model/decks/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { useCardCounts, useCountForToday } from "#client/queue/card_counts.ts";
import { practiseDocument } from "#client/queue/document_practice.ts";
import { practiceMenu } from "#client/queue/overview/practice_menu.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { translate } from "#client/runtime/translate.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  CheckCircleActiveIcon,
  ExamPadFilledIcon,
  LayersIcon,
  SidebarMoreIcon,
  TextDocumentIcon,
} from "#client/ui/icons/icons.ts";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { useZib } from "../../looks/note_look.ts";
import { examScreens } from "../needs.ts";

const LearnNewButton = lazyComponent(
  async () => (await import("#client/queue/overview/home/learn_new_button.tsx")).LearnNewButton,
  null,
);

/**
 * One bar's worth of data. The date is kept beside the note so that sorting and wording use the
 * same value.
 */
interface ExamEntry {
  exam: ZibObject;
  date: Date;
  isFolderLevelExam: boolean;
}

/** What a folder is being learnt for: its own exam and those in it, or none in particular. */
export function FolderStatusBars({ folder }: { folder: ZibObject }): ReactNode {
  // Exams win over the plain status: an active folder with one coming exam shows that exam's bar
  // and not "Currently Studying".
  const { exams, isStudied } = useReactive(
    () => {
      // With flashcards switched off both answers are empty and nothing is drawn, even if exam
      // dates are set.
      if (!editingSettings.enableFlashcardFeatures.get()) return { exams: [], isStudied: false };
      return { exams: examsOf(folder), isStudied: folder.getDeckStatus() === DeckStatus.Active };
    },
    [folder],
    "FolderStatusBars",
  );
  if (exams.length > 0) {
    return (
      <>
        <ScheduledExamsHeading folder={folder} examCount={exams.length} />
        {exams.map((entry) => (
          <FolderScheduledExamStatusBar key={entry.exam._id} entry={entry} />
        ))}
      </>
    );
  }
  // If the folder is not studied this returns false, which React draws as nothing. That is why the
  // return type is ReactNode.
  return (
    isStudied && (
      <StatusBar deck={folder}>
        <CurrentlyStudyingStatus folder={folder} />
      </StatusBar>
    )
  );
}

function ScheduledExamsHeading({ examCount, folder }: { examCount: number; folder: ZibObject }): ReactElement {
  // On some of its documents.
  const canAdd = useReactive(
    () => folder.childrenZibLazy().some((zib) => zib.isTaggedAsDocument() && !zib.getExamDate()),
    [folder],
    "canAddExam",
  );
  // The button needs both the screen and at least one child document without an exam date. Once
  // each of them has a date, the heading stands alone.
  const { addExam } = examScreens();
  return (
    <div className="flex max-w-[802px] items-center justify-between text-ui">
      <span className="font-semibold">
        {examCount === 1
          ? translate("{{examCount, number}} Exam Scheduled", { examCount })
          : translate("{{examCount, number}} Exams Scheduled", { examCount })}
      </span>
      {addExam && canAdd && (
        <Button size="small" data-test="Document Exams Add Exam Button" onClick={() => addExam(folder)}>
          {translate("Add Exam")}
        </Button>
      )}
    </div>
  );
}

/** What an exam on some documents is on. */
function SourcePill({ exam }: { exam: ZibObject }): ReactElement | null {
  // Sources are asked for only if the exam is a collection of documents. Other exams get an empty
  // list and no pill. One source is shown by name, several as a number, and the tooltip lists each
  // name on its own line.
  const names = useReactive(
    () => (exam.isExamCollectionOfDocuments() ? exam.getSources().map((source) => source.getKeyAsString()) : []),
    [exam],
    "SourcePill",
  );
  if (names.length === 0) return null;
  return (
    <Tooltip label={names.join("\n")}>
      <span
        data-test="Document Exam Source Document Pill"
        className="flex min-w-0 items-center gap-1 rounded-full px-2 py-0.5 text-sm zq-clr-background-tertiary zq-clr-content-secondary"
      >
        <TextDocumentIcon size={16} className="shrink-0" />
        <span className="truncate">
          {names.length === 1
            ? names[0]
            : translate("{{documentCount, number}} documents", { documentCount: names.length })}
        </span>
      </span>
    </Tooltip>
  );
}

/** Those that are still to come, the earliest first. */
function examsOf(folder: ZibObject): ExamEntry[] {
  // The folder goes through the same test as its children, so its own exam is sorted among theirs.
  return [folder, ...folder.childrenZibLazy()]
    .flatMap((exam) => {
      // Today counts as 0 and stays, a past day is negative and drops out. With the folder's exam
      // in 5 days, one child's today and another's yesterday, the result is the child of today and
      // then the folder. Returning an empty array is how flatMap leaves a note out.
      const date = exam.getExamDate();
      return date && getDaysFromToday(date) >= 0 ? { exam, date, isFolderLevelExam: exam === folder } : [];
    })
    .sort((one, other) => one.date.getTime() - other.date.getTime());
}

function FolderScheduledExamStatusBar({ entry }: { entry: ExamEntry }): ReactElement {
  return (
    <StatusBar deck={entry.exam}>
      <div className="flex min-w-0 items-center gap-2.5">
        <ExamOverviewButton entry={entry} />
        <SourcePill exam={entry.exam} />
      </div>
      <LearnNewButton exam={entry.exam} />
    </StatusBar>
  );
}

function ExamOverviewButton({ entry: { exam, date, isFolderLevelExam } }: { entry: ExamEntry }): ReactElement {
  const ownName = useZib(exam._id)?.getExamConfig()?.examName;
  // Uses || so that an empty name or a false falls through to the next choice. The configured name
  // comes first, then the title of the exam's own note, then the word "Exam". A folder's title is
  // passed over: a folder "Biology" with no configured name reads "Exam in 5 days".
  const examName = ownName || (!isFolderLevelExam && exam.getKeyAsString().trim()) || translate("Exam");
  // 0 gives "today", 1 gives "tomorrow", and from 2 on the number is written out.
  const dayCount = getDaysFromToday(date);
  const { openExam } = examScreens();
  return (
    <button
      type="button"
      disabled={!openExam}
      className="flex min-w-0 items-center gap-2 font-semibold enabled:hover:zq-clr-content-accent"
      onClick={() => openExam?.(exam)}
    >
      <ExamPadFilledIcon size={20} />
      <span className="truncate">
        {dayCount <= 0
          ? translate("{{examName}} today", { examName })
          : dayCount === 1
            ? translate("{{examName}} tomorrow", { examName })
            : translate("{{examName}} in {{dayCount, number}} days", { examName, dayCount })}
      </span>
    </button>
  );
}

function CurrentlyStudyingStatus({ folder }: { folder: ZibObject }): ReactElement {
  const { openCreateChildExamDeckPopup } = examScreens();
  return (
    <div className="flex items-center gap-2">
      <CheckCircleActiveIcon size={20} />
      <div>
        <div className="font-semibold">{translate("Currently Studying")}</div>
        {openCreateChildExamDeckPopup && (
          <button
            type="button"
            className="text-sm zq-clr-content-accent"
            onClick={() => openCreateChildExamDeckPopup(folder)}
          >
            {translate("Add Exam Date")}
          </button>
        )}
      </div>
    </div>
  );
}

/**
 * The deck is either the folder or a single exam, and the counts, the practice button and the menu
 * all refer to that one. Several bars under one folder can thus show different numbers.
 */
function StatusBar({ deck, children }: { deck: ZibObject; children: ReactNode }): ReactElement {
  const counts = useCardCounts(deck);
  // Builds on the due count from the line above. The double negation where it is used matters, as
  // React would print a bare 0 in place of the hidden button.
  const countForToday = useCountForToday(deck, counts.due);
  // A function, so the entries are put together from the deck and the counts as they are when it
  // is called. The study plan is offered only for a deck that has an exam date.
  const options = (): MenuEntry[] => [
    ...practiceMenu(deck, counts),
    { label: translate("Practice in order"), action: () => deck.practiceAllInOrder() },
    {
      label: translate("Learn new cards"),
      action: () => void learnNew(deck),
    },
    ...(deck.getExamDate()
      ? [
          {
            label: translate("Study plan"),
            action: () => pages().open("LearningExamPage", { examId: deck._id }),
          },
        ]
      : []),
  ];
  return (
    <div className="flex min-h-9 max-w-[802px] flex-wrap items-center justify-between gap-3 text-ui">
      {children}
      <div className="flex items-center gap-2">
        {!!countForToday && (
          <Button startEnhancer={LayersIcon} onClick={() => practiseDocument(deck, "due")}>
            {translate("Practice {{count, number}}", { count: countForToday })}
          </Button>
        )}
        <Menu options={options} placement="bottom-end">
          <IconButton icon={SidebarMoreIcon} label={translate("Study options")} className="border" />
        </Menu>
      </div>
    </div>
  );
}

/** What a plan wants to be learnt is chosen first. Other new cards only wait for their turn. */
async function learnNew(deck: ZibObject): Promise<void> {
  // If the plan still has cards to be learnt, the selector opens and no practice starts here.
  // Otherwise practice of the new cards starts at once, with those that need to be learnt
  // included. The deck's id is passed as folderId even when the deck is an exam.
  const { hasMoreToLearn } = await import("#client/cards/learning_plan/project_cards.ts");
  if (await hasMoreToLearn(deck)) pages().open("NeedToLearnSelector", { folderId: deck._id });
  else await deck.practiceAllNewCards({ includeNeedToLearnCards: true });
}
