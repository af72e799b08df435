/*
 * Shows the answer of an outline card as a list, and any single line together with what stands
 * below it. `AnswerLines` reads from the card which lines are shown, asked and wrong, and hands
 * these flags down; `AnswerLine` reads text and children from the line itself. It renders the
 * children of a shown line through itself, so everything below appears as well. A click goes back
 * to the card, whose changed state comes in again through the reactive read.
 */
import type { ReactElement } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CheckIcon, CloseIcon } from "#client/ui/icons/icons.ts";
import { blank, lineHintOf, withoutLineHint } from "../card/card_text.ts";
import { listItemLabel, listPositions } from "../card/list_labels.ts";
import type { OutlineQueueCard } from "../card/outline_queue_card.ts";
import { RichTextViewer } from "./rich_text_viewer.tsx";

/** The lines that the card asks for. Hidden ones leave a blank each, so that their number is known. */
export function AnswerLines({ card }: { card: OutlineQueueCard }): ReactElement {
  const { lines, canMark } = useReactive(
    () => ({
      canMark: card.canMarkLines,
      lines: card.lines.map((line) => ({
        line,
        isShown: card.isLineShown(line),
        isAsked: card.isLineAsked(line),
        isWrong: card.isLineWrong(line),
      })),
    }),
    [card],
    "answerLines",
  );
  // Worked out over all lines of the card, hidden ones too, so that the numbers do not shift while
  // lines are revealed one by one.
  const positions = listPositions(card.lines);
  return (
    <>
      <ul className="queue-answer mt-[18px] border-t pt-3.5">
        {lines.map(({ line, isShown, isAsked, isWrong }) => (
          <AnswerLine
            key={line._id}
            line={line}
            label={listItemLabel(line, positions.get(line._id))}
            isShown={isShown}
            isAsked={isAsked}
            isWrong={isWrong}
            onToggleWrong={canMark && isAsked ? () => card.toggleWrongLine(line) : undefined}
          />
        ))}
      </ul>
      {canMark && (
        <p className="mt-3 text-sm zq-clr-content-tertiary">
          {translate("Click the lines that you had forgotten: they come back sooner.")}
        </p>
      )}
    </>
  );
}

interface AnswerLineProps {
  line: ZibObject;
  /** Its number in a list. */
  label?: string;
  isShown: boolean;
  /**
   * Matters only while the line is hidden: an asked line then shows a blank with its hint, another
   * one just a dash.
   */
  isAsked?: boolean;
  isWrong?: boolean;
  /**
   * Its presence alone makes the line a button. Without it the line is plain text, as for children
   * and for lines that are not asked.
   */
  onToggleWrong?(): void;
}

export function AnswerLine(props: AnswerLineProps): ReactElement {
  const { isAsked, isShown, isWrong, label, line, onToggleWrong } = props;
  const { details, isCode, text } = useReactive(
    () => {
      const current = line.reactOnUpdates() ?? line;
      // A hidden line does not ask for its children, since they would give the answer away. This
      // is why `isShown` is among the dependencies below.
      const details = isShown ? current.childrenZibAsyncReactive() : [];
      return { text: current.getText(), isCode: current.getIsCode(), details };
    },
    [line, isShown],
    "answerLine",
  );
  const content = (
    <>
      <span className="flex h-(--zq-line-height) w-6 shrink-0 items-center zq-clr-content-tertiary" aria-hidden="true">
        {label && label !== "-" ? (
          <span className="text-md tabular-nums">{label}</span>
        ) : (
          <span className="size-1.5 rounded-full bg-(--border-strong)" />
        )}
      </span>
      <span className={`min-w-0 flex-1 text-left ${isWrong ? "zq-clr-content-danger line-through" : ""}`}>
        {isShown ? (
          <RichTextViewer richText={withoutLineHint(text)} className={`animate-appear ${isCode ? "queue-code" : ""}`} />
        ) : (
          <RichTextViewer richText={[isAsked ? blank(lineHintOf(text)) : hiddenLine]} />
        )}
      </span>
    </>
  );
  // The details stand beside the button, not in it, so a click on them does not mark the line as
  // forgotten.
  return (
    <li>
      {onToggleWrong ? (
        <button
          type="button"
          aria-pressed={isWrong}
          className="group -mx-2 flex w-[calc(100%+16px)] rounded-sm px-2 py-0.5 hover:zq-clr-background-tertiary"
          onClick={onToggleWrong}
        >
          {content}
          <span className="grid h-(--zq-line-height) w-6 place-items-center" aria-hidden="true">
            {isWrong ? (
              <CloseIcon size={16} className="zq-clr-content-danger" />
            ) : (
              <CheckIcon size={16} className="text-transparent group-hover:zq-clr-content-tertiary" />
            )}
          </span>
        </button>
      ) : (
        <div className="flex py-0.5">{content}</div>
      )}
      {details.length > 0 && (
        <ul className="queue-details ml-6">
          {details.map((detail) => (
            <AnswerLine key={detail._id} line={detail} isShown />
          ))}
        </ul>
      )}
    </li>
  );
}

/**
 * Without a hint, unlike `blank`, as the card does not ask for this line now.
 */
const hiddenLine = { i: "m", text: "\u2012", hiddenCloze: true } as const;
