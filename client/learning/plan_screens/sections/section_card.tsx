/*
 * Draws a section of a study plan, closed as one line with its progress or open with the things to
 * do in it. `progressOfSection` works out from the section, its quiz and the due cards what is
 * done, what comes next and which topics need repeating, and the rows go by that one result.
 * Buttons work through `SectionActions`, made for this source and section. Without `canUseAi` the
 * buttons for new AI material go away, while existing cards, a begun quiz and the source stay
 * within reach.
 */
import { type ReactElement, type ReactNode, useEffect, useState } from "react";
import { getNextPrunedCategory } from "#client/ai/cards/pruned_cards.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { isInteractiveLearnOn } from "#client/settings/experiments/feature_switches.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { Button, type ButtonProps, IconButton } from "#client/ui/controls/button.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  AlertTriangleIcon,
  CheckIcon,
  ChevronDownIcon,
  EyeDisableIcon,
  EyeEnableIcon,
  LayersIcon,
  LearnPdfReviewQuizIcon,
  RenameIcon,
  SidebarMoreIcon,
  TextDocumentIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { Menu } from "#client/ui/popups/menu.tsx";
import { extractHeadersFromOutlineText } from "../../plan/outline/numbered_outline.ts";
import { isH1 } from "../../plan/outline/outline_lines.ts";
import { updateFlashcardMastery } from "../../plan/pipeline/card_mastery.ts";
import { findCardsOfSourceZibs } from "../../plan/pipeline/extra_cards.ts";
import { progressOfSection, type QuizOfSection, type SectionProgress } from "../../plan/pipeline/section_progress.ts";
import { isSpoken, nameOfPlace } from "../../plan/source_text/source_places.ts";
import { nameOfSourceKind } from "../../plan/source_text/source_text.ts";
import { SectionActions } from "../../reading/section_actions.ts";
import { areCardsBeingWritten } from "../../reading/section_cards.ts";
import { SectionMasteryChip } from "../overview/learning_overview.tsx";
import { openTopicChooser } from "./topic_chooser.tsx";
import { useDeckCounts } from "./use_deck_counts.ts";

export interface SectionCardProps {
  source: ZibObject;
  section: LearnPdfSection;
  /** From 1. */
  number: number;
  quiz?: QuizOfSection;
  /** False without a server, with AI switched off, and for private sources: what is there already can still be used. */
  canUseAi: boolean;
  isOpen: boolean;
  onToggle(): void;
}

/** A section of a plan: a line, and when it is open all that can be done with it. */
export function SectionCard(props: SectionCardProps): ReactElement {
  const { section, number, quiz, isOpen, onToggle } = props;
  // Open and closed are separate components, so the card counts and other hooks of the open one
  // start only when it opens, and its state is dropped when it closes.
  if (isOpen) return <OpenSection {...props} />;
  // The closed line reads neither the deck nor the setting: it passes no due count and takes
  // flashcards as switched on. Its figures can therefore rest on less than those of the open
  // section.
  const { percent, topicsToRepeat } = progressOfSection(section, { quiz, hasFlashcardFeatures: true });
  return (
    <li>
      <button
        type="button"
        aria-expanded={false}
        className={`-mx-3 flex h-10 w-[calc(100%+24px)] items-center rounded-sm px-3 text-start font-medium text-md hover:zq-clr-background-secondary ${section.dontWantToLearn ? "zq-clr-content-tertiary" : ""}`}
        onClick={onToggle}
      >
        <span className="w-8 shrink-0 font-normal text-sm tabular-nums zq-clr-content-tertiary">{number}</span>
        <span className="min-w-0 flex-1 truncate">{section.title}</span>
        {topicsToRepeat.length > 0 && (
          <span className="ms-3 text-(--hue-orange)" role="img" aria-label={translate("Some topics need attention")}>
            <AlertTriangleIcon size={15} />
          </span>
        )}
        {section.dontWantToLearn ? (
          <span className="font-normal text-sm">{translate("Skipped")}</span>
        ) : (
          <SectionBar percent={percent} />
        )}
      </button>
    </li>
  );
}

/**
 * The exact figure is compared, so 99.6 still counts as unfinished and keeps the accent color.
 */
const SectionBar = ({ percent }: { percent: number }) => (
  <ProgressBar
    percentage={percent}
    color={percent >= 100 ? "success" : "accent"}
    className="ms-3 w-[54px]! shrink-0"
    aria-label={translate("Topics mastered")}
  />
);

function OpenSection({ source, section, number, quiz, canUseAi, onToggle }: SectionCardProps): ReactElement {
  // Made anew on each render from the current props. It is a different object every time, so it is
  // no use as a dependency of an effect.
  const actions = new SectionActions(source, section);
  // `counts` stays undefined until the numbers are there. The flashcards row tells that apart from
  // a total of 0, which it takes as a deleted deck.
  const counts = useDeckCounts(source.owner, section.flashcardsDocZibId);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what follows from answers is written once for each count
  useEffect(() => {
    // Skipped while the counts are loading and for a deck without cards. With `section` among the
    // dependencies, a write that changes the section could set off the effect again.
    if (counts?.total) void updateFlashcardMastery(source, section);
  }, [counts]);
  // Both settings are watched, so a change while the section is open adds or removes the
  // flashcards row or the menu entry for explaining.
  const hasFlashcardFeatures = useReactive(() => UserDataStore.enableFlashcardFeatures.get(), [], "flashcardFeatures");
  const canExplain = useReactive(() => enableAIFeatures(AiFeature.FeynmanMode), [], "canExplainSection");
  const progress = progressOfSection(section, { quiz, dueCount: counts?.due, hasFlashcardFeatures });
  const { recommended, isLeftOut, areFlashcardsDone, isQuizFinished } = progress;
  const row = { source, section, actions, progress, canUseAi };
  // With flashcards switched off the first entry is `false`, and the filter at the end takes it
  // out. A deck without cards and a quiz without topics don't count as done, however finished they
  // look, so an empty activity doesn't sink to the end.
  const activities = [
    hasFlashcardFeatures && {
      key: "flashcards",
      isDone: areFlashcardsDone && (counts?.total ?? 0) > 0,
      view: <FlashcardsRow {...row} counts={counts} />,
    },
    { key: "quiz", isDone: isQuizFinished && progress.topics.length > 0, view: <QuizRow {...row} quiz={quiz} /> },
    { key: "read", isDone: !!section.progress.didOpenRead, view: <ReadRow {...row} /> },
  ].filter((activity) => activity !== false);
  // What comes next stands first, and what is done sinks to the end.
  const rank = ({ key, isDone }: { key: string; isDone: boolean }) => (key === recommended ? 0 : isDone ? 2 : 1);
  // Say the quiz is recommended, the flashcards are done and nothing has been read: the ranks are
  // 2 for flashcards, 0 for quiz and 1 for read, which gives quiz, read, flashcards. Equal ranks
  // keep the order of the list, since the sort is stable. For a section that is left out only
  // these rows become inert; the header, its menu and the notices stay usable, because they are
  // the way to bring it back.
  return (
    <li className="-mx-3 my-1 rounded-md p-3 zq-clr-background-secondary">
      <header className="ms-8 mb-2 flex items-center gap-1 @max-[460px]:flex-wrap">
        <div className="min-w-0 flex-1 @max-[460px]:contents">
          <button
            type="button"
            aria-expanded
            className="block w-full text-start text-sm zq-clr-content-tertiary @max-[460px]:w-auto @max-[460px]:flex-1"
            onClick={onToggle}
          >
            {translate("Section {{number, number}}", { number })}
          </button>
          <h2 className="font-semibold text-lg/6 @max-[460px]:order-last @max-[460px]:basis-full">
            <button type="button" className="text-start hover:underline" onClick={() => void actions.readSource()}>
              {section.title}
            </button>
          </h2>
        </div>
        <IconButton
          icon={section.dontWantToLearn ? EyeEnableIcon : EyeDisableIcon}
          label={
            section.dontWantToLearn
              ? translate("Include this section in your learning plan")
              : translate("Don't include this section in your learning plan")
          }
          onClick={() => void actions.toggleLeftOut()}
        />
        <Menu
          placement="bottom-end"
          options={[
            { label: translate("Choose Topics"), action: () => openTopicChooser(source, section) },
            ...(canUseAi && canExplain && source.hasPowerup(BuiltInPowerupCode.UploadedFile)
              ? [{ label: translate("Explain It Yourself"), action: () => void actions.explainInOwnWords() }]
              : []),
            ...(section.flashcardsDocZibId && getNextPrunedCategory(section.storedPrunedFlashcards)
              ? [{ label: translate("Add More Flashcards"), action: () => void actions.addExtraCards() }]
              : []),
            ...(counts?.total
              ? [
                  {
                    label: translate("Remove Unpracticed Flashcards"),
                    // Offered only when the counts are loaded and above 0, since otherwise there
                    // is no card to remove.
                    action: () => void actions.removeUnpractisedCards(),
                  },
                ]
              : []),
            {
              label: section.dontWantToLearn ? translate("Include Section") : translate("Skip Section Entirely"),
              // The same toggle as the eye button in the header, so the labels of both must follow
              // `dontWantToLearn`.
              action: () => void actions.toggleLeftOut(),
            },
          ]}
        >
          <IconButton icon={SidebarMoreIcon} label={translate("Choose which topics are included in this section")} />
        </Menu>
      </header>
      <HeadingsBesideTitle section={section} />
      {!section.dontWantToLearn && progress.topics.length > 0 && (
        <div className="ms-8 mb-2">
          <SectionMasteryChip
            mastery={{
              total: progress.topics.length,
              right: progress.masteredCount,
              review: progress.topicsToRepeat.length,
            }}
          />
        </div>
      )}
      <SectionNotices {...row} />
      <div className={isLeftOut ? "pointer-events-none opacity-50" : ""} inert={isLeftOut}>
        {activities
          .toSorted((a, b) => rank(a) - rank(b))
          .map(({ key, view }) => (
            <div key={key}>{view}</div>
          ))}
      </div>
      <KeyTopics section={section} />
    </li>
  );
}

/** A title has as many of them as a line holds. */
function HeadingsBesideTitle({ section: { title, outlineText } }: { section: LearnPdfSection }): ReactElement | null {
  // Only headings of the first level are gathered; deeper ones are left to the outline.
  const headings = extractHeadersFromOutlineText(outlineText.filter(isH1));
  // Nothing is drawn when the title already holds each heading, nor when there are none, as
  // `every` is true for an empty list. With the title "Cells" and the headings "Cells" and
  // "Tissue" one is missing, so the line shows both: "Cells · Tissue".
  if (headings.every((heading) => title.includes(heading))) return null;
  return <p className="ms-8 -mt-1 mb-2 line-clamp-3 text-sm zq-clr-content-secondary">{headings.join(" · ")}</p>;
}

interface RowProps {
  source: ZibObject;
  section: LearnPdfSection;
  actions: SectionActions;
  /**
   * Worked out once in the open section and handed down, so that the rows agree on what is
   * recommended and what is done.
   */
  progress: SectionProgress;
  canUseAi: boolean;
}

function SectionNotices({ source, section, actions, progress, canUseAi }: RowProps): ReactElement | null {
  const { topicsToRepeat: topics, areAllTopicsSkipped } = progress;
  // At most one notice is shown, the widest first. A section that is left out says only that, even
  // if its topics are all skipped or some need repeating.
  if (section.dontWantToLearn) {
    return (
      <p className="ms-8 mb-2 text-ui zq-clr-content-secondary">
        {translate("This section is excluded from your learning schedule. Include it again to study it here.")}
      </p>
    );
  }
  if (areAllTopicsSkipped) {
    return (
      <Warning title={translate("All topics in this section are skipped.")}>
        <p>{translate("Re-enable them to keep learning this section.")}</p>
        <Button onClick={() => void actions.bringBackTopics()}>{translate("Re-enable all topics")}</Button>
      </Warning>
    );
  }
  if (topics.length === 0) return null;
  // `||` and not `??`, so that an empty title becomes "Untitled" as well.
  const titleOf = (topic: { title: string }) => topic.title || translate("Untitled");
  // A single topic is named in the title itself. From two on the title gives their number, and the
  // list in the body names them.
  const title =
    topics.length === 1
      ? translate("Needs Attention: {{topic}}", { topic: titleOf(topics[0]!.topic) })
      : translate("{{count, number}} Topics Need Attention", { count: topics.length });
  // Reading pages needs an uploaded file, while skipping works for any source, so the menu has at
  // least one entry.
  const more = [
    ...(source.hasPowerup(BuiltInPowerupCode.UploadedFile)
      ? [
          {
            label: translate("Read {{sourceType}} Pages On These Topics", { sourceType: nameOfSourceKind(source) }),
            action: () => void actions.readPagesAbout(topics),
          },
        ]
      : []),
    { label: translate("Skip Topics"), action: () => void actions.skip(topics) },
  ];
  // The two buttons in the body need AI. Without it the menu remains, so the topics can still be
  // read up in an uploaded file or skipped.
  return (
    <Warning
      title={title}
      menu={
        <Menu placement="bottom-end" options={more}>
          <IconButton icon={SidebarMoreIcon} label={translate("More")} />
        </Menu>
      }
    >
      {topics.length > 1 && (
        <ul className="list-disc ps-4">
          {topics.map(({ path, topic }) => (
            <li key={path}>{titleOf(topic)}</li>
          ))}
        </ul>
      )}
      {canUseAi && (
        <div className="flex flex-wrap gap-2">
          <Button onClick={() => void actions.readAbout(topics)}>{translate("Read 2-Minute Summary")}</Button>
          <Button
            onClick={() => void actions.takeQuiz({ coverage: "unfinished_only" }, "LearnPDFPageClickedTargetedQuiz")}
          >
            {translate("More Quiz Questions")}
          </Button>
        </div>
      )}
    </Warning>
  );
}

/**
 * The menu is optional: the notice about skipped topics passes none, and its heading then takes
 * the whole line.
 */
const Warning = ({ title, menu, children }: { title: string; menu?: ReactNode; children: ReactNode }) => (
  <section className="mb-2 flex flex-col gap-2 rounded-sm bg-(--danger-soft) p-3 text-ui">
    <div className="flex items-center gap-2">
      <h3 className="min-w-0 flex-1 font-semibold text-(--danger)">{title}</h3>
      {menu}
    </div>
    {children}
  </section>
);

interface ActivityRowProps {
  icon: Icon;
  title: string;
  /**
   * A second line below the title. Left out, it takes no room.
   */
  detail?: string;
  isDone: boolean;
  isRecommended: boolean;
  children: ReactNode;
}

/**
 * The check replaces the icon within the same width, so the titles of done and open rows stay in
 * line. Being done and being recommended are independent, and a row may show both.
 */
function ActivityRow({ icon: Sign, title, detail, isDone, isRecommended, children }: ActivityRowProps): ReactElement {
  return (
    <div className="flex min-h-[52px] flex-wrap items-center gap-2 py-1 @max-[460px]:pb-2.5">
      <span className={`w-6 shrink-0 ${isDone ? "text-(--success)" : "zq-clr-content-secondary"}`}>
        {isDone ? <CheckIcon size={16} /> : <Sign size={16} />}
      </span>
      <div className="min-w-[120px] flex-1 text-ui">
        <span className="font-semibold">{title}</span>
        {isRecommended && <RecommendedNextBadge />}
        {detail && <span className="block text-sm zq-clr-content-secondary">{detail}</span>}
      </div>
      <div className="flex flex-wrap items-center gap-x-3 gap-y-1 @max-[460px]:w-full @max-[460px]:ps-8">
        {children}
      </div>
    </div>
  );
}

/** Quiet ones may begin any line: their words stand below those above. */
const ActivityButton = (props: ButtonProps) => <Button isInLine={props.kind === "quiet"} {...props} />;

const RecommendedNextBadge = () => (
  <span className="ms-2 whitespace-nowrap rounded-xs px-1.5 font-semibold text-xs/[18px] zq-clr-background-accent zq-clr-content-accent">
    {translate("Recommended next")}
  </span>
);

/** Nothing once it has cards of its own. */
function useExistingCards(knowledgeBaseId: string, section: LearnPdfSection): readonly string[] {
  // Joined into one string so that the dependency is compared by content: a new array with the
  // same ids would otherwise start the search again. The ids `a` and `b` become `a,b` and are
  // split again for the search, so an id must not contain a comma. Without ids nothing is
  // searched.
  const ids = section.flashcardsDocZibId ? "" : (section.sourceZibIds ?? []).join();
  const found = useAsync(
    async () => ({ ids, cards: ids ? await findCardsOfSourceZibs(knowledgeBaseId, ids.split(",")) : [] }),
    [knowledgeBaseId, ids],
  );
  // The answer carries the ids it was found for. After they change, an earlier answer no longer
  // matches, and the list stays empty until the new one is there.
  return found?.ids === ids ? found.cards : [];
}

/**
 * Chooses between three rows, in this order: existing cards that can be used, a deck to be written
 * or written again, and a deck to practise. Without AI the second one has no button: it only tells
 * that the cards were deleted, or vanishes if the section has no deck.
 */
function FlashcardsRow({
  source: { owner: knowledgeBaseId },
  section,
  actions,
  progress,
  canUseAi,
  counts,
}: RowProps & { counts: ReturnType<typeof useDeckCounts> }): ReactElement | null {
  // Asked for by section id and not remembered in this row, so a section that is closed and opened
  // again still shows that its cards are being written.
  const isWriting = useReactive(() => areCardsBeingWritten(section.sectionId), [section.sectionId], "cardsOfSection");
  const isRecommended = progress.recommended === "flashcards";
  const kind = isRecommended ? "primary" : "outline";
  const row = { icon: LayersIcon, title: translate("Flashcards"), isRecommended };
  // Compared with 0 exactly, because undefined means that the counts aren't known yet and must not
  // be shown as a deletion.
  const isDeleted = counts?.total === 0;
  const existing = useExistingCards(knowledgeBaseId, section);
  // While new cards are being written this offer steps back, so that the row with the busy button
  // below can be seen.
  if (existing.length > 0 && !isWriting) {
    return (
      <ActivityRow {...row} isDone={false}>
        <ActivityButton kind={kind} onClick={() => void actions.practiseExisting(existing)}>
          {existing.length === 1
            ? translate("Use 1 Existing Card")
            : translate("Use {{count, number}} Existing Cards", { count: existing.length })}
        </ActivityButton>
        {canUseAi && (
          <ActivityButton kind="quiet" onClick={() => void actions.practise()}>
            {translate("Generate New AI Cards")}
          </ActivityButton>
        )}
      </ActivityRow>
    );
  }
  // A section can have a deck with a total of 0. It is then treated much like one without a deck,
  // but the words differ and the button calls `writeCardsAnew` in place of `practise`.
  if (!section.flashcardsDocZibId || isDeleted) {
    if (!canUseAi)
      return isDeleted ? (
        <ActivityRow {...row} isDone={false} detail={translate("Generated cards have been deleted.")}>
          {null}
        </ActivityRow>
      ) : null;
    // Writing is told before the deletion, so the row of a deleted deck changes its words as soon
    // as new cards are on their way.
    return (
      <ActivityRow
        {...row}
        isDone={false}
        detail={
          isWriting
            ? translate("Writing your cards")
            : isDeleted
              ? translate("Generated cards have been deleted.")
              : undefined
        }
      >
        <ActivityButton
          kind={kind}
          isLoading={isWriting}
          onClick={() => void (isDeleted ? actions.writeCardsAnew() : actions.practise())}
        >
          {isDeleted ? translate("Regenerate") : translate("Generate Cards")}
        </ActivityButton>
      </ActivityRow>
    );
  }
  // Without the counts there is no tick, as it would otherwise stand beside "Loading cards…".
  const isDone = progress.areFlashcardsDone && counts !== undefined;
  // Unknown counts are taken as 1 due, so the label is "Continue Practicing" while they load, just
  // as with 3 due. With 0 due and the deck not done it is "Practice All Again".
  const label = isDone
    ? translate("Practice Again")
    : (counts?.due ?? 1) > 0
      ? translate("Continue Practicing")
      : translate("Practice All Again");
  const detail = counts
    ? translate("{{due, number}} due · {{total, number}} total", { due: counts.due, total: counts.total })
    : translate("Loading cards…");
  // A finished deck gets a quiet button even when flashcards are recommended. Editing is possible
  // in both cases.
  return (
    <ActivityRow {...row} isDone={isDone} detail={detail}>
      <IconButton
        icon={RenameIcon}
        label={translate("Edit Cards")}
        className="@max-[460px]:order-last"
        onClick={() => void actions.editCards()}
      />
      <ActivityButton kind={isDone ? "quiet" : kind} onClick={() => void actions.practise()}>
        {label}
      </ActivityButton>
    </ActivityRow>
  );
}

function QuizRow({ actions, progress, canUseAi, quiz }: RowProps & { quiz?: QuizOfSection }): ReactElement | null {
  const { topics, masteredCount, isQuizBegun, isQuizFinished, hasQuizProgress, recommended } = progress;
  // Without AI no quiz can be made, so the row stays only if there is one to resume or some
  // progress to show.
  if (!canUseAi && !isQuizBegun && !hasQuizProgress) return null;
  // The same condition decides the order in `OpenSection`. If it changed in one place only, a row
  // could have its tick and still stand among the unfinished ones.
  const isDone = isQuizFinished && topics.length > 0;
  const isRecommended = recommended === "quiz";
  // Being recommended outweighs being done, so a finished quiz that comes next again is still
  // emphasized.
  const kind = isRecommended ? "primary" : isDone ? "quiet" : "outline";
  const mastered = translate("{{mastered, number}}/{{total, number}} quiz topics mastered", {
    mastered: masteredCount,
    total: topics.length,
  });
  // Undefined without a quiz; with 4 of 10 questions answered it reads "4 / 10 questions done".
  // `isQuizBegun` may be true only when `quiz` is given, since the resume button reads its id
  // without a check.
  const begun =
    quiz &&
    translate("{{finishedQuestions, number}} / {{totalQuestions, number}} questions done", {
      finishedQuestions: quiz.finishedQuestions,
      totalQuestions: quiz.totalQuestions,
    });
  // A begun quiz shows its questions, and mastery of topics takes their place when none is under
  // way. Resuming then gets the emphasis and making a new quiz turns quiet. `cacheBust` is passed
  // only when a quiz was begun or finished; the first one is asked for without options.
  return (
    <ActivityRow
      icon={LearnPdfReviewQuizIcon}
      title={translate("Quiz")}
      detail={isQuizBegun ? begun : hasQuizProgress ? mastered : undefined}
      isDone={isDone}
      isRecommended={isRecommended}
    >
      {isQuizBegun && (
        <ActivityButton kind={kind} onClick={() => void actions.resumeQuiz(quiz!.practiceExamId)}>
          {translate("Resume Quiz")}
        </ActivityButton>
      )}
      {canUseAi && (
        <ActivityButton
          kind={isQuizBegun ? "quiet" : kind}
          onClick={() => void actions.setUpQuiz(isQuizBegun || isDone ? { cacheBust: true } : {})}
        >
          {isQuizBegun ? translate("Make New Quiz") : isDone ? translate("Make Another Quiz") : translate("Quiz Me")}
        </ActivityButton>
      )}
    </ActivityRow>
  );
}

function ReadRow({ source, section, actions, progress, canUseAi }: RowProps): ReactElement {
  const isRecommended = progress.recommended === "read";
  const isPdf = source.hasPowerup(BuiltInPowerupCode.UploadedFile);
  // Only the first place matters, as the point where playing starts: of `[12, 13]` it is 12. A
  // section without places gets no such button.
  const [place] = section.pageNumbers ?? [];
  // Notes are recognized by their title alone: the first child whose key equals the title of the
  // section. If either is renamed, the button for editing them goes away.
  const notes = useReactive(
    () => source.childrenZibAsyncReactive().find((child) => child.getKeyAsString() === section.title),
    [source, section.title],
    "notesOfSection",
  );
  // The row has at least one button: with AI the summary is offered, and without it the source
  // itself, whatever its kind. The emphasis moves in the same way, so a recommended row has a
  // single primary button.
  return (
    <ActivityRow
      icon={TextDocumentIcon}
      title={translate("Read")}
      isDone={!!section.progress.didOpenRead}
      isRecommended={isRecommended}
    >
      {canUseAi && isInteractiveLearnOn() && isPdf && (
        <ActivityButton kind="quiet" onClick={() => void actions.openLesson()}>
          {translate("Interactive Learn")}
        </ActivityButton>
      )}
      {(isPdf || !canUseAi) && (
        <ActivityButton
          kind={isRecommended && !canUseAi ? "primary" : "quiet"}
          onClick={() => void actions.readPages()}
        >
          {translate("Read {{sourceType}}", { sourceType: nameOfSourceKind(source) })}
        </ActivityButton>
      )}
      {place && isSpoken(source) && (
        <ActivityButton kind="quiet" onClick={() => void actions.readSource()}>
          {translate("Play From {{time}}", { time: nameOfPlace(source, place)! })}
        </ActivityButton>
      )}
      {canUseAi && (
        <ActivityButton
          kind={isRecommended ? "primary" : "quiet"}
          className={isRecommended ? "@max-[460px]:order-first" : ""}
          onClick={() => void actions.readSummary()}
        >
          {translate("Read Summary")}
        </ActivityButton>
      )}
      {notes && (
        <ActivityButton kind="quiet" onClick={() => void notes.zoomIntoZib()}>
          {translate("Edit Notes")}
        </ActivityButton>
      )}
    </ActivityRow>
  );
}

function KeyTopics({ section }: { section: LearnPdfSection }): ReactElement | null {
  // Kept here and not with the section, so the list is folded up again after the section was
  // closed.
  const [isOpen, setOpen] = useState(false);
  const { keyTopics = [] } = section;
  // Has to stand below `useState`, since hooks must run in the same order on each render.
  if (keyTopics.length === 0) return null;
  // The number shows even while the list is folded. Terms serve as keys, so they must differ
  // within a section.
  return (
    <div className="ms-8 text-ui">
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex h-[30px] items-center gap-1.5 font-medium zq-clr-content-secondary hover:zq-clr-content-primary"
        onClick={() => setOpen(!isOpen)}
      >
        {translate("Key topics")}
        <span className="font-normal zq-clr-content-tertiary">{keyTopics.length}</span>
        <span className={isOpen ? "rotate-180" : ""}>
          <ChevronDownIcon size={14} />
        </span>
      </button>
      {isOpen && (
        <dl className="flex flex-col gap-2 pt-1 pb-2">
          {keyTopics.map(({ term, definition }) => (
            <div key={term}>
              <dt className="font-semibold">{term}</dt>
              <dd className="zq-clr-content-secondary">{definition}</dd>
            </div>
          ))}
        </dl>
      )}
    </div>
  );
}
