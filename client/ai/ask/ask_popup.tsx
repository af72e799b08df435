/*
 * Shows the popup in which a user says what a model should do with some lines, follows the answer,
 * and accepts or discards it. `openAskAi` keeps one React root for the module and renders a fresh
 * `AskAi` into it at each opening. `useAskAi` supplies the state, which leads from the question
 * through writing to a written or failed answer; `AskAi` picks the view from it and steers focus
 * and keys. The changes appear in the rows of the outline when those are there, else inside the
 * popup.
 */
import { type KeyboardEvent, type ReactElement, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { placed } from "#client/ai/cards/written_cards.tsx";
import { translate } from "#client/runtime/translate.ts";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { isWritingOutside } from "#client/ui/focus/writing_outside.ts";
import { useResizeObserver } from "#client/ui/hooks/use_resize_observer.ts";
import { CheckIcon, CloseIcon, PlusIcon, RefreshIcon, SparklesOneIcon } from "#client/ui/icons/icons.ts";
import { MenuHeading, RowContent, type RowTexts, rowLook } from "#client/ui/popups/menu_row.tsx";
import { Popup } from "#client/ui/popups/popup.tsx";
import type { AskedNotes } from "./asked_notes.ts";
import type { AskedRows } from "./asked_rows.ts";
import { cardIn, type ReplyLine } from "./reply_lines.ts";
import { useAskAi } from "./use_ask_ai.ts";
import { wordChanges } from "./word_changes.ts";

const SHOWN_REQUESTS = 4;
/** Who has pressed a key so shortly before the answer came may press the next one for nothing that they have read. */
const ONE_PRESS_MS = 1000;

/**
 * Passed to `write` as it stands, in English; the user sees only a short translated title.
 */
const CLEAN_UP_LECTURE_NOTES = `The text consists of rough notes, taken in a lecture, a meeting or the like.
Clean it up into a neatly organised hierarchical outline.
Fix mistakes in spelling, grammar and punctuation.
Add level-one headers ("#") between the bullets to organise the notes.
Add level-two headers ("##") where they are needed.
Indent what belongs to a header below it: level-two headers below level-one headers, text below either.
Apart from that, make as few edits as possible.
Keep the same words and the same division into bullets.
Do not summarise, and do not rewrite heavily.
Leave no empty lines.`;

/**
 * Made at the first opening and then reused. Its div is not put into the document here.
 */
let root: Root | undefined;

interface AskAiPlace {
  rows: AskedRows;
  /** The text of the last line. */
  anchor: Element;
  /** The words of a single line that it is about. */
  words?: Range;
}

/**
 * Stays set after closing, so the next opening calls it once more; `close` must therefore bear
 * being called twice.
 */
let closeLast: (() => void) | undefined;

/** Asks what is to be done with some lines, and shows at them what a model makes of them before anything changes. */
export function openAskAi(asked: AskedNotes, { rows, anchor, words }: AskAiPlace): void {
  root ??= createRoot(document.createElement("div"));
  // The earlier popup must let go of its rows before the new one marks its own.
  closeLast?.();
  const close = (keepsChanges = false) => {
    // First, so that the lines can have the focus again.
    rows.hold(false);
    if (!keepsChanges) rows.clear();
    root!.render(null);
  };
  closeLast = close;
  rows.mark(words);
  // The field must be there for the next key.
  flushSync(() =>
    root!.render(<AskAi key={performance.now()} asked={asked} rows={rows} anchor={anchor} onClose={close} />),
  );
}

interface AskAiProps extends Pick<AskAiPlace, "rows" | "anchor"> {
  asked: AskedNotes;
  /** `keepsChanges`: the lines show them until they have been made. */
  onClose(keepsChanges?: boolean): void;
}

function AskAi({ asked, rows, anchor, onClose }: AskAiProps): ReactElement {
  const asking = useAskAi({ asked, onClose, rows });
  const { state } = asking;
  const content = useRef<HTMLDivElement>(null);
  const isAsked = state.step !== "query";
  // No key yet: the time since minus infinity is infinite, so it does not count as a recent press.
  const lastKeyAt = useRef(Number.NEGATIVE_INFINITY);
  // Runs when the step changes, not with each line that arrives, so focus is not taken again and
  // again while the answer grows.
  useLayoutEffect(() => {
    const popup = content.current;
    if (!isAsked || !popup) return;
    // The field is gone, and the next key is meant for the answer. But whoever writes on elsewhere must not accept it unread.
    const isElsewhere = state.step === "writing" ? isWritingOutside(popup) : !popup.contains(document.activeElement);
    if (isElsewhere) return;
    // With a key at 5200 ms and the answer at 5900 ms, 700 is below the limit and the popup itself
    // gets the focus; with the answer at 6300 ms it would be the first button.
    const isPressing = performance.now() - lastKeyAt.current < ONE_PRESS_MS;
    // The first button is "Accept & Replace" when the answer can take the place of the lines,
    // otherwise "Insert Below". Without a button to choose, the container takes the focus, which
    // its `tabIndex` of -1 allows.
    const first = state.step === "written" && !isPressing && popup.querySelector("button");
    (first || popup).focus({ preventScroll: true });
  }, [isAsked, state.step]);
  // Read once, so the changes stay in one place, rows or popup, for as long as this popup lives.
  const [areRowsThere] = useState(() => rows.areThere);
  useLayoutEffect(() => {
    if (!areRowsThere || state.step === "query") return;
    rows.hold(true);
    // Runs again with each new state, so the rows follow the answer as it grows. The flag is true
    // only for an answer that has ended and was not cut.
    rows.show(state.lines, state.step === "written" && !state.reply.wasCut);
  }, [rows, areRowsThere, state]);
  // Another document in the place of the lines: then it is about nothing that is seen.
  const [outline] = useState(() => anchor.closest(".outline"));
  // An element taken out of the document loses its size, which the observer reports. An ordinary
  // resize finds it still connected and closes nothing.
  useResizeObserver(outline, () => outline!.isConnected || onClose());

  return (
    <Popup
      anchor={areRowsThere ? rows : anchor}
      // A stray press beside it would lose the answer.
      onClose={isAsked ? undefined : () => onClose()}
      aria-label={translate("Ask AI")}
      onKeyDown={(event: KeyboardEvent<HTMLElement>) => {
        lastKeyAt.current = performance.now();
        moveFocus(event);
        // A key that came with the answer has chosen nothing yet. While it writes, the first button is "Discard".
        const isForAnswer = event.key === "Enter" && !event.repeat && state.step === "written";
        // Only for the container itself: a focused button deals with its own Enter. Repeats of a
        // held key are left out.
        if (isForAnswer && event.target === content.current) content.current.querySelector("button")?.focus();
        // While text is being composed, Escape belongs to the input method and must not close the
        // popup.
        if (event.key !== "Escape" || event.nativeEvent.isComposing) return;
        event.stopPropagation();
        // Escape drops the typed question; a press beside the popup closes it without this.
        if (!isAsked) asking.setTyped("");
        onClose();
      }}
    >
      <div
        ref={content}
        tabIndex={-1}
        className={`flex max-w-full flex-col outline-none ${isAsked && areRowsThere ? "w-[320px] p-1" : "w-[480px] p-2"}`}
      >
        {state.step === "query" ? (
          <Question {...asking} />
        ) : (
          <Answer {...asking} {...{ areRowsThere, asked, onClose, state }} />
        )}
      </div>
    </Popup>
  );
}

type Asking = ReturnType<typeof useAskAi>;

function Question({ earlier, setRequest, setTyped, submit, typed, write }: Asking): ReactElement {
  const field = useRef<HTMLInputElement>(null);
  // Who wants something else than last time just types.
  useLayoutEffect(() => field.current!.select(), []);
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the field in it has the focus */}
      <div
        // Not a form: keys that were pressed before the field was there come again, and would submit none.
        onKeyDown={(event) => {
          // An Enter that ends a composition only confirms the word, and must not send the
          // request.
          if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
          event.preventDefault();
          // Reads the field itself, so nothing depends on `typed` having been rendered with the
          // last key.
          void submit((event.target as HTMLInputElement).value);
        }}
      >
        <TextField
          ref={field}
          icon={SparklesOneIcon}
          aria-label={translate("Ask AI")}
          placeholder={translate("What should be done with these lines?")}
          value={typed}
          onChange={setTyped}
        />
      </div>
      <div className="mt-1 flex flex-col items-stretch">
        {earlier.slice(0, SHOWN_REQUESTS).map(({ text }) => (
          <Choice key={text} onChoose={() => void submit(text)}>
            {text}
          </Choice>
        ))}
        <Choice
          onChoose={() => {
            // Sets the heading of the answer separately, because `write` gets the long instruction
            // and not this title.
            setRequest(translate("Clean up lecture notes"));
            void write(CLEAN_UP_LECTURE_NOTES);
          }}
        >
          {translate("Clean up lecture notes")}
        </Choice>
      </div>
    </>
  );
}

interface AnswerProps
  extends Pick<Asking, "accept" | "isWhole" | "replace" | "request" | "tryAgain">,
    Pick<AskAiProps, "asked" | "onClose"> {
  state: Exclude<Asking["state"], { step: "query" }>;
  /** Else the changes are shown here. */
  areRowsThere: boolean;
}

function Answer(props: AnswerProps): ReactElement {
  const { accept, areRowsThere, asked, isWhole, onClose, replace, request, state, tryAgain } = props;
  // Counted only when replacing is offered; otherwise 0 hides the warning.
  const lostCards = isWhole ? asked.countLostCards(state.lines) : 0;
  return (
    <>
      <MenuHeading>{request}</MenuHeading>
      {!areRowsThere && (
        <div className="max-h-[40vh] overflow-y-auto px-2 text-base">
          <Changes asked={asked} lines={state.lines} />
        </div>
      )}
      {state.step === "writing" && (
        <div role="status" className={`${rowLook} zq-clr-content-secondary`}>
          <Spinner size={16} />
          {translate("Writing")}
        </div>
      )}
      {state.step === "failed" && (
        <p role="alert" className="px-2 py-1.5 zq-clr-content-secondary">
          {state.lines.length > 0
            ? translate("Only a part of the answer arrived. Your lines are as they were.")
            : translate("No answer arrived. Your lines are as they were.")}
        </p>
      )}
      {state.step === "written" && !isWhole && (
        <p className="px-2 py-1.5 zq-clr-content-secondary">
          {state.reply.wasCut
            ? translate("The answer was too long and ends early, so it can't take the place of your lines.")
            : translate("The lines have changed meanwhile, so the answer can't take their place.")}
        </p>
      )}
      {lostCards > 0 && (
        <p className="px-2 py-1.5 zq-clr-content-secondary">
          {lostCards === 1
            ? translate("1 flashcard goes: its words are not in the answer.")
            : translate("{{count, number}} flashcards go: their words are not in the answer.", { count: lostCards })}
        </p>
      )}
      {isWhole && (
        <Choice artwork={CheckIcon} shortcut="Enter" onChoose={() => void replace()}>
          {translate("Accept & Replace")}
        </Choice>
      )}
      {state.step === "written" && (
        <Choice artwork={PlusIcon} onChoose={() => void accept((lines) => asked.insertBelow(lines))}>
          {translate("Insert Below")}
        </Choice>
      )}
      {state.step === "failed" && (
        <Choice artwork={RefreshIcon} onChoose={() => tryAgain()}>
          {translate("Try again")}
        </Choice>
      )}
      <Choice artwork={CloseIcon} shortcut="Escape" onChoose={() => onClose()}>
        {translate("Discard")}
      </Choice>
    </>
  );
}

interface ChoiceProps extends Pick<RowTexts, "artwork" | "shortcut"> {
  onChoose(): void;
  children: string;
}

/**
 * `shortcut` is only shown here. The keys work through the handler in `AskAi` and the focus it
 * sets.
 */
function Choice({ onChoose, children, artwork, shortcut }: ChoiceProps): ReactElement {
  return (
    <button
      type="button"
      className={`${rowLook} w-full outline-none hover:zq-clr-background-tertiary focus:zq-clr-background-accent focus:zq-clr-content-accent`}
      onClick={onChoose}
    >
      <RowContent label={children} artwork={artwork} shortcut={shortcut} hasPictureColumn={artwork !== undefined} />
    </button>
  );
}

/** The arrow keys go from one choice to the next. */
function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
  const places = [...event.currentTarget.querySelectorAll<HTMLElement>("input, button")];
  const present = places.indexOf(document.activeElement as HTMLElement);
  // The remainder and `at` wrap around. With three places, down from 2 gives 3 and so 0, and up
  // from 0 gives -1, the last. When none has the focus, `present` is -1: down goes to the first
  // place, up to the last.
  const next = event.key === "ArrowDown" ? present + 1 : present < 0 ? -1 : present - 1;
  event.preventDefault();
  places.at(next % places.length)?.focus();
}

/** Word by word, so that one sees what is new. */
function Changes({ asked, lines }: { asked: AskedNotes; lines: readonly ReplyLine[] }): ReactElement {
  // Old and new text both pass through here, so a card is compared in the same form on both sides:
  // front, arrow, back. Text in which no card is found stays as it is.
  const shown = (text: string) => {
    const card = asked.hasCards ? cardIn(text) : undefined;
    return card ? `${card.front} → ${card.back}` : text;
  };
  // A line without an earlier text is compared with an empty one, so its words count as new. Lines
  // below it are drawn by the same component, one list deeper.
  return (
    <ul className="list-disc ps-5">
      {placed(lines, "").map(([id, { text, number, children }]) => (
        <li key={id} className="my-1">
          {placed(wordChanges(shown(asked.textOf(number) ?? ""), shown(text)), id).map(
            ([key, { value, added, removed }]) => {
              if (added) {
                return (
                  <ins key={key} className="font-medium no-underline zq-clr-content-accent">
                    {value}
                  </ins>
                );
              }
              return removed ? (
                <del key={key} className="zq-clr-content-tertiary">
                  {value}
                </del>
              ) : (
                value
              );
            },
          )}
          {children.length > 0 && <Changes asked={asked} lines={children} />}
        </li>
      ))}
    </ul>
  );
}
