import { type CoveredPictureProps, type PictureCover, pictureEditors } from "#client/editor/images/needs.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import { escapeHTML } from "#client/model/rich_text/html.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BACKWARD_CARD_TYPE, type CardType, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { type RichText, type RichTextItem, RichTextMark } from "#client/records/rich_text.ts";

export interface CardFaces {
  front: string;
  back: string;
}

const HIDDEN = '<b style="color: lightblue;"> [ ... ] </b> ';

/** What one card asks and answers, as pages. The question stands in its outline, so that it is understood alone. */
export async function getAnkiCardFaces(cardType: CardType, zib: ZibObject): Promise<CardFaces> {
  const above = (await zib.getAncestorsAsync()).slice(0, -1);
  const lineage = above.map((ancestor) => RichTextStore.toHTML(ancestor.key));
  if (cardType === FORWARD_CARD_TYPE) {
    return { front: buildAncestorListHtml([...lineage, RichTextStore.toHTML(zib.key)]), back: await answerOf(zib) };
  }
  if (cardType === BACKWARD_CARD_TYPE) {
    const front = buildAncestorListHtml([...lineage, `${HIDDEN}:: ${await answerOf(zib)}`]);
    return { front, back: RichTextStore.toHTML(zib.key) };
  }
  const text = zib.getText();
  const practice = { clozeId: cardType, hidesOthers: !!zib.hide_all_test_one };
  const front = await toHTMLWithCovers(withCloze(text, cardType, hiddenItem), { ...practice, isRevealed: false });
  return {
    front: buildAncestorListHtml([...lineage, front]),
    back: await toHTMLWithCovers(withCloze(text, cardType, revealedItem), { ...practice, isRevealed: true }),
  };
}

type Practice = Omit<CoveredPictureProps, "image">;

/** The covered parts of a picture are what its cards ask for. */
async function toHTMLWithCovers(text: RichText, practice: Practice): Promise<string> {
  const at = text.findIndex(isRichTextImageItem);
  const image = text[at];
  if (!image || !isRichTextImageItem(image)) return RichTextStore.toHTML(text);
  const covers = (await pictureEditors().coversOf?.({ ...practice, image })) ?? [];
  const picture = coveredPictureHTML(RichTextStore.toHTML([image]), covers);
  return RichTextStore.toHTML(text.slice(0, at)) + picture + (await toHTMLWithCovers(text.slice(at + 1), practice));
}

function coveredPictureHTML(image: string, covers: readonly PictureCover[]): string {
  if (covers.length === 0) return image;
  const spans = covers.map(({ left, top, width, height, rotation, look, label = "" }) => {
    const [x, y, wide, high] = [left, top, width, height].map((part) => `${Number((100 * part).toFixed(2))}%`);
    const box = `position:absolute;left:${x};top:${y};width:${wide};height:${high};rotate:${rotation}rad`;
    return `<span style="${box};${looks[look]}">${escapeHTML(label)}</span>`;
  });
  return `<span style="position:relative;display:inline-block">${image}${spans.join("")}</span>`;
}

const looks = {
  asked: "background:#ff8e8e;color:black",
  hidden: "background:#ffeba2",
  shown: "outline:2px solid #ff8e8e",
};

/** Each line stands in the one before. */
export function buildAncestorListHtml(lines: readonly string[]): string {
  return lines.reduceRight((inner, line) => `<ul><li>${line}${inner}</li></ul>`, "");
}

async function answerOf(zib: ZibObject): Promise<string> {
  const items = (await zib.childrenZibAsync()).filter((child) => child.getIsCardItem());
  if (items.length === 0) return RichTextStore.toHTML(zib.value);
  const lines = items.map((item) => {
    const text = RichTextStore.toHTML(item.getText());
    return `<li>${item.multiple_choice_correct_answer ? `<b>${text}</b>` : text}</li>`;
  });
  return `<ul>${lines.join("")}</ul>`;
}

/** The words of one cloze come as one item; its hint goes with them. */
function withCloze(text: RichText, clozeId: string, show: (words: RichTextItem[], hint: string) => RichText): RichText {
  const shown: RichTextItem[] = [];
  let covered: RichTextItem[] = [];
  let hint = "";
  const end = () => {
    if (covered.length > 0) shown.push(...show(covered, hint));
    [covered, hint] = [[], ""];
  };
  for (const item of text) {
    const marks = typeof item === "object" ? (item as unknown as Record<string, unknown>) : {};
    if (marks[RichTextMark.CLOZE] === clozeId) covered.push(item);
    else if (marks[RichTextMark.CLOZE_HINT] && covered.length > 0) hint = String(marks.text);
    else {
      end();
      if (!marks[RichTextMark.CLOZE_HINT]) shown.push(item);
    }
  }
  end();
  return shown;
}

const hiddenItem = (_: RichTextItem[], hint: string): RichText => [{ i: "m", text: `[${hint || "..."}]`, b: true }];
const revealedItem = (words: RichTextItem[]): RichText =>
  words.map((item) => (typeof item === "object" && item.i === "m" ? { ...item, b: true } : item));
