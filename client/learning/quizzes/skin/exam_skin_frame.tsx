/*
 * Surrounds a question with the bar of an exam screen: tools to mark text, the list of questions,
 * a clock and room for further buttons. Marking can be started from a button or by key, and both
 * go through the same function. Whether the clock is shown is not kept here but in the overrides
 * of the skin, stored by quiz, and comes back through the skin prop. In test mode the frame also
 * takes the page to fullscreen and hides the window's toolbar, and undoes both when it goes away
 * or the mode changes.
 */
import { type ReactElement, type ReactNode, useEffect, useState } from "react";
import type { PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { minutesAndSeconds } from "#client/runtime/values/clock_text.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { KeyHint } from "#client/ui/controls/key_hint.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { usePolling } from "#client/ui/hooks/use_polling.ts";
import { HighlightIcon, ListIcon, StopwatchOutlineIcon, StrikethroughSolidIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { type ExamSkinConfig, overrideExamSkin } from "./exam_skin.ts";
import { toggleMarkOfSelection } from "./markable_text.tsx";
import { openQuestionList } from "./question_list.tsx";
import type { TextMark } from "./text_marks.ts";

interface ExamSkinFrameProps {
  skin: ExamSkinConfig;
  quizKey: string;
  mode: "study" | "test";
  stored: readonly PracticeExamQuestion[];
  /** The places of the questions, as they are asked. */
  order: readonly number[];
  index: number;
  isDone(index: number): boolean;
  onGoTo(index: number): void;
  /** Where the exam's own buttons go while the window's bar is away. */
  onPlace(place: Element | null): void;
  /** Behind the tools that every such exam has. */
  tools?: ReactNode;
  children: ReactNode;
}

/** The screen of a real exam around a question: its clock, its tools, and nothing else while it is a test. */
export function ExamSkinFrame({ children, mode, quizKey, skin, ...props }: ExamSkinFrameProps): ReactElement {
  useTestScreen(mode === "test");
  // Tells the student what to do when nothing could be marked, as when the selection lies outside
  // the question.
  const mark = async (type: TextMark["type"]) => {
    if (await toggleMarkOfSelection({ type, mode })) return;
    toast.info(translate("Select words of the question or its passage first."));
  };
  // Lets the listener below be registered once and still call the mark of the latest render, with
  // the current mode.
  const latestMark = useLatestRef(mark);
  useEffect(() => {
    // Who selects words has the focus nowhere.
    const press = ({ altKey, ctrlKey, key, metaKey, target }: KeyboardEvent) => {
      // Combinations such as Ctrl+Z keep their usual meaning, and letters typed into a field stay
      // letters. The call is optional because the target can be the document, which has no matches
      // method.
      if (altKey || ctrlKey || metaKey || (target as Element).matches?.("textarea, input")) return;
      // Lower case, so that Shift and Caps Lock make no difference. Other keys give undefined and
      // are passed over.
      const type = ({ y: "highlight", z: "strikethrough" } as const)[key.toLowerCase()];
      // Without selected words the key does nothing. The buttons, in contrast, answer with the
      // hint.
      if (type && getSelection()?.toString()) void latestMark.current(type);
    };
    addEventListener("keydown", press);
    return () => removeEventListener("keydown", press);
  }, [latestMark]);
  // With a limit of 0 there is neither a clock nor a button for it. With 90 the button is there in
  // any case and stores the present value of hasClock as isClockHidden, which turns the display
  // over: shown becomes hidden, hidden becomes shown.
  const hasClock = skin.secondsPerQuestion > 0 && !skin.isClockHidden;
  return (
    <div className="flex min-h-full flex-col">
      <div className="sticky top-0 z-10 flex flex-wrap items-center gap-1 border-b px-4 py-1.5 zq-clr-background-primary">
        <ExamSkinToolButton icon={HighlightIcon} label={translate("Highlight")} onClick={() => mark("highlight")} />
        <ExamSkinToolButton
          icon={StrikethroughSolidIcon}
          label={translate("Strike through")}
          onClick={() => mark("strikethrough")}
        />
        <ExamSkinToolButton
          icon={ListIcon}
          label={translate("Question list")}
          onClick={() => openQuestionList(props, (index) => void closePopup().then(() => props.onGoTo(index)))}
        />
        <ExamSkinToolButton label={translate("Shortcuts")} onClick={openShortcuts} />
        {props.tools}
        <span className="flex-1" />
        {hasClock && <QuestionClock key={props.index} limit={skin.secondsPerQuestion} />}
        {skin.secondsPerQuestion > 0 && (
          <ExamSkinToolButton
            icon={StopwatchOutlineIcon}
            isCompact
            isActive={hasClock}
            label={hasClock ? translate("Hide the clock") : translate("Show the clock")}
            onClick={() => overrideExamSkin(quizKey, { isClockHidden: hasClock })}
          />
        )}
        <span ref={props.onPlace} className="flex items-center gap-2" />
      </div>
      {children}
    </div>
  );
}

interface ExamSkinToolButtonProps {
  icon?: Icon;
  label: string;
  /** Without its words. */
  isCompact?: boolean;
  /**
   * Left undefined by tools that are no switches, so that no pressed state is announced for them.
   */
  isActive?: boolean;
  onClick(): unknown;
}

/**
 * In the compact form the label moves to the tooltip and to the accessible name, since the icon
 * alone says nothing to a screen reader.
 */
function ExamSkinToolButton({
  icon: Sign,
  isActive,
  isCompact,
  label,
  onClick,
}: ExamSkinToolButtonProps): ReactElement {
  return (
    <Tooltip label={label} disabled={!isCompact}>
      <button
        type="button"
        aria-label={isCompact ? label : undefined}
        aria-pressed={isActive}
        // The words that a tool works on stay selected.
        onPointerDown={(event) => event.preventDefault()}
        onClick={trackClick("quiz", "ExamSkinFrame", label, onClick)}
        className="flex h-8 items-center gap-1.5 rounded-sm px-2.5 text-ui zq-clr-content-secondary transition-colors hover:zq-clr-background-tertiary hover:zq-clr-content-primary aria-pressed:zq-clr-content-primary"
      >
        {Sign && <Sign size={16} />}
        {!isCompact && label}
      </button>
    </Tooltip>
  );
}

/** How long the exam would give for this question. Time that is over takes nothing away. */
function QuestionClock({ limit }: { limit: number }): ReactElement {
  // Fixed when the clock is mounted. The frame gives it the question's index as its key, so it
  // starts anew with each question. performance.now does not jump when the system time is changed.
  const [since] = useState(() => performance.now());
  // In whole seconds, rounded up: with a limit of 90, after 12.3 seconds 77.7 are left and 78 is
  // shown. It is computed from the start each time, so late polls do not add up to an error. Past
  // the limit it goes to zero and below, which turns the text red.
  const left = usePolling(() => Math.ceil(limit - (performance.now() - since) / 1000), 250) ?? limit;
  return (
    <span
      role="timer"
      aria-label={translate("Time for this question")}
      className={`text-ui tabular-nums ${left <= 0 ? "zq-clr-content-danger" : "zq-clr-content-secondary"}`}
    >
      {minutesAndSeconds(left)}
    </span>
  );
}

/** A test has the whole screen. Whoever leaves that sees the window's bars again, and goes on. */
function useTestScreen(isTest: boolean): void {
  useEffect(() => {
    // In study mode neither the toolbar nor the fullscreen state is touched, on the way in or out.
    if (!isTest) return;
    const { hideTopToolbar } = FastSession;
    // Set at once, before the browser has granted fullscreen, so the bars do not stay visible in
    // between.
    hideTopToolbar.set(true);
    const page = document.documentElement;
    // Runs at each change of fullscreen. On entering there is an element and nothing happens; on
    // leaving there is none and the bars return.
    const showBars = () => document.fullscreenElement || hideTopToolbar.set(false);
    // Without a press before it, as when the window begins with the test, there is none, and no leaving it either.
    page.requestFullscreen().catch((error: unknown) => {
      // A refusal does not stop the test. It goes on in the window, and the bars have to be
      // brought back here because fullscreen was never entered and so is not left either.
      console.error("Failed to enter fullscreen", error);
      showBars();
    });
    document.addEventListener("fullscreenchange", showBars);
    // The listener goes first, so that the exit below no longer reaches showBars. The toolbar is
    // restored directly and does not depend on whether leaving fullscreen succeeds.
    return () => {
      document.removeEventListener("fullscreenchange", showBars);
      hideTopToolbar.set(false);
      // Escape may have ended it a moment before.
      if (document.fullscreenElement) void document.exitFullscreen().catch(() => {});
    };
  }, [isTest]);
}

function openShortcuts(): void {
  setPopupContent(<QuestionBankShortcutsTable />, {
    title: translate("Shortcuts"),
    size: "sm",
  });
}

/**
 * Describes the keys and binds none. Y and Z are handled in ExamSkinFrame, so a change to either
 * has to be made in both places.
 */
function QuestionBankShortcutsTable(): ReactElement {
  // Spread between the rows for answering and for going on. As constants the rows stay pairs of
  // keys and text, which the destructuring in the table relies on for its types.
  const shared = [
    [["ArrowLeft", "ArrowRight"], translate("Go to another question")],
    [["Y"], translate("Highlight the selected words")],
    [["Z"], translate("Strike the selected words through")],
  ] as const;
  const tables = [
    {
      title: translate("Test Screen Shortcuts"),
      rows: [
        [["A", "B", "C"], translate("Choose an answer")],
        ...shared,
        [["Enter"], translate("Next question")],
      ] as const,
    },
    {
      title: translate("Review Screen Shortcuts"),
      rows: [[["Enter"], translate("Open or close a question")]] as const,
    },
  ];
  // Titles, descriptions and key names also serve as React keys, so each must differ from its
  // neighbours in the same list.
  return (
    <div className="flex flex-col gap-5">
      {tables.map(({ rows, title }) => (
        <table key={title} className="w-full text-ui">
          <caption className="mb-2 text-start font-semibold">{title}</caption>
          <tbody>
            {rows.map(([keys, does]) => (
              <tr key={does}>
                <td className="w-28 py-1">
                  <span className="flex gap-1">
                    {keys.map((key) => (
                      <KeyHint key={key} keys={key} />
                    ))}
                  </span>
                </td>
                <td>{does}</td>
              </tr>
            ))}
          </tbody>
        </table>
      ))}
    </div>
  );
}
