/*
 * Draws the outline of what a student has said, topic by topic, with the open questions among the
 * lines. Nodes calls itself along the parent links, and each shown node becomes a bullet or
 * question row with whatever hangs below it. The outline comes in as a prop and is not changed
 * here: presses go out through the callbacks with a node's id, and a new outline has to come back
 * for the rows to change. The one state held here is whether a bullet is unfolded. The asked id
 * both highlights a question and unfolds the bullet that this question wants said again.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { sourceReading } from "#client/learning/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { CheckIcon, CloseIcon, QuizQuestionmarkIcon } from "#client/ui/icons/icons.ts";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import type { LessonSource } from "../run/lesson_source.ts";
import { LookItUp } from "./missed_point.tsx";
import {
  type FeynmanOutline,
  type FeynmanOutlineNode,
  isOpenQuestion,
  isVisibleBullet,
  type OutlineBullet,
  type OutlineQuestion,
  splitHighlightRuns,
} from "./outline.ts";

export interface OutlineViewProps {
  outline: FeynmanOutline;
  source: LessonSource;
  /** The question that is being asked. */
  askedId?: string;
  /** Or, after all, not. */
  onLeaveOut(id: string, isLeftOut: boolean): void;
  onAsk(questionId: string): void;
  /**
   * Offered only for an "almost" that is not already being retried. retryAlmostBullet in
   * outline.ts returns the outline unchanged for any other mark.
   */
  onSayAgain(bulletId: string): void;
  /** The student has unfolded what the source says. */
  onAnswerShown(bulletId: string): void;
}

const POP_DELAY_MS = 45;
const MOST_DELAYS = 24;
const TOKEN_MS = 90;

/** What was said, below its topics, with what is still to be said. */
export function OutlineView(props: OutlineViewProps): ReactElement {
  const { topics = [] } = props.outline.preparation ?? {};
  // Topic numbers are positions in the plan plus one, as addPointQuestions counts them: the third
  // title has topic 3. Changing the order of the titles would put lines under the wrong heading.
  // Topic 0 has no title in the plan and comes last.
  const sections = [
    ...topics.map(({ title }, i) => ({ topic: i + 1, title })),
    { topic: 0, title: translate("Other") },
  ];
  return (
    <>
      {sections.map(({ topic, title }) => {
        const nodes = props.outline.nodes.filter((node) => node.topic === topic);
        // Hidden bullets and open questions don't count, so a topic with only questions below it
        // keeps a dimmed heading.
        const isEmpty = !nodes.some(isVisibleBullet);
        // A prepared topic keeps its heading even with nothing below it, to show what is still to
        // be said; only the section for the rest disappears.
        if (topic === 0 && isEmpty && !nodes.some(isOpenQuestion)) return null;
        return (
          <section key={topic}>
            <h3 className={`mb-1 font-semibold text-base ${isEmpty ? "zq-clr-content-tertiary" : ""}`}>{title}</h3>
            <Nodes {...props} nodes={nodes.filter(({ parent }) => !parent || !nodes.some(({ id }) => id === parent))} />
          </section>
        );
      })}
    </>
  );
}

/**
 * Goes one level deeper for each parent link, so those links must never form a loop.
 */
function Nodes({ nodes, ...props }: OutlineViewProps & { nodes: readonly FeynmanOutlineNode[] }): ReactElement | null {
  // A hidden bullet is dropped together with its whole branch, because children are drawn only
  // inside a shown parent. An answered question stays as long as it has a visible answer: it draws
  // no row of its own, but its item still holds the answers.
  const shown = nodes.filter(
    (node) => isVisibleBullet(node) || isOpenQuestion(node) || hasAnswers(node, props.outline),
  );
  if (shown.length === 0) return null;
  return (
    <ul className="flex flex-col gap-1.5">
      {shown.map((node) => {
        const below = props.outline.nodes.filter(({ parent }) => parent === node.id);
        return (
          <li key={node.id}>
            {isVisibleBullet(node) && <Bullet {...props} bullet={node} />}
            {isOpenQuestion(node) && <Question {...props} question={node} />}
            {below.length > 0 && (
              // An answer takes the place of its question.
              <div className={node.kind === "bullet" ? "mt-1.5 ms-7" : "mt-1.5"}>
                <Nodes {...props} nodes={below} />
              </div>
            )}
          </li>
        );
      })}
    </ul>
  );
}

const hasAnswers = ({ id, kind }: FeynmanOutlineNode, { nodes }: FeynmanOutline) =>
  kind === "question" && nodes.some((node) => node.parent === id && isVisibleBullet(node));

function Bullet({
  bullet,
  outline,
  source,
  askedId,
  onAnswerShown,
  onLeaveOut,
  onSayAgain,
}: OutlineViewProps & { bullet: OutlineBullet }): ReactElement {
  const { id, mark, retry } = bullet;
  const isAsked = outline.nodes.some((node) => node.id === askedId && node.kind === "question" && node.fixFor === id);
  // Undefined until the first press. Until then the bullet follows the question being asked,
  // opening and folding with it; after that the student's choice wins. It lives here and not in
  // the explanation, so it outlasts a change of mark that takes the explanation away.
  const [isOpened, setOpened] = useState<boolean>();
  const isOpen = isOpened ?? isAsked;
  // Marks appear one after another in the order of the outline's nodes: the bullet at index 9
  // waits 9 × 45 = 405 ms. From index 24 on all wait 1080 ms, so a long outline does not keep the
  // student waiting. indexOf compares by identity, so the bullet must be the very object from the
  // outline, not a copy.
  const place = outline.nodes.filter(isVisibleBullet).indexOf(bullet);
  const skip = () => {
    onLeaveOut(id, true);
    const action = { label: translate("Undo"), run: () => onLeaveOut(id, false) };
    toast.info(translate("Point skipped"), { autoClose: 6000, action });
  };
  // What was said of a mistake stays when it is said anew, until that has a mark.
  const hasMore = mark === "wrong" || mark === "almost" || (!mark && !!(bullet.fix || bullet.explanation));
  return (
    <div className="group flex gap-3 text-base">
      <FeynmanBulletMark bullet={bullet} delayMs={Math.min(place, MOST_DELAYS) * POP_DELAY_MS} />
      <div className="min-w-0 flex-1">
        {hasMore ? (
          <FeynmanBulletExplanation
            bullet={bullet}
            source={source}
            isOpen={isOpen}
            onToggle={() => {
              // Reported on unfolding only, not on folding. Once withAnswerShown has set its flag,
              // applyOutlineEdits adds later words as a new line and leaves this one as it was.
              if (!isOpen) onAnswerShown(id);
              setOpened(!isOpen);
            }}
          />
        ) : (
          bullet.text
        )}
      </div>
      {mark === "almost" && !retry && (
        <Button kind="quiet" size="small" onClick={() => onSayAgain(id)}>
          {translate("Say it again")}
        </Button>
      )}
      <IconButton
        icon={CloseIcon}
        size="small"
        label={translate("Skip")}
        className="opacity-0 focus-visible:opacity-100 group-hover:opacity-100"
        onClick={skip}
      />
    </div>
  );
}

/** Folded away it has no height, and nobody hears of it. */
function Folding({ isOpen, children }: { isOpen: boolean; children: ReactNode }): ReactElement {
  // The children stay mounted while folded, so the row can glide between 0fr and 1fr both ways.
  // The inner min-h-0 and overflow-hidden are needed for it to shrink to nothing, and inert keeps
  // the hidden buttons out of the tab order.
  return (
    <div
      inert={!isOpen}
      className={`grid transition-[grid-template-rows,opacity] duration-300 motion-reduce:transition-none ${isOpen ? "grid-rows-[1fr]" : "grid-rows-[0fr] opacity-0"}`}
    >
      <div className="min-h-0 overflow-hidden">{children}</div>
    </div>
  );
}

function FeynmanBulletMark({
  bullet: { mark, revised },
  delayMs,
}: {
  bullet: OutlineBullet;
  delayMs: number;
}): ReactElement {
  if (!mark) {
    return (
      <span className="grid h-6 w-4 shrink-0 place-items-center">
        <span className={`size-1.5 rounded-full ${revised ? "bg-(--warning)" : "bg-(--border-control)"}`} />
      </span>
    );
  }
  // "Almost" shares its icon with "right", so only colour and label tell them apart. The lookup
  // needs an entry for every BulletMark.
  const { label, Icon, colour } = {
    right: { label: translate("Right"), Icon: CheckIcon, colour: "text-(--success)" },
    almost: { label: translate("Almost"), Icon: CheckIcon, colour: "text-(--warning)" },
    wrong: { label: translate("Not right"), Icon: CloseIcon, colour: "text-(--danger)" },
  }[mark];
  // The "backwards" fill holds the first frame during the delay; without it the mark would show
  // before its turn.
  return (
    <span
      role="img"
      aria-label={label}
      style={{ animationDelay: `${delayMs}ms` }}
      className={`grid h-6 w-4 shrink-0 place-items-center motion-safe:[animation:appear_150ms_ease-out_backwards] ${colour}`}
    >
      <Icon size={16} />
    </span>
  );
}

/** What was said. A press on it shows where it differs, and what the source says. */
function FeynmanBulletExplanation({
  bullet,
  source,
  isOpen,
  onToggle,
}: {
  bullet: OutlineBullet;
  source: LessonSource;
  isOpen: boolean;
  onToggle(): void;
}): ReactElement {
  const { text, fix, explanation, page, wrongParts, rightParts } = bullet;
  // With "left" as a wrong part, "the left ventricle" becomes "the ", "left" and " ventricle", the
  // middle one marked. A phrase of 17 of its 18 letters would be passed over.
  const said = splitHighlightRuns(text, wrongParts);
  const meant = splitHighlightRuns(fix ?? "", rightParts);
  // One marked piece on either side is enough to set the two texts against each other under their
  // own captions. With none, the fix follows without a caption and the page chip comes last.
  const hasMarks = [...said, ...meant].some(({ isMarked }) => isMarked);
  // Compared with undefined, so that a page numbered 0 would still get its chip.
  const chip = page !== undefined && <FeynmanPageChip page={page} source={source} words={fix ?? explanation} />;
  return (
    <>
      <Folding isOpen={isOpen && hasMarks}>
        <p className="text-sm zq-clr-content-tertiary">{translate("You said")}</p>
      </Folding>
      <button type="button" aria-expanded={isOpen} className="block w-full text-start" onClick={onToggle}>
        {isOpen ? <Runs runs={said} colour="bg-(--danger-soft)" /> : text}
      </button>
      <Folding isOpen={isOpen}>
        {fix && hasMarks && <p className="mt-1 text-sm zq-clr-content-tertiary">{translate("The lecture")}</p>}
        {fix && (
          <p className={hasMarks ? "" : "zq-clr-content-secondary"}>
            <Runs runs={meant} colour="bg-(--success-soft)" /> {hasMarks && chip}
          </p>
        )}
        {explanation && <p className="text-ui zq-clr-content-secondary">{explanation}</p>}
        {!hasMarks && chip}
      </Folding>
    </>
  );
}

const Runs = ({ runs, colour }: { runs: ReturnType<typeof splitHighlightRuns>; colour: string }): ReactElement[] =>
  runs.map((run, i) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: pieces of one text
    <span key={i} className={run.isMarked ? `rounded-xs ${colour}` : ""}>
      {run.text}
    </span>
  ));

function FeynmanPageChip({
  page,
  source,
  words,
}: {
  page: number;
  source: LessonSource;
  words: string | undefined;
}): ReactElement {
  return (
    <button
      type="button"
      aria-label={translate("Open page {{page, number}}", { page })}
      className="ms-1 rounded-full border px-2 text-sm hover:zq-clr-border-accent"
      onClick={() => void sourceReading().openAtPage(source.zib, page, words)}
    >
      {translate("p. {{page, number}}", { page })}
    </button>
  );
}

function Question({
  question,
  askedId,
  onLeaveOut,
  onAsk,
}: OutlineViewProps & { question: OutlineQuestion }): ReactElement {
  const { id, text, hint, point } = question;
  // Hint, look-up and skip belong to the asked question alone; the others only offer a press that
  // asks them. Questions made by withFixQuestion carry no point, so they get no look-up.
  const isAsked = id === askedId;
  return (
    <div
      className={`flex items-start gap-3 rounded-md px-3 py-2 text-base ${isAsked ? "zq-clr-background-accent" : ""}`}
    >
      <QuizQuestionmarkIcon size={18} className="mt-0.5 shrink-0 zq-clr-content-accent" />
      <div className="min-w-0 flex-1">
        <button
          type="button"
          aria-pressed={isAsked}
          className={`text-start ${isAsked ? "" : "zq-clr-content-secondary"}`}
          onClick={() => onAsk(id)}
        >
          <ReplyView inline>{text}</ReplyView>
        </button>
        {isAsked && hint && <FeynmanQuestionHint text={hint} />}
      </div>
      {isAsked && point && <LookItUp point={point} />}
      {isAsked && (
        <Button kind="quiet" size="small" onClick={() => onLeaveOut(id, true)}>
          {translate("Skip")}
        </Button>
      )}
    </div>
  );
}

/** Comes word by word, so that one thinks on before the end. A formula comes whole. */
function FeynmanQuestionHint({ text }: { text: string }): ReactElement {
  // The formula pattern stands first, or a formula with spaces would be split: "$a + b$, then"
  // gives "$a + b$," and "then". Blank text matches nothing and gives an empty list. The third
  // token starts after 2 × 90 = 180 ms.
  const tokens = text.match(/\$[^$\n]*\$\S*|\S+/g) ?? [];
  // Screen readers get the hint once, as a whole; the animated pieces are hidden from them.
  return (
    <p className="text-ui zq-clr-content-secondary">
      <span className="sr-only">{text}</span>
      <span aria-hidden>
        {tokens.map((token, i) => (
          <span
            // biome-ignore lint/suspicious/noArrayIndexKey: words keep their places
            key={i}
            style={{ animationDelay: `${i * TOKEN_MS}ms` }}
            className="motion-safe:[animation:appear_200ms_ease-out_backwards]"
          >
            <ReplyView inline>{token}</ReplyView>{" "}
          </span>
        ))}
      </span>
    </p>
  );
}
