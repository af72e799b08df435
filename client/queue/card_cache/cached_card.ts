/*
 * Turns one card into two complete HTML documents, front and back, together with the interval that
 * each grade would lead to. Cards that can't be shown this way are turned away first. What the
 * texts refer to is loaded next, because the documents are then built synchronously. Both sides
 * come from the same builder and differ only in whether the answer is revealed.
 */
import { previewAnswers, type QueueCardData } from "#client/cards/answer_cards.ts";
import { escapeHTML, toHTML } from "#client/model/rich_text/html.ts";
import { loadReferencedZibs, toStringWithoutMedia } from "#client/model/rich_text/plain_text.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { askedFaceOf } from "../practice/card/asked_face.ts";
import { hiddenAncestorOf, subjectOf } from "../practice/card/card_hierarchy.ts";
import { type CardFace, textDirectionOf } from "../practice/card/card_text.ts";
import type { CardCacheOptions, NativeQueueCardCacheInfo } from "../practice/needs.ts";

const { CardCluster, UploadedFile } = BuiltInPowerupCode;

/** Nothing for a card that needs more than its own texts, or that must not leave the page. */
export async function cachedCard(
  item: QueueCardData,
  options: CardCacheOptions,
): Promise<NativeQueueCardCacheInfo | undefined> {
  const { cardId, q } = item;
  const above = await q.getAncestorsAsync();
  // Lines below that are cards themselves rule the card out, as the documents hold only the
  // question and answer of its face.
  const lines = await q.childrenZibAsync();
  // A cell of a table is asked alone as well: its row is named above it.
  const isOfTable = options.isBeautifulQueue && above.some((zib) => zib.hasPowerup(CardCluster) && zib.isTableView());
  // A cluster rules the card out unless it is a table shown in the beautiful queue. An uploaded
  // file or a private ancestor does so in either display mode.
  const isApart =
    (q.hasRecursivePowerup(CardCluster) && !isOfTable) ||
    q.hasRecursivePowerup(UploadedFile) ||
    q.getHasAncestorWithPrivatePowerup();
  const face = askedFaceOf(item);
  const asked = hiddenAncestorOf(item);
  const hasPicture = face.question.some(({ kind }) => kind === "picture");
  if (isApart || hasPicture || lines.some((line) => line.getIsCardItem())) return undefined;

  // Must come before the documents are built: turning text into HTML below can't wait for a note
  // that is still to be loaded.
  await loadReferencedZibs([...(q.key ?? []), ...(q.value ?? [])], q.owner);
  await above.at(-2)?.childrenZibAsync();
  // The subject of the row is needed only where the line above has no text of its own, since
  // otherwise that text is in the path already.
  const row = isOfTable && !above.at(-2)?.getKeyAsString().trim() ? subjectOf(q) : undefined;
  // The path stands on the front as well, so the hidden ancestor is left out lest it give the
  // answer away. Empty names stay in this list and drop out when it is joined.
  const places = [
    ...above.filter(({ _id }) => _id !== q._id && _id !== asked?._id).map((zib) => zib.getKeyAsString().trim()),
    toStringWithoutMedia(row ?? [], { knowledgeBaseId: q.owner }).trim(),
  ];
  const document = (isRevealed: boolean) => {
    const path = `<p class="path">${escapeHTML(places.filter(Boolean).join(" › "))}</p>`;
    const body = `<main dir="${textDirectionOf(q.key ?? [])}">${path}${sideHTML(face, isRevealed, q.owner)}</main>`;
    return `<head>${HEAD}</head><body>${body}</body>`;
  };
  const previews = await previewAnswers(item);
  return {
    ...options,
    cardId,
    frontHTML: document(false),
    backHTML: document(true),
    timeLabels: {
      early: previews.TOO_EARLY.interval,
      again: previews.AGAIN.interval,
      hard: previews.HARD.interval,
      good: previews.GOOD.interval,
      easy: previews.EASY.interval,
    },
  };
}

/**
 * A blank shows "?" on the front and its text on the back, while a hidden cloze stays a dash on
 * both. With the parts "Capital: " and a blank "Paris", the front reads "Capital: ?" and the back
 * "Capital: Paris". A separate answer goes below a rule, which is left out when there is none.
 */
function sideHTML({ answer, question }: CardFace, isRevealed: boolean, knowledgeBaseId: string): string {
  const parts = question.map(({ kind, text }) => {
    const html = toHTML(text, { knowledgeBaseId });
    if (kind === "hiddenCloze") return "<mark>‒</mark>";
    return kind === "blank" ? `<mark>${isRevealed ? html : "?"}</mark>` : html;
  });
  const below = answer ? `<hr><div>${isRevealed ? toHTML(answer, { knowledgeBaseId }) : "<mark>?</mark>"}</div>` : "";
  return `<h1>${parts.join("")}</h1>${below}`;
}

/**
 * The styles travel inside each document, which links to no stylesheet. Because of pre-wrap, line
 * breaks and runs of spaces in the texts show as they are.
 */
const HEAD = `<meta charset="utf-8"><meta name="viewport" content="width=device-width"><style>
:root { color-scheme: light dark; font: 17px/27px system-ui, sans-serif; }
body { margin: 24px; overflow-wrap: anywhere; white-space: pre-wrap; }
h1 { margin: 0; font-size: 21px; line-height: 31px; font-weight: 600; }
.path { margin: 0 0 12px; font-size: 13px; opacity: 0.6; }
hr { margin: 18px 0; border: 0; border-top: 1px solid; opacity: 0.15; }
mark { padding: 1px 8px; border-radius: 6px; background: #d6e6ff; color: #0047d6; }
img { max-width: 100%; max-height: 60vh; }
</style>`;
