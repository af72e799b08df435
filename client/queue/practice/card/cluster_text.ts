import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { BACKWARD_CARD_TYPE, type CardType, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { type CardTexts, cardFace, plainLine, type QuestionPart } from "./card_text.ts";

const arrow = { i: RichTextElementKind.CARD_DELIMITER } as const;
const NO_CLOZE = "";

interface ClusterQuestions {
  /** What the line is asked for now. */
  asked?: CardType;
  /** Of a picture whose parts are asked in turn. */
  step?: CardType;
  /** What it will be asked for on the same slide. */
  later: readonly CardType[];
  /** The card asks for the lines below: the line itself is all question. */
  isAnswerBelow: boolean;
}

/** A cell of a table. What it is asked for are its row and column. */
export function clusterCell(texts: CardTexts, { asked, isAnswerBelow, later, step }: ClusterQuestions): QuestionPart[] {
  const text = texts.value ?? [];
  if (isAnswerBelow || text.length === 0) return [];
  const isForward = (type: CardType | undefined) => type === FORWARD_CARD_TYPE;
  if (isForward(asked))
    return [{ kind: "answer", text: plainLine(text), hint: cardFace(texts, FORWARD_CARD_TYPE).hint }];
  if (later.some(isForward)) return [{ kind: "hiddenCloze", text }];
  const hidesOthers = later.length > 0 || texts.hide_all_test_one;
  if (asked === undefined && later.length === 0) return [{ kind: "text", text: plainLine(text) }];
  return [...cardFace({ key: text, hide_all_test_one: hidesOthers }, asked ?? NO_CLOZE, false, step).question];
}

/** Of the lines below a cluster. A card is asked with the others only where its line is seen. */
export const isDrawnInCluster = (line: ZibObject): boolean =>
  !line.isTextEmpty() && !line[ZibFieldKeys.DEPRECATED_REPRESENTS_POWERUP_PROPERTY];

/** A cluster or table within the branch is only named there. */
export const isAskedForItself = (line: ZibObject): boolean =>
  line.hasPowerup(BuiltInPowerupCode.CardCluster) || line.isTableView();

/** A line among others that are asked with it: question and answer stand on it side by side, as in the outline. */
export function clusterLine(texts: CardTexts, { asked, isAnswerBelow, later, step }: ClusterQuestions): QuestionPart[] {
  const { key, value } = texts;
  const hasClozeLater = later.some((type) => type !== FORWARD_CARD_TYPE && type !== BACKWARD_CARD_TYPE);
  const isSide = asked === FORWARD_CARD_TYPE || asked === BACKWARD_CARD_TYPE;
  if (asked !== undefined && !isSide) {
    const hidesOthers = texts.hide_all_test_one || hasClozeLater;
    return [...cardFace({ ...texts, hide_all_test_one: hidesOthers }, asked, false, step).question];
  }
  const type = asked ?? (later.includes(FORWARD_CARD_TYPE) ? FORWARD_CARD_TYPE : later[0]);
  if (type === undefined || isAnswerBelow) return [{ kind: "text", text: plainLine(key, value) }];
  if (type !== FORWARD_CARD_TYPE && type !== BACKWARD_CARD_TYPE) {
    return [...cardFace({ ...texts, hide_all_test_one: true }, NO_CLOZE).question];
  }
  const { answer = [], hint, question } = cardFace(texts, type);
  const hidden: QuestionPart = asked ? { kind: "answer", text: answer, hint } : { kind: "hiddenCloze", text: answer };
  const given = question.flatMap(({ text }) => text);
  return type === FORWARD_CARD_TYPE
    ? [{ kind: "text", text: [...given, arrow] }, hidden]
    : [hidden, { kind: "text", text: [arrow, ...given] }];
}
