/*
 * Draws the tutor's opening: speech bubbles, a card with something to start, and quick replies
 * that appear one after the other, besides a placeholder for an explanation that is still being
 * written. The staggered list takes its messages as children and adds the quick replies as one
 * last item. A counter in its state says how many items are visible, and a timer raises it until
 * all of them are. Clicks on the card and on the replies go through `trackClick` with their test
 * name.
 */
import { Children, type ReactElement, type ReactNode, useEffect, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Button } from "../controls/button.tsx";
import { Spinner } from "../controls/spinner.tsx";
import { useAsyncAction } from "../hooks/use_async.ts";
import type { Icon } from "../icons/make_icon.tsx";
import { ReplyView } from "../markdown/reply_view.tsx";

/* What the tutor says and proposes before anybody has asked it something. */

interface TutorChatBubbleProps {
  children: ReactNode;
  /** As wide as the column. */
  wide?: boolean;
  className?: string;
  "data-test"?: string;
}

/**
 * Takes the width of its text up to 88% of the column, unless `wide` is set. What is left in
 * `rest` goes onto the outer element, which is how `data-test` gets there.
 */
export function TutorChatBubble({ children, wide, className = "", ...rest }: TutorChatBubbleProps): ReactElement {
  return (
    <div
      className={`rounded-lg rounded-ss-[4px] border px-4 py-3 text-base zq-clr-background-elevated ${wide ? "w-full" : "w-fit max-w-[88%]"} ${className}`}
      {...rest}
    >
      {children}
    </div>
  );
}

interface TutorChatSuggestionCardProps {
  thumbnail?: ReactNode;
  /** One line above the title. */
  detail?: string;
  title: string;
  buttonLabel: string;
  onStart(): Promise<unknown>;
  startDataTest: string;
}

/** Something to begin with, and the button for it. */
export function TutorChatSuggestionCard(props: TutorChatSuggestionCardProps): ReactElement {
  const { buttonLabel, detail, onStart, startDataTest, thumbnail, title } = props;
  const start = useAsyncAction(onStart);
  // The important width replaces the bubble's own `w-fit`, so cards are equally wide whatever
  // their titles.
  return (
    <TutorChatBubble className="w-[88%]!">
      <div className="flex items-center gap-3">
        {thumbnail}
        <div className="min-w-0">
          {detail && <div className="truncate text-ui zq-clr-content-secondary">{detail}</div>}
          <div className="line-clamp-2 font-semibold">
            <ReplyView inline isPlain>
              {title}
            </ReplyView>
          </div>
        </div>
      </div>
      <Button
        kind="primary"
        className="mt-3 w-full"
        data-test={startDataTest}
        isLoading={start.isLoading}
        onClick={trackClick("session", "TutorChatSuggestionCard", startDataTest, () => void start.run())}
      >
        {buttonLabel}
      </Button>
    </TutorChatBubble>
  );
}

export interface QuickReply {
  label: string;
  icon?: Icon;
  onClick(): void;
  /**
   * Also the React key of the button, so it has to differ among the replies shown together.
   */
  dataTest: string;
}

function TutorQuickReplies({ replies }: { replies: readonly QuickReply[] }): ReactElement | null {
  if (replies.length === 0) return null;
  return (
    <section>
      <h3 className="mb-2 text-ui zq-clr-content-secondary">{translate("Or tell me what you’d rather do")}</h3>
      <div className="flex flex-wrap gap-2">
        {replies.map(({ dataTest, icon, label, onClick }) => (
          <Button
            key={dataTest}
            startEnhancer={icon}
            className="rounded-full!"
            data-test={dataTest}
            onClick={trackClick("session", "TutorQuickReplies", dataTest, onClick)}
          >
            {label}
          </Button>
        ))}
      </div>
    </section>
  );
}

const NEXT_AFTER_MS = 350;

/** One after the other, as somebody says them. All at once for people who want no motion. */
export function StaggeredTutorMessages({
  children,
  quickReplies,
  ...rest
}: {
  children: ReactNode;
  quickReplies?: readonly QuickReply[];
  "data-test"?: string;
}): ReactElement {
  // `Children.toArray` drops null, undefined and booleans, so a message left out by a condition
  // does not use up a turn. The quick replies count as a single item, however many there are.
  const items = [
    ...Children.toArray(children),
    ...(quickReplies ? [<TutorQuickReplies key="quickReplies" replies={quickReplies} />] : []),
  ];
  // The motion setting is read once, when the component mounts. Infinity is more than any number
  // of items, so everything is visible from the first drawing and the effect below never starts a
  // timer.
  const [shownCount, setShownCount] = useState(() =>
    matchMedia("(prefers-reduced-motion: reduce)").matches ? Number.POSITIVE_INFINITY : 1,
  );
  // Each step sets one timer, and the new count runs the effect again for the next. Three items
  // are visible after about 0, 350 and 700 ms. As the number of items is a dependency too, a
  // message added later gets its turn even after the counting had stopped.
  useEffect(() => {
    if (shownCount >= items.length) return;
    const timer = setTimeout(() => setShownCount(shownCount + 1), NEXT_AFTER_MS);
    // Without this, a timer of an earlier run could still fire after a change of the items or
    // after unmounting.
    return () => clearTimeout(timer);
  }, [shownCount, items.length]);
  return (
    <div className="flex flex-1 flex-col gap-3" {...rest}>
      {items.map((item, i) => {
        // Items that wait are in the page already and take up their room, so nothing jumps when
        // they appear. `inert` keeps them from focus and clicks until then.
        const isShown = i < shownCount;
        // Only quick replies are pushed to the lower end of the column; a last message without
        // them stays below the one before.
        const isLast = quickReplies !== undefined && i === items.length - 1;
        return (
          <div
            // biome-ignore lint/suspicious/noArrayIndexKey: messages keep their places
            key={i}
            inert={!isShown}
            className={`transition duration-300 ${isShown ? "" : "translate-y-2 opacity-0"} ${isLast ? "mt-auto pt-2" : ""}`}
          >
            {item}
          </div>
        );
      })}
    </div>
  );
}

/**
 * Widths of the grey bars in percent, one array for each paragraph. Keys are made from them: the
 * arrays must differ in length, and the widths within one array from each other.
 */
const BARS = [
  [100, 96, 92, 58],
  [100, 88, 41],
];

/** Where a sentence is being explained. */
export function SentenceExplanationSkeleton({ example = false }: { example?: boolean }): ReactElement {
  return (
    <div className="text-ui zq-clr-content-secondary">
      <p className="flex items-center gap-2">
        <Spinner size={14} />
        {example ? translate("Writing an example...") : translate("Writing an explanation...")}
      </p>
      {BARS.map((widths) => (
        <div key={widths.length} aria-hidden className="mt-4 flex flex-col gap-2.5">
          {widths.map((width) => (
            <span
              key={width}
              className="h-3.5 rounded-full zq-clr-background-tertiary motion-safe:animate-pulse"
              style={{ width: `${width}%` }}
            />
          ))}
        </div>
      ))}
    </div>
  );
}
