/*
 * Draws a memory tip and a reworded version of a card, and writes the new words to its lines once
 * the user accepts them. A reactive read turns the queue item into a model, which says where words
 * are written, and an input, which goes to the request hook. The reply is planned against the
 * model, drawn with its new words marked, and may be edited first. On acceptance the card's texts
 * are read again and compared with those the request was made for. The same list of writes then
 * serves both the change and its undo.
 */
import { type ReactElement, useLayoutEffect, useRef, useState } from "react";
import { mayUseAi } from "#client/ai_calls/calls/may_use_ai.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { openLines } from "#client/model/lines/needs.ts";
import { toStringWithoutMedia } from "#client/model/rich_text/plain_text.ts";
import { equals } from "#client/model/rich_text/tidying.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { BulbFilledIcon } from "#client/ui/icons/icons.ts";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import type { CardItem } from "../../queue_items.ts";
import { ancestorsOf } from "../card/card_hierarchy.ts";
import { cardFace, plainLine } from "../card/card_text.ts";
import { CardText } from "../faces/card_text_view.tsx";
import { findNewWords, paintRanges } from "../faces/marked_words.ts";
import {
  type LeechCardModel,
  type LeechTexts,
  leechCardModel,
  planLeechRewriteWrites,
  type RewritePlan,
  type RewriteWrite,
  textsOfLeechCard,
} from "./leech_card.ts";
import { type LeechRewrite, type LeechRewriteInput, useLeechCardRewrite } from "./use_leech_rewrite.ts";

/** Why a card is forgotten again and again, and other words for it. Nothing where no AI may see it. */
export function LeechSuggestion({ item, onAccepted }: { item: CardItem; onAccepted(): void }): ReactElement | null {
  // Both are set or both are missing, since a card that may not be rewritten yields an empty
  // object. The hook below still runs with an undefined input, reports "off" and sends nothing, so
  // the early return can stand after all hooks.
  const { input, model } = useReactive(() => rewriteOf(item), [item], "leechRewrite");
  const state = useLeechCardRewrite(input, item);
  if (!input || !model || state.status === "off") return null;
  return (
    // As high as most suggestions are, so that the buttons below it don't move away from under the pointer.
    <div className="mt-4 min-h-[200px] w-full text-start">
      {state.status === "loading" && (
        <p role="status" className="flex items-center gap-2 text-sm zq-clr-content-tertiary">
          <Spinner size={14} />
          {translate("Looking for better words…")}
        </p>
      )}
      {state.status === "error" && <p className="text-sm zq-clr-content-tertiary">{state.message}</p>}
      {state.status === "done" && (
        <>
          <LeechMemoryTip {...state.output} />
          <Rewrite model={model} base={input} suggested={state.output} onAccepted={onAccepted} />
        </>
      )}
    </div>
  );
}

/**
 * Either text may be an empty string, as the reply's schema demands words only for question and
 * answer. With a tip alone the label still heads the box; with neither there is no box at all.
 */
function LeechMemoryTip({ diagnosis, tip }: LeechRewrite): ReactElement | null {
  if (!diagnosis && !tip) return null;
  return (
    <section className="rounded-md border px-4 py-3 zq-clr-border-accent zq-clr-background-elevated">
      <div className="flex items-baseline gap-2 text-sm zq-clr-content-secondary">
        <span className="flex shrink-0 items-center gap-1 rounded-full px-2 py-px font-medium text-xs zq-clr-background-accent zq-clr-content-accent">
          <BulbFilledIcon size={12} />
          {translate("Memory tip")}
        </span>
        <ReplyView inline>{diagnosis}</ReplyView>
      </div>
      {tip && (
        <div className="mt-2 border-s-2 ps-3 text-md zq-clr-border-strong">
          <ReplyView>{tip}</ReplyView>
        </div>
      )}
    </section>
  );
}

interface RewriteProps {
  model: LeechCardModel;
  /** What the suggestion was made for. */
  base: LeechTexts;
  /**
   * Only the starting value of the editable texts. When the input differs, the hook goes through
   * "loading", which unmounts the rewrite, so the next suggestion starts from fresh state.
   */
  suggested: LeechTexts;
  onAccepted(): void;
}

/** The card in other words, which the user may still change. */
function Rewrite({ base, model, onAccepted, suggested }: RewriteProps): ReactElement | null {
  const [texts, setTexts] = useState<LeechTexts>(suggested);
  const [isEditing, setEditing] = useState(false);
  // Planned again at each drawing from the texts as they are now, so that the preview and the
  // Accept button follow what is typed. The plan that gets written is made separately in
  // acceptRewrite.
  const plan = planLeechRewriteWrites(model, texts);
  const { isLoading, run } = useAsyncAction(async () => {
    if (await acceptRewrite(model, base, texts)) onAccepted();
  });
  // A suggestion that would change nothing isn't shown. While editing, the fields must stay even
  // if the typed words make no valid plan for a moment, or they would vanish under the user; only
  // Accept is disabled then. Since this lets no missing plan through outside editing, the preview
  // below may rely on there being one.
  if (!isEditing && !plan?.writes.length) return null;
  const field = (side: keyof LeechTexts, label: string) => (
    <TextArea rows={1} label={label} value={texts[side]} onChange={(text) => setTexts({ ...texts, [side]: text })} />
  );
  return (
    <section
      className="mt-3 rounded-md border px-4 py-3 zq-clr-background-elevated"
      aria-label={translate("Suggestion")}
    >
      <p className="mb-1 text-sm zq-clr-content-tertiary">{translate("Suggestion")}</p>
      {isEditing ? (
        <div className="flex flex-col gap-3">
          {field("question", translate("Question"))}
          {field("answer", translate("Answer"))}
        </div>
      ) : (
        <MarkedSides model={model} sides={plan!.preview} base={base} />
      )}
      <div className="mt-3 flex justify-end gap-2">
        {!isEditing && (
          <Button kind="quiet" onClick={() => setEditing(true)}>
            {translate("Change it")}
          </Button>
        )}
        <Button disabled={!plan?.writes.length} isLoading={isLoading} onClick={() => void run()}>
          {translate("Accept")}
        </Button>
      </div>
    </section>
  );
}

interface SidesProps {
  model: LeechCardModel;
  sides: RewritePlan["preview"];
}

/** What differs from the card as it is stands out. */
function MarkedSides({ base, ...props }: SidesProps & { base: LeechTexts }): ReactElement {
  const box = useRef<HTMLDivElement>(null);
  const { clozeId, kind, zib } = props.model;
  // A cloze card is drawn as its whole sentence with the cloze revealed, so the comparison needs
  // the whole sentence too. With only question and answer, words could count as new merely because
  // the texts are put together differently.
  const sentence = kind === "cloze" && clozeId ? toStringWithoutMedia(plainLine(zib.key)) : undefined;
  // The space keeps the last word of the question apart from the first of the answer: "red" and
  // "blue" give "red blue", not "redblue".
  const before = sentence ?? `${base.question} ${base.answer}`;
  // With each drawing: the user may have changed the suggestion.
  useLayoutEffect(() => paintRanges("queue-new-words", findNewWords(box.current!, before)));
  return (
    <div ref={box}>
      <LeechCardSidesView {...props} />
    </div>
  );
}

function LeechCardSidesView({ model, sides }: SidesProps): ReactElement {
  const { backward, clozeId, kind, zib } = model;
  const { answers, key } = sides;
  // Only the key side is needed here, because the answer of a cloze stands inside the sentence
  // itself.
  if (kind === "cloze") return <CardText zib={zib} text={cardFace({ key }, clozeId!).question} revealed />;
  const inBold = (text: RichText) => <CardText zib={zib} text={plainLine(text)} className="font-semibold" />;
  if (kind === "lines") {
    return (
      <>
        <CardText zib={zib} text={plainLine(key)} />
        <ul className="list-disc ps-5">
          {answers.map((answer, i) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: lines that keep their places
            <li key={i}>{inBold(answer)}</li>
          ))}
        </ul>
      </>
    );
  }
  // A backward card asks with the answer side. With key "Paris" and answer "Capital of France",
  // the backward card shows "Capital of France" first and "Paris" in bold below; the forward one
  // shows them the other way round.
  const [question, answer] = backward ? [answers[0]!, key] : [key, answers[0]!];
  return (
    <>
      <CardText zib={zib} text={plainLine(question)} />
      {inBold(answer)}
    </>
  );
}

/** Answers whether the card has the new words. What was written meanwhile, here or elsewhere, is worth more than a suggestion. */
async function acceptRewrite(model: LeechCardModel, base: LeechTexts, texts: LeechTexts): Promise<boolean> {
  // Read at the moment of the click, not taken from the last drawing, because the plan would
  // otherwise rest on words that have since been replaced. A difference in either text refuses the
  // whole rewrite, and so does a text that yields no plan.
  const now = textsOfLeechCard(model);
  const isChanged = now.question !== base.question || now.answer !== base.answer;
  const plan = isChanged ? undefined : planLeechRewriteWrites(model, texts);
  if (!plan) {
    toast.warning(translate("The card was changed meanwhile. It keeps the words that it has now."));
    return false;
  }
  try {
    await write(plan.writes, "richText");
  } catch (error) {
    captureException(error);
    toast.error(translate("The card could not be changed."));
    return false;
  }
  // Runs the very same writes the other way. They hold both the old and the new text of each side,
  // so undo needs no copy of the card.
  const action = { label: translate("Undo"), run: () => void write(plan.writes, "before") };
  toast.info(translate("The card has new words."), { action });
  return true;
}

/** All sides are one step for undo. One that was written otherwise meanwhile stays. */
function write(writes: readonly RewriteWrite[], to: "richText" | "before"): Promise<void> {
  // The text a side must still have for its write to go through. Accepting looks for "before" and
  // puts in "richText"; undo looks for "richText" and puts back "before". A missing side counts as
  // empty.
  const from = to === "before" ? "richText" : "before";
  // The writes go one after the other, and each replaces just its own side of the text it is
  // handed, so two sides of the same line don't overwrite one another.
  return writeGuarantee("leechRewrite", { isUserEdit: true }, async () => {
    for (const each of writes) {
      await openLines().rewrite(each.zib, (text) =>
        equals(text[each.side] ?? [], each[from]) ? { ...text, [each.side]: each[to] } : text,
      );
    }
  });
}

/** Reactive. */
function rewriteOf(item: CardItem): { model?: LeechCardModel; input?: LeechRewriteInput } {
  const { q } = item;
  if (!mayUseAi([q], AiFeature.StrugglingCardRewrites)) return {};
  q.reactOnUpdates();
  const model = leechCardModel(item);
  const texts = model && textsOfLeechCard(model);
  // The card's present texts are planned as a trial: if even these can't be written back, no
  // suggestion could be, and no request is made. The lines of the model are checked as well, since
  // they may be others than the item's own.
  if (!model || !mayUseAi(model.lines) || !planLeechRewriteWrites(model, texts!)) return {};
  // The hook compares this input as JSON, so a changed ancestor name leads to a new request just
  // as a changed question does.
  return {
    model,
    input: { context: ancestorsOf(q).map(sharedName).join("\n"), ...texts!, kind: model.kind },
  };
}
