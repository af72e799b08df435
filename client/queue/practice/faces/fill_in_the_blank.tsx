/*
 * Draws the gaps in a card: the place the user has to recall, a cloze that is hidden but not
 * asked, and a side that is withheld. For a blank, blankFormOf picks a form from the props, and
 * both the CSS class and the placeholder follow from that one choice. An unrevealed blank sits in
 * a tooltip and opens on click only if a QueueRevealContext provider above supplies a callback.
 * The recall chip takes its text from a variant kept in local settings.
 */
import { createContext, type ReactElement, type ReactNode, useContext, useEffect, useRef } from "react";
import { translate } from "#client/runtime/translate.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { Env } from "#libs/shared/env.ts";
import { getQueueContentMode } from "../../display_mode.ts";
import {
  type Blank,
  blankFormOf,
  type RecallChipProps,
  type RecallPlaceholderVariant,
  recallChipText,
  recallPlaceholderVariants,
} from "./blank_content.ts";

/** Reveals the card that the blank stands in. Without it a blank cannot be clicked open. */
export const QueueRevealContext = createContext<(() => void) | undefined>(undefined);

interface FillInTheBlankProps extends Blank {
  revealed?: boolean;
  /** For the blank of a cloze. */
  cId?: string;
  /** For a blank below the question, which must not push that out of sight. */
  dontScrollInfoView?: boolean;
  /** The answer. */
  children?: ReactNode;
}

/** Stands where the user has to think of something. */
export function FillInTheBlank(props: FillInTheBlankProps): ReactElement {
  const { children, cId, dontScrollInfoView, numListItemsRemaining, revealed } = props;
  const reveal = useContext(QueueRevealContext);
  const element = useRef<HTMLSpanElement>(null);
  // With "nearest" the page moves only if the blank is not fully in view. The effect runs again
  // when revealed changes, so a blank that is hidden again is brought back into sight.
  useEffect(() => {
    if (!revealed && !dontScrollInfoView) element.current?.scrollIntoView({ block: "nearest" });
  }, [dontScrollInfoView, revealed]);

  const form = blankFormOf(props);
  // Only three forms have a class in classByForm. The others, such as "hint" or "count", fall back
  // to an empty string.
  const state = revealed
    ? "zq-fill-in-blank--revealed fill-in-the-blank--revealed"
    : `zq-fill-in-blank--unrevealed fill-in-the-blank--hidden ${classByForm[form] ?? ""}`;
  const blank = (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the keys of the queue do the same
    <span
      ref={element}
      className={`fill-in-the-blank zq-fill-in-blank ${state}`}
      data-cloze-id={cId}
      data-fill-in-blank-number={numListItemsRemaining}
      onClick={(event) => {
        // A click on a revealed answer, or without a provider, passes on untouched. Otherwise it
        // is stopped here, so that handlers further up do not act on it as well.
        if (revealed || !reveal) return;
        event.preventDefault();
        event.stopPropagation();
        reveal();
      }}
    >
      {revealed ? children : <Placeholder {...props} />}
    </span>
  );
  const label = reveal ? translate("Click to reveal") : translate('Press "Show Answer" to reveal');
  return revealed ? blank : <Tooltip label={label}>{blank}</Tooltip>;
}

const classByForm: Record<string, string> = {
  bare: "zq-fill-in-blank--bare-question",
  bulletsChip: "fill-in-the-blank--beautiful-list-card-recall",
  lineChip: "fill-in-the-blank--beautiful-list-card-recall",
};

function Placeholder(blank: FillInTheBlankProps): ReactNode {
  const { cId, hint = "", numListItemsRemaining: count = 0 } = blank;
  const asHint = (text: string) => <span className={cId ? "zq-cloze-hint" : "zq-card-hint"}>{text}</span>;
  const asCount = (content: ReactNode) => <span className="zq-multiline-card-count">{content}</span>;
  switch (blankFormOf(blank)) {
    case "lineChip":
      return <RecallChip recallTarget="line" />;
    case "bulletsChip":
      return asCount(<RecallChip bulletCount={count} />);
    case "hintAndCount":
      // With hint "river" and count 3 this reads "? river - 3", the first part wrapped by asHint,
      // the rest by asCount. Being one string, it lets a translation reorder the two.
      return translate<ReactElement>("<hintText>? {{hint}}</hintText><answerCount> - {{count, number}}</answerCount>", {
        hint,
        count,
        hintText: asHint,
        answerCount: asCount,
      });
    case "count":
      return asCount(translate("{{count, number}}", { count }));
    case "hint":
      return asHint(translate("? {{hint}}", { hint }));
    case "bare":
      return "?";
  }
}

/** Stands for what is hidden, but not asked now. */
export function HiddenCloze(): ReactElement {
  return (
    <Tooltip label={translate("Hidden Cloze")}>
      <span className="hidden-cloze fill-in-the-blank--hidden">{"\u2012"}</span>
    </Tooltip>
  );
}

/** Stands for one side of a note. */
export function HiddenAnswer({ hint }: { hint?: string }): ReactElement {
  const isRedesigned = useReactive(() => getQueueContentMode() === "beautiful", [], "hiddenAnswer");
  // An empty hint counts as none. The chip alone has no tooltip and takes no click; otherwise a
  // full blank is drawn, which does not scroll itself into view.
  return isRedesigned && !hint ? <RecallChip /> : <FillInTheBlank hint={hint} dontScrollInfoView />;
}

function RecallChip(props: RecallChipProps): ReactElement {
  const variant = useRecallPlaceholderVariant();
  return (
    <span className="queue-beautiful-recall-chip" data-variant={variant}>
      {recallChipText(variant, props)}
    </span>
  );
}

/** The others are only being tried out. */
function useRecallPlaceholderVariant(): RecallPlaceholderVariant {
  const stored = useReactive(
    () => LocalReactiveDataStore.queue.beautifulRecallPlaceholderVariant.get(),
    [],
    "recallChip",
  );
  // Outside beta the stored value is ignored. In beta it must be one of recallPlaceholderVariants,
  // so an unknown or unset value also ends as "current".
  return (Env.productionDeploy.isBeta && recallPlaceholderVariants.find((each) => each === stored)) || "current";
}
